#include "bus/interconnect/bridge_statistics.h"

#include <iostream>

namespace tq {

std::span<const BridgeStatistics::Row> BridgeStatistics::rows() {
  using S = BridgeStatistics;
  static constexpr Row rows[] = {
      {&S::cReadAccess, "cReadAccess", "Number of incoming (no Channel) Read transactions.",
       "number of incoming (no Channel) Read transactions: "},
      {&S::cWriteAccess, "cWriteAccess", "Number of incoming (no Channel) Write transactions.",
       "number of incoming (no Channel) Write transactions: "},
      {&S::cChannelRead, "cChannelRead", "Number of Channel Read transactions.",
       "number of Channel Read transactions: "},
      {&S::cChannelReadPrefetch, "cChannelReadPrefetch", "Number of Channel Read prefetch-only.",
       "number of Channel Read prefetch-only: "},
      {&S::cChannelReadBurst, "cChannelReadBurst", "Number of Read burst transactions.",
       "number of Read burst transactions: "},
      {&S::cCacheHitRead, "cCacheHitRead", "Number of Read DMI cache hits.",
       "number of Read DMI cache hits: "},
      {&S::cLastCacheRead, "cLastCacheRead", "Number of Read last DMI cache hits.",
       "number of Read last DMI cache hits: "},
      {&S::cExclRead, "cExclRead", "Number of incoming Exclusive Read calls.",
       "number of incoming Exclusive Read calls: "},
      {&S::cDeviceRead, "cDeviceRead", "Number of Read calls downstream.",
       "number of Read calls downstream: "},
      {&S::totDeviceTimeRead, "totDeviceTimeRead", "Total time serving Read transactions downstream (ticks).",
       "total time serving Read transactions downstream (ms): ", true},
      {&S::cChannelWrite, "cChannelWrite", "Number of Channel Write transactions.",
       "number of Channel Write transactions: "},
      {&S::cChannelWritePrefetch, "cChannelWritePrefetch", "Number of Channel Write prefetch-only.",
       "number of Channel Write prefetch-only: "},
      {&S::cChannelWriteBurst, "cChannelWriteBurst", "Number of Write burst transactions.",
       "number of Write burst transactions: "},
      {&S::cCacheHitWrite, "cCacheHitWrite", "Number of Write DMI cache hits.",
       "number of Write DMI cache hits: "},
      {&S::cLastCacheWrite, "cLastCacheWrite", "number of Write last DMI cache hits.",
       "number of Write last DMI cache hits: "},
      {&S::cExclWrite, "cExclWrite", "Number of incoming Exclusive Write calls.",
       "number of incoming Exclusive Write calls: "},
      {&S::cDeviceWrite, "cDeviceWrite", "Number of Write calls downstream.",
       "number of Write calls downstream: "},
      {&S::totDeviceTimeWrite, "totDeviceTimeWrite",
       "Total time serving Write transactions downstream (ticks).",
       "total time serving Write transactions downstream (ms): ", true},
      {&S::cRevokeFromDevice, "cRevokeFromDevice", "Number of revokes from downstream.",
       "number of revokes from downstream: "},
      {&S::totRevokeMonTime, "totRevokeMonTime",
       "Total time serving revokes from the exclusive monitor (ticks).",
       "total time serving revokes from the exclusive monitor: (ms): ", true},
      {&S::cRevokeReadOnWrite, "cRevokeReadOnWrite", "Number of revokes Read on Write.",
       "number of revokes Read on Write: "},
      {&S::cRevokeWriteOnRead, "cRevokeWriteOnRead", "Number of revokes Write on Read.",
       "number of revokes Write on Read: "},
      {&S::totRevokeRWTime, "totRevokeRWTime", "Total time serving Read/Write revokes (ticks).",
       "total time serving Read/Write revokes: (ms): ", true},
      {&S::maxReadChannelSize, "maxReadChannelSize", "Max number of Read Channels.",
       "max number of Read Channels: "},
      {&S::maxWriteChannelSize, "maxWriteChannelSize", "Max number of Write Channels.",
       "max number of Write Channels: "},
      {&S::maxRevokeRoWSize, "maxRevokeRoWSize", "Max size of Revoke Read on Write container.",
       "max size of Revoke Read on Write container: "},
      {&S::maxReadCacheSize, "maxReadCacheSize", "Max size of Read DMI cache container.",
       "max size of Read DMI cache container: "},
      {&S::maxWriteCacheSize, "maxWriteCacheSize", "Max size of Write DMI cache container.",
       "max size of Write DMI cache container: "}};
  return rows;
}

void BridgeStatistics::report(std::ostream& out, const std::string& name) const {
  out << "\nCounters from " << name << ": \n";
  for (const Row& row : rows()) {
    out << "\t" << row.label;
    if (row.isTime) {
      out << static_cast<double>(this->*row.value) * tickPeriodMs;
    } else {
      out << this->*row.value;
    }
    out << "\n";
  }
  constexpr int kSamples = 1000;
  uint64_t measured = 0;
  const uint64_t start = Stopwatch::now();
  for (int i = 0; i < kSamples; ++i) Stopwatch sample(&measured);
  const double cost = static_cast<double>(Stopwatch::now() - start) / kSamples * tickPeriodMs;
  const uint64_t calls = cDeviceWrite + cDeviceRead;
  out << "\n\tClock resolution (ns): 1\n"
      << "\tCost of measuring time per transaction (ns): " << cost * 1e6 << "\n"
      << "\tTotal cost of measuring time for " << calls + cRevokeReadOnWrite + cRevokeWriteOnRead
      << " transactions (ms): " << static_cast<double>(calls) * cost << "\n"
      << std::endl;
}

ReportTarget::ReportTarget(const std::string& name, const std::string& suffix) {
  if (name == "stdout") {
    out_ = &std::cout;
  } else if (name == "stderr") {
    out_ = &std::cerr;
  } else if (!name.empty() && name != "null") {
    file_.open(name + suffix);
    if (file_) out_ = &file_;
  }
}

}  // namespace tq
