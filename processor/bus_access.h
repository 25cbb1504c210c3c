// The core's access to the buses: it chooses the bus master by the address, and asks the attribution unit
// whether an access is secure.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "bus/interconnect/attributed_region.h"
#include "bus/masters/bus_master.h"
#include "core.h"

namespace pexim {

class BusAccess {
 public:
  BusAccess() { forgetPagesWithoutAtomics(); }

  /// The board's expansion peripherals, at their non-secure and secure addresses, have a bus of their own.
  static bool isExpansion(uint32_t address) {
    const uint32_t offset = address & ~0x10000000u;
    return offset >= 0x40100000 && offset <= 0x47ffffff;
  }

  /// `attribution` leads to the attribution unit. If nothing is connected there, all accesses are secure.
  void connect(tq::BusMaster& main, tq::BusMaster& expansion, tq::Bus& attribution, uint32_t masterId);

  Outcome transfer(Access& access);
  Outcome performAtomic(Access& access, Operation operation);

  /// Accesses by a debugger. They bypass the bus's protection and never wait. Both return the number of bytes
  /// transferred.
  size_t debugRead(uint32_t address, std::span<uint8_t> data, uint32_t unit);
  size_t debugWrite(uint32_t address, std::span<const uint8_t> data, uint32_t unit);

  /// Call this when the bus map has changed.
  void forgetPagesWithoutAtomics() { pagesWithoutAtomics_.fill(kNoPage); }
  void forgetAttribution(uint32_t first, uint32_t last) {
    regions_.forget({first, last});
    recent_.fill({});
  }

 private:
  tq::RouteTables& routesOf(const Access& access, bool debug = false) {
    const uint32_t key = (access.address & ~0xfffu) | access.privileged |
                         (access.kind == Access::Kind::Fetch) << 1 | access.exclusive << 2 | debug << 3;
    const Recent& recent = recentFor(access.address);
    return recent.key == key ? *recent.routes : findRoutes(access, debug, key);
  }
  tq::RouteTables& findRoutes(const Access& access, bool debug, uint32_t key);
  void findSharedPage(Access& fetch);
  bool hasChanged(const tq::RouteTables& routes, uint32_t address) const;
  bool askAttribution(uint64_t address, AttributedRegion& region);
  template <class Byte, class Transfer>
  size_t inUnits(uint32_t address, std::span<Byte> data, uint32_t unit, Transfer transfer);

  static constexpr uint32_t kNoPage = ~0u;

  std::array<tq::BusMaster*, 2> masters_{};
  tq::Bus* attribution_ = nullptr;
  uint32_t masterId_ = 0;
  uint32_t loaded_ = 0;  // by the last exclusive load
  KnownRegions regions_{
      [this](uint64_t address, AttributedRegion& region) { return askAttribution(address, region); }};
  std::array<uint32_t, 16> pagesWithoutAtomics_;  // where the core performs atomic instructions itself
  struct Recent {
    uint32_t key = ~0u;  // the page and the kind of access
    tq::RouteTables* routes = nullptr;
  };
  Recent& recentFor(uint32_t address) { return recent_[address / tq::kPageSize % recent_.size()]; }

  std::array<Recent, 16> recent_;
  std::array<tq::RouteTables*, 64> routes_{};  // the index has a bit for each property of an access
};

}  // namespace pexim
