// The memory that a component shows to debuggers: spaces, and the blocks in them.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "components/view/interface.h"

namespace kt {

/// A range of a memory space. The functions read or write `size` bytes at an address of the space, in
/// accesses of `unit` bytes, and return the number of bytes that they did.
struct DebugMemoryBlock {
  using Read =
      std::function<size_t(uint64_t address, uint8_t* data, size_t size, uint32_t unit, bool doSideEffects)>;
  using Write = std::function<size_t(uint64_t address, const uint8_t* data, size_t size, uint32_t unit,
                                     bool doSideEffects)>;

  std::string name;
  std::string description = {};
  uint64_t start = 0;
  uint64_t size = 0;  // in addressable units
  Read read = {};     // without it the block can't be read
  Write write = {};
  /// Converts a virtual address to a physical one. Returns false if there is none.
  std::function<bool(uint64_t address, uint64_t& physical)> translate = {};
  std::vector<uint32_t> unitSizes = {1};  // accepted accesses, in addressable units
  uint16_t parentID = 0xFFFF;
  uint32_t cyclesToAccess = 0;
  uint8_t endianness = 0;
  uint8_t invariance = 0;
};

struct DebugMemorySpace {
  std::string name;
  std::string description = {};
  uint64_t maxAddress = 0;
  std::vector<DebugMemoryBlock> blocks = {};
  bool isProgramMemory = false;
  uint32_t bitsPerMau = 8;  // MAU: minimal addressable unit
  uint8_t endianness = 1;
  uint8_t invariance = 0;
  bool isVirtualMemory = false;
  bool isCache = false;
  uint32_t watchable = 7;  // the KUMOBptTrigger_t bits that a breakpoint may ask for
};

/// A space's id is its index, in the order in which the spaces were added. Any thread may read the lists, but
/// only the simulation thread the contents.
class MemorySpaces {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// Returns the new space's id.
  uint32_t add(DebugMemorySpace space);

  size_t size() const { return spaces_.size(); }
  const DebugMemorySpace& operator[](uint32_t id) const { return spaces_[id]; }
  /// Returns null if there is no memory at this address.
  const DebugMemoryBlock* findBlock(const eslapi::KUMOAddress_t& address) const;

  Status getSpaces(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMOMemSpaceDesc_t* out) const;
  Status getBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                   eslapi::KUMOMemBlockInfo_t* out) const;

  /// A read stops at the end of the block; a write beyond the end is an error.
  Status read(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize, uint8_t* data,
              uint32_t* actual, bool doSideEffects) const;
  Status write(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize, const uint8_t* data,
               uint32_t* actual, bool doSideEffects) const;
  /// Returns an address in the space kNone if there is no physical one.
  eslapi::KUMOFullAddress_t toPhysical(const eslapi::KUMOAddress_t& address) const;

 private:
  template <class Function, class Data>
  Status access(const eslapi::KUMOAddress_t& start, uint32_t units, uint32_t unitSize, Data* data,
                uint32_t* actual, bool doSideEffects, Function DebugMemoryBlock::*function) const;

  std::vector<DebugMemorySpace> spaces_;
};

}  // namespace kt
