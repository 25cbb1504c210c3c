// Fast memory: ranges of addresses that chosen masters read and write directly, past the bus and its
// protection controllers. A file says which, in whole slabs of 64 MiB.
//
//   T                            tells what happens
//   +38000000 4000000            the range from 0x38000000 on is fast memory
//   -38000000 4000000            it isn't any more
//   =28000000 38000000 4000000   both ranges are, and show the same memory
//   M cpu0                       for the masters whose name has "cpu0" in it; M ALL for all that can use it
//   A                            takes memory of its own in place of the platform's: who stays on the bus,
//                                as all DMA controllers do, doesn't see what is written there
#pragma once

#include <cstdint>
#include <functional>
#include <istream>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "bus/range.h"
#include "framework/host_pages.h"

namespace FastRAM {

/// The store of the process, for its one platform. Its memory comes in slabs of 64 MiB, when they are first
/// touched: the store's own, or the platform's, which everybody else reaches over the bus.
class BusMaster {
 public:
  static constexpr uint64_t kSlabSize = 64 << 20;
  /// Gets the platform's memory for a slab, or null.
  using AskPlatform = std::function<uint8_t*(tq::Range slab)>;

  BusMaster();
  ~BusMaster();
  BusMaster(const BusMaster&) = delete;
  BusMaster& operator=(const BusMaster&) = delete;

  /// False when a line can't be used; each has been reported by then.
  bool readConfiguration(std::istream& file);

  // What the lines of the file do.
  bool setRange(uint64_t base, uint64_t size, bool add);
  bool addAlias(uint64_t first, uint64_t second, uint64_t size);
  bool enableMasterId(const std::string& id);
  void setTrace(bool on);
  void setAllocate(bool on);

  /// Whether the master with this name takes part.
  bool selects(const std::string& masterName) const;
  /// The store has memory of its own, which only its masters see.
  bool hasOwnMemory() const { return allocates_; }
  /// Host memory for the page of the address; null when the address isn't fast memory.
  uint8_t* page(uint64_t address, const AskPlatform& askPlatform);
  // Exclusive accesses to the store's own memory, where no monitor sees them. A store fails when the memory
  // has changed since the load.
  void loadExclusive(uint32_t master, std::span<const uint8_t> memory);
  bool storeExclusive(uint32_t master, std::span<uint8_t> memory, const uint8_t* data);

 private:
  static constexpr uint64_t kAddressSpace = uint64_t{1} << 40;
  static constexpr uint64_t kSlabs = kAddressSpace / kSlabSize;

  struct Alias {
    uint64_t low = 0, high = 0, count = 0;  // slabs
    bool operator==(const Alias&) const = default;
  };
  struct Reservation {
    std::span<const uint8_t> memory;
    std::vector<uint8_t> contents;
  };
  struct Slab {
    uint8_t* host = nullptr;
    bool isEnabled = false;
    bool wasRefused = false;
  };

  bool execute(const std::string& line, uint64_t number);
  bool refuse(const char* reason) const;
  uint8_t* getSlab(uint64_t index, const AskPlatform& askPlatform);
  /// The other slabs that are the same memory.
  std::vector<uint64_t> aliasesOf(uint64_t index) const;
  void printGlobalMonitor(const char* prefix) const;

  std::vector<Slab> slabs_;
  std::vector<Alias> aliases_;
  std::vector<std::string> masterIds_;
  std::vector<kt::HostPages> ownMemory_;
  std::map<uint32_t, Reservation> reservations_;  // by master
  bool allocates_ = false;
  bool traces_ = false;
  bool hasIntroducedItself_ = false;
};

/// The store, or null when the process has no fast memory. The first call reads the file, and ends the
/// process when it can't be used.
BusMaster* store();

}  // namespace FastRAM
