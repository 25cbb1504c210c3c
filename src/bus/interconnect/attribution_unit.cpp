#include "bus/interconnect/attribution_unit.h"

#include <algorithm>

#include "bus/interconnect/bus_bridge.h"

namespace tq {

const kt::ComponentType& IDAU::type() {
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "IDAU",
        .description = "IDAU Component",
        .kind = "Bus",
        .firstParameterId = 0,
        .parameters =
            {{"NUM_IDAU_REGION", &IDAU::NUM_IDAU_REGION, 0, {0, kRegions}, "Number of IDAU regions"}},
        .ports = {kt::ownPort<Bus>("tqbus_s"), {"invalidate_region", &IDAU::invalidate_region}},
        .children = {{"bus_bridge",
                      TQBusBridge::type(),
                      {{"min-range-to-cache", kPageSize},
                       {"dmi-cache-name", ""},
                       {"dmi-container-type", ""},
                       {"counters-file-name", ""},
                       {"dump-dmi-file-name", ""}}}},
        .wires = {{"tqbus_s", "bus_bridge.tqbus_s"}, {"bus_bridge.device", &IDAU::device_}},
        .make = kt::make<IDAU>};
    type.parameters.reserve(1 + 5 * kRegions);
    for (uint32_t i = 0; i < kRegions; ++i) {
      const std::string number = std::to_string(i), name = "IDAU_REGION" + number + ".";
      const kt::Limits word{0, kLastAddress};
      auto add = [&](const char* field, auto Parameters::*member, auto... details) {
        type.parameters.emplace_back(
            name + field, [=](IDAU & unit) -> auto& { return unit.parameters_[i].*member; },
            std::move(details)...);
      };
      add("ENABLE", &Parameters::ENABLE, false,
          "0 => IDAU region" + number + " is S (absent if LADDR=0), 1 => NS or NSC or exempt.");
      add("NSC", &Parameters::NSC, false, "Set NSC for IDAU region" + number);
      add("EXEMPT", &Parameters::EXEMPT, false, "Mark IDAU region" + number + " as exempt");
      add("BADDR", &Parameters::BADDR, 0, word, "Base address of IDAU region" + number);
      add("LADDR", &Parameters::LADDR, 0, word, "Limit address of IDAU region" + number);
    }
    return type;
  }();
  return type;
}

void IDAU::onBuilt() {
  for (uint32_t i = 0; i < NUM_IDAU_REGION; ++i) {
    const Parameters& region = parameters_[i];
    regions_.push_back({region.BADDR & ~31u, region.LADDR | 31u,
                        i | (region.LADDR ? AttributedRegion::kValid : 0) |
                            (region.ENABLE && !region.NSC ? AttributedRegion::kNonSecure : 0) |
                            (region.NSC ? AttributedRegion::kNonSecureCallable : 0) |
                            (region.EXEMPT ? AttributedRegion::kExempt : 0)});
  }
  for (auto* access : {&device_.read, &device_.debugRead}) {
    access->addBinding([this](ReadTransaction transaction) { return read(transaction); });
  }
  for (auto* access : {&device_.write, &device_.debugWrite}) {
    access->addBinding([this](WriteTransaction transaction) { return write(transaction); });
  }
}

AttributedRegion IDAU::lookUp(uint64_t address) const {
  AttributedRegion gap{.first = 0, .last = kLastAddress};
  for (const AttributedRegion& region : regions_) {
    if (region.contains(address)) return region;
    if (region.last < address) gap.first = std::max(gap.first, region.last + 1);
    if (region.first > address) gap.last = std::min(gap.last, region.first - 1);
  }
  return gap;
}

/// Serves all beats at once. Every 32 bytes describe the region of their own address.
Tx_Result IDAU::read(const ReadTransaction& transaction) {
  DataTransferRecord& record = *transaction.record;
  for (uint64_t done = 0; done < record.bytes();) {
    const uint64_t address = transaction.address + done, offset = address % sizeof(AttributedRegion);
    const AttributedRegion region = lookUp(address - offset);
    const uint64_t length = std::min(sizeof region - offset, record.bytes() - done);
    std::memcpy(record.data + done, reinterpret_cast<const uint8_t*>(&region) + offset, length);
    done += length;
  }
  return record.finish(Tx_Result::OK);
}

Tx_Result IDAU::write(const WriteTransaction& transaction) {
  DataTransferRecord& record = *transaction.record;
  if (record.beatsDone != 0 || record.bytes() != sizeof(AttributedRegion)) {
    return record.finish(Tx_Result::SLVERR);
  }
  AttributedRegion region;
  std::memcpy(&region, record.data, sizeof region);
  region.first &= ~uint64_t{31};
  region.last |= 31;
  if (region.first > region.last || region.last > kLastAddress) return record.finish(Tx_Result::SLVERR);
  define(region);
  invalidate_region.setValue(region.first << 32 | region.last);
  return record.finish(Tx_Result::OK);
}

void IDAU::define(AttributedRegion region) {
  // Cut the new region out of the older ones, which may split them in two.
  std::vector<AttributedRegion> rest;
  for (const AttributedRegion& old : regions_) {
    if (old.last < region.first || old.first > region.last) {
      rest.push_back(old);
      continue;
    }
    if (old.first < region.first) rest.push_back({old.first, region.first - 1, old.attributes});
    if (old.last > region.last) rest.push_back({region.last + 1, old.last, old.attributes});
  }
  rest.push_back(region);
  regions_ = std::move(rest);
}

}  // namespace tq
