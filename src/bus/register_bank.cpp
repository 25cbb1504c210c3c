#include "bus/register_bank.h"

#include <algorithm>
#include <bit>
#include <span>
#include <stdexcept>
#include <utility>

#include "foundations/text.h"

namespace tq {

kt::WireEnd registers(RegisterRules rules, Range offsets) {
  return [=](kt::WroughtComponent& device) -> kt::Port& {
    return device.keep(std::make_unique<RegisterBank>(device, rules, offsets));
  };
}

RegisterBank::RegisterBank(kt::WroughtComponent& device, RegisterRules rules, Range offsets,
                           RegisterHooks hooks)
    : device_(device), rules_(rules), hooks_(std::move(hooks)) {
  addRegisters(device.componentType(), offsets);
  const bool hasHooks = hooks_.before || hooks_.refused;  // most banks have none, and skip the checks
  const auto bind = [&](auto&... accesses) {
    if (hasHooks) {
      (accesses.addBinding([this](auto transaction) { return this->serve(transaction); }), ...);
    } else {
      (accesses.addBinding([this](auto transaction) { return this->answer(transaction); }), ...);
    }
  };
  bind(read, debugRead, write, debugWrite);
}

void RegisterBank::addRegisters(const kt::ComponentType& type, Range offsets) {
  registers_.reserve(1 + type.registers.size() + type.unlistedRegisters.size());
  for (const auto* registers : {&type.registers, &type.unlistedRegisters}) {
    for (const kt::Register& row : *registers) {
      if (offsets.contains(row.offset)) registers_.push_back(&row);
    }
  }
  const auto rows = std::span(registers_).subspan(1);
  std::ranges::stable_sort(rows, {}, &kt::Register::offset);
  const auto twice = std::ranges::adjacent_find(rows, {}, &kt::Register::offset);
  if (twice != rows.end()) {
    throw std::runtime_error(kt::formatText("%s: the registers \"%s\" and \"%s\" are both at 0x%03x",
                                            device_.getHierarchicalName().c_str(), twice[0]->name.c_str(),
                                            twice[1]->name.c_str(), twice[0]->offset));
  }
  for (const kt::Register* row : rows)
    slotBits_ = std::min<uint32_t>(slotBits_, std::countr_zero(row->offset - offsets.first));
  uint16_t index = 0;
  for (const kt::Register* row : rows) {
    const uint64_t address = row->offset - offsets.first;
    if (address >> 24) {  // the table would take up gigabytes
      throw std::runtime_error(kt::formatText(
          "%s: the register \"%s\" is at 0x%x, but its offset must count from the device's start",
          device_.getHierarchicalName().c_str(), row->name.c_str(), row->offset));
    }
    indices_.resize(address >> slotBits_);  // the previous register ends here, if not earlier
    indices_.resize((address / 4 + 1) << (2 - slotBits_), ++index);
  }
}

template <class Access>
bool RegisterBank::accepts(Transaction<Access> transaction) const {
  const auto& [sizes, place] = rulesFor<Access>();
  const uint32_t size = transaction.size();
  const uint32_t alignment = place == Place::Aligned ? size : place == Place::AtWords ? 4 : 1;
  return (size & sizes) != 0 && (transaction.address & (alignment - 1)) == 0 &&
         (!rules_.mustBePrivileged || transaction.isPrivileged());
}

template <class Access>
void RegisterBank::reportUnknown(Transaction<Access> transaction) const {
  if (rules_.reportsUnknownAddresses && !transaction.isDebug()) {
    device_.printMessage(kt::MessageLevel::Warning, "Access(%s) Error: Invalid address 0x%x",
                         Access::isRead ? "read" : "write", static_cast<uint32_t>(transaction.address));
  }
  if (hooks_.unknown) hooks_.unknown(request(transaction));
}

template <class Access>
Tx_Result RegisterBank::serve(Transaction<Access> transaction) {
  if (hooks_.before) [[unlikely]] {
    const Tx_Result decided = hooks_.before(request(transaction));
    if (decided == Tx_Result::OK) {
      if constexpr (Access::isRead) return transaction.setReturnData64(0);
      return decided;
    }
    if (decided != Tx_Result::None) return refuse(transaction, decided);
  }
  const Tx_Result result = answer(transaction);
  return result == Tx_Result::OK ? result : refuse(transaction, result);
}

template <class Access>
Tx_Result RegisterBank::refuse(Transaction<Access> transaction, Tx_Result result) const {
  if (hooks_.refused) hooks_.refused(request(transaction));
  return result;
}

Tx_Result RegisterBank::answer(ReadTransaction transaction) {
  if (!accepts(transaction)) return Tx_Result::SLVERR;
  const kt::Register* row = at(transaction);
  attributes_ = &transaction.attributes();
  const uint64_t value = row ? row->read(device_) : 0;
  attributes_ = &kNoAccess;
  return transaction.size() == 4 ? transaction.setReturnData32(static_cast<uint32_t>(value))
                                 : answerOtherSize(transaction, row, value);
}

Tx_Result RegisterBank::answerOtherSize(ReadTransaction transaction, const kt::Register* row,
                                        uint64_t value) const {
  if (transaction.size() > 4) return transaction.setReturnData64(value);
  const uint64_t lane = rules_.narrowReadsGetLowestBits || !row ? 0 : (transaction.address - row->offset) % 4;
  return ReadTransaction{lane, transaction.record}.setReturnData32(static_cast<uint32_t>(value));
}

Tx_Result RegisterBank::answer(WriteTransaction transaction) {
  if (transaction.size() & rules_.ignoredWriteSizes) return Tx_Result::OK;
  if (!accepts(transaction)) return Tx_Result::SLVERR;
  if (rules_.writesMustBeSecure && transaction.isNonSecure()) return Tx_Result::SLVERR;
  const kt::Register* row = at(transaction);
  attributes_ = &transaction.attributes();
  accessSize_ = transaction.size();
  if (row) {
    const bool isPart = transaction.size() < 4 && rules_.writes.place == Place::Aligned;
    const uint64_t lane = isPart ? (transaction.address - row->offset) % 4 : 0;
    const uint64_t bytes = isPart ? transaction.size() : transaction.size() > 4 ? 8 : 4;
    const uint64_t reached = ~uint64_t{0} >> (64 - 8 * bytes);
    row->write(device_, transaction.writtenData() << 8 * lane, reached << 8 * lane);
  }
  attributes_ = &kNoAccess;
  accessSize_ = 4;
  return Tx_Result::OK;
}

}  // namespace tq
