#include "bus/page_storage.h"

#include "bus/fastmem/fast_ram_config.h"
#include "foundations/write_snooper.h"

namespace tq {

uint8_t* PageStorage::take(uint64_t page) {
  // The write snooper watches whole pages of the host, so nothing else may be in them.
  if (!FastRAM::getConfig().enabled && !kt::WriteSnooper::instance().isActive()) {
    return pages_.emplace_back(std::make_unique_for_overwrite<uint8_t[]>(kPageSize)).get();
  }
  return blocks_[page / kBlockSize * kBlockSize].memory.data() + page % kBlockSize;
}

uint8_t* PageStorage::open(uint64_t page) {
  Block& block = blocks_[page / kBlockSize * kBlockSize];
  block.isOpen = true;
  return block.memory.data();
}

bool PageStorage::isOpen(uint64_t page) const {
  const auto block = blocks_.find(page / kBlockSize * kBlockSize);
  return block != blocks_.end() && block->second.isOpen;
}

std::vector<Range> PageStorage::openBlocks() const {
  std::vector<Range> open;
  for (const auto& [first, block] : blocks_) {
    if (block.isOpen) open.push_back({first, first + (kBlockSize - 1)});
  }
  return open;
}

}  // namespace tq
