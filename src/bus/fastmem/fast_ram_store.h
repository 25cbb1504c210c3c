// Fast memory: ranges of addresses that selected masters read and write directly, bypassing the bus and its
// protection controllers. A file selects them, in whole slabs of 64 MiB:
//
//   T                            prints what happens
//   +38000000 4000000            the range from 0x38000000 on is fast memory
//   -38000000 4000000            the range is no longer fast memory
//   =28000000 38000000 4000000   both ranges are fast memory, and the same memory
//   M cpu0                       for masters with "cpu0" in their names; M ALL for all that can use it
//   A                            uses memory of its own instead of the platform's: masters on the bus, such
//                                as all DMA controllers, don't see what is written there
#pragma once

#include <cstdint>
#include <functional>
#include <istream>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "bus/range.h"
#include "foundations/host_pages.h"

namespace FastRAM {

/// The fast memory of the process, which has only one platform. Each slab of 64 MiB gets its memory when it
/// is first used: the store's own, or the platform's, which all other masters reach over the bus.
class BusMaster {
 public:
  static constexpr uint64_t kSlabSize = 64 << 20;
  /// Gets the platform's memory for a slab, or null.
  using AskPlatform = std::function<uint8_t*(tq::Range slab)>;

  BusMaster();
  ~BusMaster();
  BusMaster(const BusMaster&) = delete;
  BusMaster& operator=(const BusMaster&) = delete;

  /// Returns false if any line is invalid. All such lines are reported.
  bool readConfiguration(std::istream& file);

  // What the lines of the file do.
  bool setRange(uint64_t base, uint64_t size, bool add);
  bool addAlias(uint64_t first, uint64_t second, uint64_t size);
  bool enableMasterId(const std::string& id);
  void setTrace(bool on);
  void setAllocate(bool on);

  /// Whether the master with this name uses fast memory.
  bool selects(const std::string& masterName) const;
  /// Whether the store has memory of its own, which only its masters see.
  bool hasOwnMemory() const { return allocates_; }
  /// Host memory for the page of the address; null if the address isn't in fast memory.
  uint8_t* page(uint64_t address, const AskPlatform& askPlatform);
  // Exclusive accesses to the store's own memory, which no monitor sees. A store fails if the memory has
  // changed since the load.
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

/// The store, or null if the process has no fast memory. The first call reads the file, and ends the process
/// if the file is invalid.
BusMaster* store();

}  // namespace FastRAM
