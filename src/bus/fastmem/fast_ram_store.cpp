#include "bus/fastmem/fast_ram_store.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "bus/fastmem/fast_ram_config.h"
#include "foundations/paths.h"
#include "foundations/text.h"

namespace FastRAM {

namespace {

using Number = unsigned long long;

/// Reads hexadecimal numbers separated by blanks. Returns false if one is invalid.
template <size_t count>
bool readNumbers(std::string_view text, uint64_t (&numbers)[count]) {
  for (uint64_t& number : numbers) {
    text.remove_prefix(std::min(text.find_first_not_of(kt::kWhiteSpace), text.size()));
    if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, 16);
    if (error != std::errc()) return false;
    text.remove_prefix(end - text.data());
  }
  return true;
}

std::string rangeText(uint64_t first, uint64_t last) {
  return kt::formatText("0x%02llx_%08llx...%02llx_%08llx", Number{first >> 32}, Number{first & 0xFFFFFFFF},
                        Number{last >> 32}, Number{last & 0xFFFFFFFF});
}

}  // namespace

BusMaster::BusMaster() : slabs_(kSlabs) {}

BusMaster::~BusMaster() {
  if (traces_) std::printf("FastRAM: DESTRUCT\n");
}

// ---- The file

bool BusMaster::readConfiguration(std::istream& file) {
  bool succeeded = true;
  uint64_t number = 0;
  for (std::string line; std::getline(file, line);) {
    succeeded &= execute(line, ++number);
  }
  return succeeded;
}

bool BusMaster::execute(const std::string& line, uint64_t number) {
  const char code = line.empty() ? '\0' : line.front();
  const std::string_view arguments = std::string_view(line).substr(line.empty() ? 0 : 1);
  auto complain = [number](const char* what) {
    std::fprintf(stderr, "FastRAM: ERROR - Line %llu, %s\n", Number{number}, what);
    return false;
  };
  switch (code) {
    case '#':
      return true;
    case '+':
    case '-': {
      uint64_t range[2];
      if (!readNumbers(arguments, range)) return complain("Expected a base and a size in hexadecimal");
      return setRange(range[0], range[1], code == '+');
    }
    case '=': {
      uint64_t ranges[3];
      if (!readNumbers(arguments, ranges)) return complain("Expected two bases and a size in hexadecimal");
      return addAlias(ranges[0], ranges[1], ranges[2]);
    }
    case 'A':
    case 'D':
      setAllocate(code == 'A');
      return true;
    case 'M': {
      const std::string_view id = kt::trim(arguments);
      if (id.empty()) return complain("Expected a part of a master's name, or ALL");
      return enableMasterId(std::string(id.substr(0, id.find_first_of(kt::kWhiteSpace))));
    }
    case 'T':
    case 'Q':
      setTrace(code == 'T');
      return true;
    case 'S':  // there are no locks to leave out
      if (traces_) std::printf("FastRAM: Configured for single-threaded use only\n");
      return true;
    case 'g':
      std::printf("FastRAM: WARNING: Global monitor configuration may not match IP being modelled.\n");
      return true;
    default:
      std::fprintf(stderr, "FastRAM: ERROR - Line %llu, Unrecognised code '%.1s'\n", Number{number},
                   line.c_str());
      return false;
  }
}

bool BusMaster::refuse(const char* reason) const {
  std::fprintf(stderr, "FastRAM: ERROR in Storage - %s\n", reason);
  return false;
}

bool BusMaster::setRange(uint64_t base, uint64_t size, bool add) {
  if (base % kSlabSize) return refuse("range base must be aligned to slab size");
  if (size % kSlabSize) return refuse("range size must be aligned to slab size");
  if (size == 0) return refuse("range cannot be empty");
  if (base >= kAddressSpace) return refuse("range base outside of address space size");
  if (size > kAddressSpace - base) return refuse("range size outside of address space size");
  bool hasChanged = false;
  for (uint64_t slab = base / kSlabSize; slab < (base + size) / kSlabSize; ++slab) {
    hasChanged |= std::exchange(slabs_[slab].isEnabled, add) != add;
  }
  if (traces_ && hasChanged) {
    std::printf("FastRAM: %s range %s\n", add ? "Add" : "Remove", rangeText(base, base + size - 1).c_str());
  }
  return true;
}

bool BusMaster::addAlias(uint64_t first, uint64_t second, uint64_t size) {
  if (first % kSlabSize || second % kSlabSize) {
    return refuse("aliased range bases must be aligned to slab size");
  }
  if (size % kSlabSize) return refuse("aliased range size must be aligned to slab size");
  const auto [low, high] = std::minmax(first, second);
  if (high > kAddressSpace || size > kAddressSpace - high) {
    return refuse("aliased range overflows address space size");
  }
  if (size == 0 || size > high - low) return refuse("aliased ranges cannot be empty, equal or overlapping");
  if (!setRange(first, size, true) || !setRange(second, size, true)) return false;

  constexpr size_t kMostAliases = 8;
  const Alias alias{low / kSlabSize, high / kSlabSize, size / kSlabSize};
  if (std::ranges::find(aliases_, alias) != aliases_.end()) return true;
  if (aliases_.size() == kMostAliases) return refuse("alias range table full");
  aliases_.push_back(alias);
  if (traces_) {
    std::printf("FastRAM: Alias range %s <=> %s\n", rangeText(first, first + size - 1).c_str(),
                rangeText(second, second + size - 1).c_str());
  }
  return true;
}

bool BusMaster::enableMasterId(const std::string& id) {
  if (traces_ && id == "ALL") {
    std::printf("FastRAM: Enable ALL masters\n");
  } else if (traces_) {
    std::printf("FastRAM: Enable masters with an id containing '%s'\n", id.c_str());
  }
  constexpr size_t kMostIds = 16, kLongestId = 63;
  if (masterIds_.size() == kMostIds) {
    std::fprintf(stderr, "FastRAM: ERROR - too many master ids\n");
    return false;
  }
  masterIds_.push_back(id.substr(0, kLongestId));
  return true;
}

void BusMaster::setAllocate(bool on) {
  allocates_ = on;
  if (traces_) std::printf("FastRAM: %s\n", on ? "Allocate RAM" : "Use platform DMI");
}

void BusMaster::setTrace(bool on) {
  if (on == traces_) return;
  if (traces_) std::printf("FastRAM: Trace disabled\n");
  traces_ = on;
  if (!on) return;
  if (!std::exchange(hasIntroducedItself_, true)) {
    std::printf(
        "FastRAM: CONSTRUCTED\n"
        "FastRAM: Address space size = 40 bits\n"
        "FastRAM: Slab size          = 64 Mb\n"
        "FastRAM: Page size          = 4 kb\n");
  }
  std::printf(
      "FastRAM: Singleton size     = 148 kb\n"
      "FastRAM: Default GlobalMonitor configuration...\n");
  printGlobalMonitor("FastRAM:   GlobalMonitor.");
}

void BusMaster::printGlobalMonitor(const char* prefix) const {
  static constexpr const char* settings[][2] = {{"number_of_monitors", "16"},
                                                {"log2_granule_size", "6"},
                                                {"match_secure_state", "true"},
                                                {"match_access_width", "false"},
                                                {"apply_access_width_criteria_to_non_excl_stores", "true"},
                                                {"clear_on_stex_success", "true"},
                                                {"clear_on_stex_address_mismatch", "true"},
                                                {"clear_on_store_from_same_master", "false"},
                                                {"clear_on_atomic_from_same_master", "true"}};
  for (const auto& [name, value] : settings) std::printf("%s%-46s = %s\n", prefix, name, value);
}

// ---- The memory

bool BusMaster::selects(const std::string& masterName) const {
  for (const std::string& id : masterIds_) {
    if (id == "ALL" || masterName.find(id) != std::string::npos) return true;
  }
  if (traces_) std::printf("FastRAM: Disable master '%s'\n", masterName.c_str());
  return false;
}

uint8_t* BusMaster::page(uint64_t address, const AskPlatform& askPlatform) {
  const uint64_t index = address / kSlabSize;
  if (index >= kSlabs || !slabs_[index].isEnabled) return nullptr;
  uint8_t* const slab = slabs_[index].host ? slabs_[index].host : getSlab(index, askPlatform);
  return slab ? slab + (tq::Range::page(address).first % kSlabSize) : nullptr;
}

uint8_t* BusMaster::getSlab(uint64_t index, const AskPlatform& askPlatform) {
  Slab& slab = slabs_[index];
  const uint64_t base = index * kSlabSize;
  if (traces_ && !slab.wasRefused) {
    std::printf("FastRAM: Get DMI for %010llx[0x%llx]\n", Number{base}, Number{kSlabSize});
  }
  const std::vector<uint64_t> aliases = aliasesOf(index);
  uint8_t* host;
  if (allocates_) {
    host = ownMemory_.emplace_back(kSlabSize).data();
    if (traces_) std::printf("FastRAM: Allocated memory => %p\n", static_cast<void*>(host));
  } else {
    host = askPlatform({base, base + kSlabSize - 1});
    if (!host) {
      if (!std::exchange(slab.wasRefused, true)) refuse("failed to gain DMI");
      return nullptr;
    }
    if (traces_) std::printf("FastRAM: Got platform DMI => %p\n", static_cast<void*>(host));
  }
  slab.host = host;
  for (const uint64_t alias : aliases) slabs_[alias].host = host;
  if (traces_) {
    std::printf("FastRAM: Slab ready 0x%010llx...%010llx\n", Number{base}, Number{base + kSlabSize - 1});
  }
  return host;
}

std::vector<uint64_t> BusMaster::aliasesOf(uint64_t index) const {
  std::vector<uint64_t> others;
  for (const auto& [low, high, count] : aliases_) {
    if (index - low < count) others.push_back(index - low + high);
    if (index - high < count) others.push_back(index - high + low);
  }
  return others;
}

void BusMaster::loadExclusive(uint32_t master, std::span<const uint8_t> memory) {
  Reservation& reservation = reservations_[master];
  reservation.memory = memory;
  reservation.contents.assign(memory.begin(), memory.end());
}

bool BusMaster::storeExclusive(uint32_t master, std::span<uint8_t> memory, const uint8_t* data) {
  constexpr uintptr_t kGranule = 64;
  const auto reserved = reservations_.find(master);
  if (reserved == reservations_.end()) return false;
  const auto [loaded, contents] = reserved->second;
  reservations_.erase(reserved);
  const bool isSameGranule = reinterpret_cast<uintptr_t>(loaded.data()) / kGranule ==
                             reinterpret_cast<uintptr_t>(memory.data()) / kGranule;
  if (!isSameGranule || !std::ranges::equal(loaded, contents)) return false;
  std::memcpy(memory.data(), data, memory.size());
  return true;
}

// ---- The store of the process

namespace {

[[noreturn]] void exitWith(const char* format, const std::string& path) {
  std::fprintf(stderr, format, path.c_str());
  std::fflush(stdout);
  std::fflush(stderr);
  std::exit(1);
}

std::unique_ptr<BusMaster> createStore() {
  const FastRAMConfig& config = getConfig();
  if (!config.enabled) return nullptr;
  if (config.path.empty()) exitWith("FastRAM: ERROR - Configuration file name should not be empty.\n%s", "");
  std::istringstream file = kt::openText(config.path);
  if (!file) exitWith("FastRAM: ERROR - Could not open '%s'\n", config.path);
  auto store = std::make_unique<BusMaster>();
  if (!store->readConfiguration(file)) {
    exitWith("FastRAM: ERROR - exit because of configuration failure in '%s'\n", config.path);
  }
  return store;
}

}  // namespace

BusMaster* store() {
  static const std::unique_ptr<BusMaster> store = createStore();
  return store.get();
}

}  // namespace FastRAM
