#include "debug/sorel/services/tables.h"

namespace sorel {

SorelInstanceTable::SorelInstanceTable(SorelInstance& instance)
    : SorelAddOn(instance), events_(instance.get<SorelInstanceEvent>()) {
  instance.registerFunction("table_getList", [this](auto&) {
    std::vector<TableInfo> infos;
    for (const Table& table : tables_) infos.push_back(table.info);
    return SorelValue(infos);
  });
  instance.registerFunction("table_read", [this](auto& request) { return read(request); });
  instance.registerFunction("table_write", [this](auto& request) { return write(request); });
}

SorelInstanceTable::Table& SorelInstanceTable::addTable(std::string name) {
  Table& table = tables_.emplace_back();
  table.info.name = std::move(name);
  table.info.tableId = tables_.size() - 1;
  return table;
}

const SorelInstanceTable::Table& SorelInstanceTable::tableOf(const SorelIncomingRequest& request) const {
  const auto tableId = request.getArg<uint64_t>("tableId");
  if (tableId >= tables_.size()) fail(E_unknown_table_id, "Unknown table id.");
  return tables_[tableId];
}

SorelValue SorelInstanceTable::read(const SorelIncomingRequest& request) {
  const Table& table = tableOf(request);
  const auto index = request.getArg<uint64_t>("index"), count = request.getArg("count", uint64_t{1});
  TableReadResult result;
  if (count == 0) return result;
  if (index < table.info.minIndex) fail(E_index_out_of_range, "Index is smaller than minIndex.");
  if (count > UINT64_MAX - index) fail(E_index_out_of_range, "Index plus count is overflowed.");
  if (index + count - 1 > table.info.maxIndex)
    fail(E_index_out_of_range, "Index plus count is larger than maxIndex.");
  perform("Cannot read table", table.read, index, count, result);
  return result;
}

SorelValue SorelInstanceTable::write(const SorelIncomingRequest& request) {
  const Table& table = tableOf(request);
  std::vector<TableRecord> records;
  try {
    records = request.getArg<std::vector<TableRecord>>("records");
  } catch (SorelErrorUnknownMember& missing) {  // in one of the records
    missing.setCode(E_missing_mandatory_argument);
    missing.setMessage("Missing mandatory argument.");
    throw;
  }
  TableWriteResult result;
  if (records.empty()) return result;
  const int32_t code = table.write ? table.write(records, result) : E_not_implemented;
  events_.notifyStateChanged();
  require(code, "Cannot write table");
  return result;
}

}  // namespace sorel
