// Tables of an instance, for example its interrupt lines, the entries of a cache, or current transactions.
//
//   auto& table = instance.get<SorelInstanceTable>().addTable("Queue");
//   table.info.columns = {{.name = "LENGTH", .type = "NumberU64", .bitWidth = 8}};
//   table.info.maxIndex = 3;
//   table.read = [&](uint64_t index, uint64_t count, TableReadResult& result) { ... };
#pragma once

#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "debug/sorel/services/events.h"

namespace sorel {

struct TableColumnInfo {
  std::string name;
  std::string description;
  std::string type;
  uint64_t bitWidth = 0;
  std::string rwMode;
  std::string format, formatShort, formatLong;

  static auto fields() {
    using R = TableColumnInfo;
    return kt::listOf(required("name", &R::name), required("description", &R::description),
                      required("type", &R::type), required("bitWidth", &R::bitWidth),
                      optional("rwMode", &R::rwMode), optional("format", &R::format),
                      optional("formatShort", &R::formatShort), optional("formatLong", &R::formatLong));
  }
};

struct TableInfo {
  std::string name;
  std::string description;
  uint64_t tableId = 0;
  std::vector<TableColumnInfo> columns;
  uint64_t minIndex = 0, maxIndex = kNone;
  std::string indexFormatHint, formatShort, formatLong;

  static auto fields() {
    using R = TableInfo;
    return kt::listOf(required("name", &R::name), required("description", &R::description),
                      required("tableId", &R::tableId), required("columns", &R::columns),
                      required("minIndex", &R::minIndex), required("maxIndex", &R::maxIndex),
                      optional("indexFormatHint", &R::indexFormatHint),
                      optional("formatShort", &R::formatShort), optional("formatLong", &R::formatLong));
  }
};

/// A row, or some of its cells, by the names of their columns.
struct TableRecord {
  uint64_t index = 0;
  SorelValueMap row;

  static auto fields() {
    return kt::listOf(required("index", &TableRecord::index), required("row", &TableRecord::row));
  }
};

struct TableCellError {
  uint64_t index = 0;
  std::string name;
  uint64_t errorCode = 0;

  static auto fields() {
    using R = TableCellError;
    return kt::listOf(required("index", &R::index), required("name", &R::name),
                      required("errorCode", &R::errorCode));
  }
};

struct TableReadResult {
  std::vector<TableRecord> data;
  std::vector<TableCellError> error;

  static auto fields() {
    return kt::listOf(required("data", &TableReadResult::data), optional("error", &TableReadResult::error));
  }
};

struct TableWriteResult {
  std::vector<TableCellError> error;

  static auto fields() { return kt::listOf(optional("error", &TableWriteResult::error)); }
};

class SorelInstanceTable final : public SorelAddOn {
 public:
  struct Table {
    TableInfo info;
    // Each returns an error code. `read` only gets rows that are in range; `write` must check them itself.
    std::function<int32_t(uint64_t index, uint64_t count, TableReadResult&)> read;
    std::function<int32_t(const std::vector<TableRecord>& records, TableWriteResult&)> write;
  };

  explicit SorelInstanceTable(SorelInstance& instance);
  Table& addTable(std::string name);

 private:
  const Table& tableOf(const SorelIncomingRequest& request) const;
  SorelValue read(const SorelIncomingRequest& request);
  SorelValue write(const SorelIncomingRequest& request);

  SorelInstanceEvent& events_;
  std::deque<Table> tables_;  // by tableId
};

}  // namespace sorel
