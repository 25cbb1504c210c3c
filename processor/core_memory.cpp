// How the core accesses memory: its own, what is on the bus, and its interrupt controllers.

#include <algorithm>
#include <cstring>

#include "decoded_code.h"

namespace pexim {

/// The host, too, has this memory at two addresses. This always returns the same one, so that callers can
/// compare pointers to see whether ranges overlap.
std::byte* Core::localMemory(uint32_t address, uint32_t size) const {
  const uint32_t offset = address % OwnMemory::kRegionSize;
  if (address >= OwnMemory::kEnd || offset > kMemorySize || size > kMemorySize - offset) return nullptr;
  return memory_.base() + (address & ~OwnMemory::kRegionSize);
}

void Core::closePages(uint32_t first, uint32_t last) {
  first >>= Context::kPageBits;
  last >>= Context::kPageBits;
  for (auto page = openPages_.lower_bound(first); page != openPages_.end() && *page <= last;) {
    for (Context* one : contexts_) one->pages[*page] = {};
    page = openPages_.erase(page);
  }
}

void Core::invalidate(uint32_t first, uint32_t last) {
  closePages(first, last);
  outdateCode(first & ~(Context::kPageSize - 1), last | (Context::kPageSize - 1));
}

void Core::invalidateBus(uint32_t first, uint32_t last) {
  if (reservation_ - first <= last - first) loseReservation();
  uint64_t from = first;
  for (uint64_t own = 0; own < OwnMemory::kEnd; own += OwnMemory::kRegionSize) {
    if (from < own) invalidate(from, std::min<uint64_t>(last, own - 1));
    from = std::max(from, own + kMemorySize);
    if (from > last) return;
  }
  invalidate(from, last);
}

bool Core::holdsCode(uint32_t address, uint32_t size) const {
  return std::memchr(memory_.codeMark(address), true, (address % 4 + size + 3) / 4);
}

/// Makes sure that a program which writes code runs the new code.
void Core::noteWrite(uint32_t address, uint32_t size) {
  if (holdsCode(address, size)) outdateCode(address, address + size - 1);
}

/// Lets later accesses to the page of `access` use its host memory directly.
void Core::openPage(const Access& access) {
  if (access.kind == Access::Kind::Fetch) return;
  const uint32_t first = access.address & ~(Context::kPageSize - 1), last = first + Context::kPageSize - 1;
  Context::Page& page = context_->pages[first >> Context::kPageBits];
  uintptr_t& direct = access.kind == Access::Kind::Write ? page.write : page.read;
  if (direct) return;
  for (const Watchpoint& watchpoint : watchpoints_)
    if (watchpoint.first <= last && watchpoint.last >= first) return;
  direct = reinterpret_cast<uintptr_t>(access.page) - first;
  openPages_.insert(first >> Context::kPageBits);
}

void Core::reportFetch(const Op& op) { refinements_.fetched({op.pc, op.length, op.rs1}); }

/// Devices are left out. If the core only learns from the access that there is memory, transferOrTrap()
/// reports it.
void Core::reportAccess(const Op& op) {
  const uint32_t address = x[op.rs1] + op.immediate;
  const Context::Page& page = context_->pages[address >> Context::kPageBits];
  accessIsReported_ = page.read || page.write || localMemory(address, 1);
  if (accessIsReported_) refinements_.accessed(address);
}

Outcome Core::transfer(Access& access) {
  if (access.address < OwnMemory::kEnd) {
    if (std::byte* memory = localMemory(access.address, access.size)) return transferLocally(access, memory);
    if (hasInterruptsAt(access.address)) return accessInterrupts(access);
  }
  const auto isDiverted = watchForDiversion();
  const Outcome outcome = surroundings_.transfer(access);
  if (access.kind == Access::Kind::Write) noteWrite(access.address, access.size);
  if (isDiverted()) return Outcome::Abandoned;
  if (outcome == Outcome::Done && access.page && !access.exclusive) openPage(access);
  return outcome;
}

Outcome Core::transferLocally(Access& access, std::byte* memory) {
  if (access.kind == Access::Kind::Write) {
    std::memcpy(&access.changed, memory, access.size);
    access.changed ^= access.data;
    std::memcpy(memory, &access.data, access.size);
    noteWrite(access.address, access.size);
    if (!(access.address & OwnMemory::kData)) mixCodeAndData();
  } else {
    std::memcpy(&access.data, memory, access.size);
  }
  access.page = memory - access.address % Context::kPageSize;
  openPage(access);
  return Outcome::Done;
}

/// Lets memory on the bus perform an atomic instruction. The core does it itself for its own memories and
/// interrupt controllers.
Outcome Core::performAtomicOnBus(Access& access, Operation operation) {
  if (localMemory(access.address, access.size) || hasInterruptsAt(access.address)) return Outcome::NotServed;
  const auto isDiverted = watchForDiversion();
  const Outcome outcome = surroundings_.performAtomic(access, operation);
  noteWrite(access.address, access.size);
  return isDiverted() ? Outcome::Abandoned : outcome;
}

/// The registers are words; a narrower access reaches only its own bytes.
Outcome Core::accessInterrupts(Access& access) {
  const uint32_t word = access.address & ~3u, lane = access.address % 4 * 8;
  const bool isWrite = access.kind == Access::Kind::Write;
  if (!isWrite && lane) {
    access.data = peekInterrupts(word) >> lane;
    return Outcome::Done;
  }
  uint32_t value = access.data;
  if (isWrite && access.size < 4) {
    const uint32_t own = ((1u << 8 * access.size) - 1) << lane;
    value = (peekInterrupts(word) & ~own) | (value << lane & own);
  }
  if (word < InterruptController::kBase) {
    const uint32_t offset = word - LocalInterruptor::kBase;
    uint64_t now = time();
    if (isWrite) {
      local_.write(offset, value, now);
      timeOffset_ = now - cycles();
      leave_ = true;
    } else {
      access.data = local_.read(offset, now);
    }
  } else {
    const uint32_t offset = word - InterruptController::kBase;
    if (isWrite)
      controller_.write(offset, value);
    else
      access.data = controller_.read(offset);
    leave_ = true;
  }
  return Outcome::Done;
}

uint32_t Core::peekInterrupts(uint32_t address) const {
  return address < InterruptController::kBase ? local_.read(address - LocalInterruptor::kBase, time())
                                              : controller_.peek(address - InterruptController::kBase);
}

void Core::writeInterrupts(uint32_t address, uint32_t value) {
  Access access{.address = address, .size = 4, .kind = Access::Kind::Write, .data = value};
  accessInterrupts(access);
}

bool Core::readMemory(uint32_t address, std::span<std::byte> to) {
  if (const std::byte* memory = localMemory(address, to.size())) {
    std::copy_n(memory, to.size(), to.begin());
    return true;
  }
  for (std::byte& byte : to) {
    Access access{.address = address++, .size = 1, .privileged = context_->dataPrivileged};
    if (transfer(access) != Outcome::Done) return false;
    byte = static_cast<std::byte>(access.data);
  }
  return true;
}

bool Core::writeMemory(uint32_t address, std::span<const std::byte> from) {
  if (std::byte* memory = localMemory(address, from.size())) {
    std::copy(from.begin(), from.end(), memory);
    noteWrite(address, from.size());
    return true;
  }
  for (const std::byte byte : from) {
    Access access{.address = address++,
                  .size = 1,
                  .kind = Access::Kind::Write,
                  .privileged = context_->dataPrivileged,
                  .data = std::to_integer<uint32_t>(byte)};
    if (transfer(access) != Outcome::Done) return false;
  }
  return true;
}

}  // namespace pexim
