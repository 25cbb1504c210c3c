// The host memory behind the pages of a bus slave.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "bus/range.h"
#include "foundations/host_pages.h"

namespace tq {

/// Pages are allocated one by one. With fast memory, they are parts of larger blocks, and masters can use a
/// whole block through one pointer.
class PageStorage {
 public:
  static constexpr uint64_t kBlockSize = 64 << 20;

  /// Memory for the page. Its contents are undefined unless its block is open.
  uint8_t* take(uint64_t page);

  /// Opens the page's block, so that masters can use all of it directly. The caller must fill its pages.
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
