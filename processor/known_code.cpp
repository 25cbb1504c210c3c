#include "known_code.h"

#include <algorithm>
#include <cstring>

namespace pexim {
namespace {

constexpr uint32_t kPageSize = Core::Context::kPageSize, kRegionSize = OwnMemory::kRegionSize;
constexpr uint32_t kLongestBlock = 4 * Core::kLongestBlock;  // in bytes

/// All memory has two addresses, which differ in one bit.
constexpr uint32_t lower(uint32_t address) { return address & ~kRegionSize; }

/// Calls a function for each part of a range that is contiguous at the lower addresses.
template <class Function>
void atLowerAddresses(uint32_t first, uint32_t last, Function function) {
  for (uint64_t from = first; from <= last;) {
    const uint64_t to = std::min<uint64_t>(last, from | (kRegionSize - 1));
    function(lower(from), lower(to));
    from = to + 1;
  }
}

}  // namespace

const Core::Op* KnownCode::find(uint64_t key) const {
  const auto found = blocks_.find(key);
  return found != blocks_.end() && found->second.isCurrent ? found->second.first : nullptr;
}

Core::Op* KnownCode::room(int operations) {
  return used_ + operations <= kCapacity ? &operations_[used_] : nullptr;
}

const Core::Op* KnownCode::keep(uint64_t key, uint32_t address, int operations) {
  Core::Op* const decoded = &operations_[used_];
  const Core::Op& last = decoded[operations - 1];
  Block& block = blocks_[key];
  if (operations <= block.room) {
    std::copy_n(decoded, operations, block.first);
  } else {
    block.first = decoded;
    block.room = operations;
    used_ += operations;
  }
  block.address = address;
  // The last operation has an address even if it isn't an instruction, such as a breakpoint.
  block.size = last.pc + std::max<uint32_t>(last.length, 2) - address;
  block.isCurrent = true;
  const uint32_t first = lower(address), end = first + block.size;
  pages_[first / kPageSize].blocks.push_back(&block);
  pages_[(end - 1) / kPageSize];  // creates the entry: the block may reach into the next page
  if (isOnBus_) copyWords(first, end - 1);
  mark(first, end - 1, true);
  return block.first;
}

void KnownCode::setBusPage(uint32_t address, const std::byte* host) {
  Page& page = pages_[lower(address) / kPageSize];
  page.host = host;
  if (!page.copy) page.copy = std::make_unique<std::byte[]>(kPageSize);
  isOnBus_ = true;
}

bool KnownCode::hasCodeIn(uint32_t first, uint32_t last) const {
  bool found = false;
  atLowerAddresses(first, last, [&](uint32_t from, uint32_t to) {
    const auto page = pages_.lower_bound(from / kPageSize);
    found |= page != pages_.end() && page->first <= to / kPageSize;
  });
  return found;
}

void KnownCode::outdate(uint32_t first, uint32_t last, const std::function<void(const Block&)>& report) {
  atLowerAddresses(first & ~3u, last | 3, [&](uint32_t from, uint32_t to) {
    const auto isChanged = [&](Block* block) {
      const uint32_t start = lower(block->address);
      if (start > to || start + block->size <= from) return false;
      block->isCurrent = false;
      report(*block);
      return true;
    };
    for (auto page = pages_.lower_bound((from - std::min(from, kLongestBlock)) / kPageSize);
         page != pages_.end() && page->first <= to / kPageSize;) {
      std::erase_if(page->second.blocks, isChanged);
      const uint32_t start = page->first * kPageSize, end = start + (kPageSize - 1);
      if (from <= end) mark(std::max(from, start), std::min(to, end), false);
      page = from <= start && end <= to ? pages_.erase(page) : std::next(page);
    }
  });
}

void KnownCode::compareBus(const std::function<void(uint32_t address)>& report) {
  if (!isOnBus_) return;
  for (auto& [number, page] : pages_) {
    if (!page.copy || std::memcmp(page.copy.get(), page.host, kPageSize) == 0) continue;
    for (uint32_t offset = 0; offset < kPageSize; offset += 4) {
      const uint32_t address = number * kPageSize + offset;
      if (std::memcmp(&page.copy[offset], page.host + offset, 4) == 0) continue;
      std::memcpy(&page.copy[offset], page.host + offset, 4);
      if (*memory_.codeMark(address)) report(address);
    }
  }
}

void KnownCode::clear() {
  blocks_.clear();
  used_ = 0;
  isOnBus_ = false;
}

void KnownCode::mark(uint32_t first, uint32_t last, bool hasCode) {
  last = std::min(last, first | (kRegionSize - 1));
  for (const uint32_t address : {first, first | kRegionSize})
    std::memset(memory_.codeMark(address), hasCode, last / 4 - first / 4 + 1);
}

/// Words with a mark keep their copy, because other blocks were decoded from it.
void KnownCode::copyWords(uint32_t first, uint32_t last) {
  for (uint32_t at = first & ~3u; at <= last; at += 4) {
    if (*memory_.codeMark(at)) continue;
    const auto page = pages_.find(at / kPageSize);
    if (page == pages_.end() || !page->second.copy) continue;
    const uint32_t offset = at % kPageSize;
    std::memcpy(&page->second.copy[offset], page->second.host + offset, 4);
  }
}

}  // namespace pexim
