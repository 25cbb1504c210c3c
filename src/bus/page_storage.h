// The host memory behind the pages of a bus slave.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "bus/range.h"
#include "framework/host_pages.h"

namespace tq {

/// Pages are taken one by one. With fast memory they lie in blocks, so that one pointer can stand for many.
class PageStorage {
 public:
  static constexpr uint64_t kBlockSize = 64 << 20;

  /// 4 KiB for the page. What is in them is undefined, unless their block is open.
  uint8_t* take(uint64_t page);

  /// Somebody will use the whole block directly. The caller fills its pages.
  uint8_t* open(uint64_t page);
  bool isOpen(uint64_t page) const;
  std::vector<Range> openBlocks() const;

 private:
  struct Block {
    kt::HostPages memory{kBlockSize};
    bool isOpen = false;
  };
  std::map<uint64_t, Block> blocks_;  // by their first address
  std::vector<std::unique_ptr<uint8_t[]>> pages_;
};

}  // namespace tq
