#include "bus_access.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "bus/far_atomic.h"

namespace pexim {

using tq::TransactionAttributes;
using tq::Tx_Result;

namespace {

Outcome outcomeOf(Tx_Result result) {
  if (result == Tx_Result::OK) [[likely]]
    return Outcome::Done;
  switch (result) {
    case Tx_Result::EXABORT:
      return Outcome::ExclusiveFailed;
    case Tx_Result::RESET_OCCURRED:
      return Outcome::Abandoned;
    default:
      return Outcome::Fault;
  }
}

/// The bus operation for an atomic instruction, and its operand.
std::pair<far_atomic::far_atomic_op_t, uint32_t> requestFor(Operation instruction, uint32_t operand) {
  using enum far_atomic::far_atomic_op_t;
  switch (instruction) {
    case Operation::amoadd_w:
      return {Add, operand};
    case Operation::amoxor_w:
      return {ExclusiveOr, operand};
    case Operation::amoand_w:
      return {BitClear, ~operand};
    case Operation::amoor_w:
      return {BitSet, operand};
    case Operation::amomin_w:
      return {SignedMin, operand};
    case Operation::amomax_w:
      return {SignedMax, operand};
    case Operation::amominu_w:
      return {UnsignedMin, operand};
    case Operation::amomaxu_w:
      return {UnsignedMax, operand};
    default:
      return {Swap, operand};
  }
}

/// The host's memory for the page of an address; null if the table doesn't know it.
std::byte* hostPage(const auto& table, uint32_t address) {
  const uint8_t* const host = table.direct(tq::Range::page(address).first, 1);
  return reinterpret_cast<std::byte*>(const_cast<uint8_t*>(host));
}

}  // namespace

void BusAccess::connect(tq::BusMaster& main, tq::BusMaster& expansion, tq::Bus& unit, uint32_t id) {
  masters_ = {&main, &expansion};
  attribution_ = &unit;
  masterId_ = id;
}

tq::RouteTables& BusAccess::findRoutes(const Access& access, bool debug, uint32_t key) {
  const bool expansion = isExpansion(access.address), fetch = access.kind == Access::Kind::Fetch;
  const AttributedRegion* region = regions_.find(access.address);
  const tq::Range page = tq::Range::page(access.address);
  const bool nonSecure = region && region->isAccessedNonSecure();
  tq::RouteTables*& known = routes_[expansion | access.privileged << 1 | nonSecure << 2 | fetch << 3 |
                                    access.exclusive << 4 | debug << 5];
  if (!known) {
    TransactionAttributes attributes{.masterId = masterId_};
    attributes.set(TransactionAttributes::kPrivileged, access.privileged);
    attributes.set(TransactionAttributes::kNonSecure, nonSecure);
    attributes.set(TransactionAttributes::kInstructionFetch, fetch);
    attributes.set(TransactionAttributes::kExclusive, access.exclusive);
    attributes.set(TransactionAttributes::kDebug, debug);
    known = &masters_[expansion]->routes(attributes);
  }
  const bool holdsForPage = region && region->contains(page.first) && region->contains(page.last);
  if (holdsForPage) recentFor(access.address) = {key, known};
  return *known;
}

Outcome BusAccess::transfer(Access& access) {
  tq::RouteTables& routes = routesOf(access);
  tq::DataTransferRecord record{.data = reinterpret_cast<uint8_t*>(&access.data),
                                .widthCode = access.size / 2};  // log2 of 1, 2 or 4
  const auto run = [&](auto& table) {
    const Tx_Result result = table.access(access.address, record);
    const bool isMemory = record.directReadPtr || record.directWritePtr;
    if (access.exclusive) loaded_ = access.data;
    if (isMemory) access.page = hostPage(table, access.address);
    return outcomeOf(result);
  };
  if (access.kind != Access::Kind::Write) {
    const Outcome outcome = run(routes.read);
    if (access.kind == Access::Kind::Fetch && outcome == Outcome::Done && !access.page)
      findSharedPage(access);
    return outcome;
  }
  if (access.exclusive && hasChanged(routes, access.address)) return Outcome::ExclusiveFailed;
  return run(routes.write);
}

/// Finds the host's memory for a fetch from a page that is only partly secure. The bus gives such a page to
/// nobody but debuggers, so this asks as one. If the memory holds something else than the fetch has read, the
/// fetch was refused, and the memory isn't used.
void BusAccess::findSharedPage(Access& fetch) {
  tq::RouteTable<tq::AccessRead>& debugger = routesOf({.address = fetch.address}, true).read;
  tq::DataTransferRecord question{.beats = 0};
  debugger.access(fetch.address, question);
  const uint8_t* held = debugger.direct(fetch.address, fetch.size);
  if (!held || std::memcmp(held, &fetch.data, fetch.size) != 0) return;
  fetch.page = hostPage(debugger, fetch.address);
  fetch.isShared = true;
}

/// Whether the word has changed since the last exclusive load. Monitors on the bus don't see writes that go
/// directly to host memory.
bool BusAccess::hasChanged(const tq::RouteTables& routes, uint32_t address) const {
  const uint8_t* const word = routes.read.direct(address, sizeof loaded_);
  return word && std::memcmp(word, &loaded_, sizeof loaded_) != 0;
}

Outcome BusAccess::performAtomic(Access& access, Operation instruction) {
  const uint32_t page = access.address / tq::kPageSize;
  uint32_t& without = pagesWithoutAtomics_[page % pagesWithoutAtomics_.size()];
  if (without == page) return Outcome::NotServed;
  const auto [code, operand] = requestFor(instruction, access.data);
  auto operation = far_atomic::Operation::of<uint32_t>(code, operand);
  access.exclusive = false;
  const TransactionAttributes& attributes = routesOf(access).read.attributes();
  if (masters_[isExpansion(access.address)]->atomic(attributes, access.address, operation)) {
    access.data = operation.priorValue<uint32_t>();
  } else if (operation.response == Tx_Result::None) {
    without = page;
    return Outcome::NotServed;
  }
  return outcomeOf(operation.response);
}

/// Transfers data by naturally aligned accesses of at most `unit` bytes, until one fails.
template <class Byte, class Transfer>
size_t BusAccess::inUnits(uint32_t address, std::span<Byte> data, uint32_t unit, Transfer transfer) {
  size_t done = 0;
  while (done < data.size()) {
    const uint32_t at = address + static_cast<uint32_t>(done);
    size_t size = std::min<size_t>(std::bit_floor(data.size() - done), std::clamp(unit, 1u, 8u));
    while (at % size) size /= 2;
    tq::DataTransferRecord record{.data = const_cast<uint8_t*>(&data[done]),
                                  .widthCode = std::countr_zero(size)};
    if (transfer(routesOf({.address = at}, true), at, record) != Tx_Result::OK) break;
    done += size;
  }
  return done;
}

size_t BusAccess::debugRead(uint32_t address, std::span<uint8_t> data, uint32_t unit) {
  return inUnits(address, data, unit, [](tq::RouteTables& routes, uint32_t at, auto& record) {
    return routes.read.access(at, record);
  });
}

size_t BusAccess::debugWrite(uint32_t address, std::span<const uint8_t> data, uint32_t unit) {
  return inUnits(address, data, unit, [](tq::RouteTables& routes, uint32_t at, auto& record) {
    return routes.write.access(at, record);
  });
}

bool BusAccess::askAttribution(uint64_t address, AttributedRegion& region) {
  if (attribution_->read.isUnbound()) return false;
  const TransactionAttributes attributes{.attributes = TransactionAttributes::kPrivileged,
                                         .masterId = masterId_};
  tq::DataTransferRecord record{
      .data = reinterpret_cast<uint8_t*>(&region), .beats = 4, .widthCode = 3, .attributes = &attributes};
  return attribution_->read({address, &record}) == Tx_Result::OK;
}

}  // namespace pexim
