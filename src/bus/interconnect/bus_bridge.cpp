#include "bus/interconnect/bus_bridge.h"

#include <cstdlib>
#include <ctime>
#include <iostream>

#include "bus/access_kind.h"
#include "bus/device_call.h"
#include "bus/serve_bus.h"
#include "components/view/kumo_base.h"

namespace tq {

namespace {

using S = BridgeStatistics;

/// The counters for writes, and those for reads.
constexpr struct {
  uint64_t S::*access, S::*channel, S::*prefetch, S::*burst, S::*hit, S::*lastHit, S::*exclusive, S::*device,
      S::*deviceTime, S::*channels, S::*cacheSize;
} kCounters[2] = {{&S::cWriteAccess, &S::cChannelWrite, &S::cChannelWritePrefetch, &S::cChannelWriteBurst,
                   &S::cCacheHitWrite, &S::cLastCacheWrite, &S::cExclWrite, &S::cDeviceWrite,
                   &S::totDeviceTimeWrite, &S::maxWriteChannelSize, &S::maxWriteCacheSize},
                  {&S::cReadAccess, &S::cChannelRead, &S::cChannelReadPrefetch, &S::cChannelReadBurst,
                   &S::cCacheHitRead, &S::cLastCacheRead, &S::cExclRead, &S::cDeviceRead,
                   &S::totDeviceTimeRead, &S::maxReadChannelSize, &S::maxReadCacheSize}};

void raise(uint64_t& maximum, uint64_t value) { maximum = std::max(maximum, value); }

uint64_t addressOf(const uint8_t* host) { return reinterpret_cast<uintptr_t>(host); }

}  // namespace

const kt::ComponentType& TQBusBridge::type() {
  using T = TQBusBridge;
  static const kt::ComponentType type{
      .name = "TQBusBridge",
      .description = "Bridge incoming transactions to a TQDevice port.",
      .kind = "Bus",
      .version = "1.0",
      .firstParameterId = 0,
      .parameters =
          {{"min-range-to-cache", &T::minRangeToCache_, kPageSize,
            "Smallest range of host memory that the bridge remembers, in bytes; at least 4096"},
           {"dmi-cache-name", &T::dmiCacheName_, "", "Deprecated and ignored"},
           {"dmi-container-type", &T::dmiContainerType_, "",
            "FullAttr: accesses share host memory only if all their attributes are equal"},
           {"counters-file-name", &T::countersFileName_, "",
            "Where the report of the counters goes: stdout, stderr, or the beginning of a file's name"},
           {"dump-dmi-file-name", &T::dumpFileName_, "",
            "Where dumps of the remembered ranges go: stdout, stderr, or the beginning of a file's name"}},
      .ports = {{"tqbus_s", &T::tqbus_s_},
                {"device", &T::device_},
                {"control", &T::control_},
                {"reset", &T::reset_},
                {"dump_dmi", &T::dump_dmi_}},
      .make = kt::make<T>};
  return type;
}

TQBusBridge::TQBusBridge(const kt::Creation& creation)
    : WroughtComponent(creation), BusNode(Kind::Bridge, *this) {
  config_.deviceAtomicsAllowed = true;
  trace.registerEventSource(trace_);
  serveBus(tqbus_s_, *this);
  device_.revokePrefetch.addBinding(this, &TQBusBridge::revoke);
  control_.revokePrefetch.addBinding([this](uint64_t base, uint64_t end) { revoke({base, end}); });
  control_.configure.addBinding([this](slave_config_t* config) { config_ = *config; });
  reset_.setValue.addBinding([this](kt::Signal::State state) {
    if (state != kt::Signal::State::Set) return;
    ++resets_;
    changes_.report(Range::all());
  });
  dump_dmi_.setValue.addBinding([this](kt::Signal::State state) {
    if (state == kt::Signal::State::Set) dumpCache();
  });
}

TQBusBridge::~TQBusBridge() {
  if (report_ && *report_) statistics_.report(**report_, "TQBusBridge-" + getName());
}

void TQBusBridge::onBuilt() {
  static uint32_t bridges = 0;
  minRangeToCache_ = std::max(minRangeToCache_, kPageSize);
  cache_ = std::make_unique<DirectAccessCache>(dmiContainerType_ == "FullAttr");
  report_ = std::make_unique<ReportTarget>(
      countersFileName_, "-TQBusBridge-" + getName() + "." + std::to_string(++bridges) + ".log");
  if (!dmiCacheName_.empty() && !std::getenv("QUARNEL_DISABLE_IGNORED_SHARED_DMI_CACHE_MESSAGE")) {
    std::cerr
        << "Ignoring the DEPRECATED dmi-cache-name parameter (disable this message by setting the QUARNEL_DISABLE_IGNORED_SHARED_DMI_CACHE_MESSAGE environment variable)"
        << std::endl;
  }
  debugView().declareLater([this] { showStatistics(); });
}

void TQBusBridge::discoverOutputs() {
  discoverDownstream(!device_.debugRead.isUnbound(), false, [this](DataTransferRecord& probe) {
    device_.debugRead({0, &probe});
  });
}

void TQBusBridge::showStatistics() {
  constexpr const char* kGroup = "Statistics";
  uint32_t id = 0;
  for (const S::Row& row : S::rows()) {
    debugView().AddRegister({.name = row.name,
                             .description = row.description,
                             .id = id++,
                             .bits = 64,
                             .groups = kGroup,
                             .display = eslapi::KUMO_REGTYPE_UINT,
                             .attribute = eslapi::KUMO_REG_READ_ONLY},
                            [this, value = row.value] { return statistics_.*value; });
  }
  debugView().AddRegister({.name = "tick_period_ms",
                           .description = "Clock tick period in ms.",
                           .id = id,
                           .bits = 64,
                           .groups = kGroup,
                           .display = eslapi::KUMO_REGTYPE_FLOAT,
                           .attribute = eslapi::KUMO_REG_READ_ONLY},
                          [] { return S::tickPeriodMs; });
  debugView().describeGroup(kGroup, "Statistics of traffic passing through TQBusBridge.");
}

template <class Access>
Tx_Result TQBusBridge::access(DownstreamRequest<Access>& request) {
  const auto& counters = kCounters[Access::isRead];
  ++(statistics_.*counters.access);
  if (request.channel->reusable) ++channels_[Access::isRead];
  if (*report_) raise(statistics_.*counters.channels, channels_[Access::isRead]);
  const Range page = Range::page(request.address);
  request.translate(page, page.first);
  if constexpr (Access::isRead) {
    return request.arrive(reader_);
  } else {
    return request.arrive(writer_);
  }
}

template <class Access>
Tx_Result TQBusBridge::EndPoint<Access>::handle(DownstreamRequest<Access>& request) {
  request.record->attributes = &request.attributes();
  const Tx_Result result = bridge.serve<Access>(request.address, *request.record);
  bridge.watchWrites<Access>(request.address, *request.record);
  return result;
}

template <class Access>
Tx_Result TQBusBridge::serve(uint64_t address, DataTransferRecord& record) {
  const auto& counters = kCounters[Access::isRead];
  ++(statistics_.*counters.channel);
  const Operation operation = record.extras ? record.extras->operation : Operation::Default;
  if (!(config_.kindMask >> accessKind(operation, *record.attributes) & 1))
    return record.finish(Tx_Result::OK);
  if (record.beats == 0) ++(statistics_.*counters.prefetch);
  if (record.beats > 1) ++(statistics_.*counters.burst);
  if (record.attributes->isExclusive()) {
    ++(statistics_.*counters.exclusive);
  } else if (!isForTheDevice(operation) && !record.atomic() && serveFromCache<Access>(address, record)) {
    return record.finish(Tx_Result::OK);
  }
  const uint32_t resets = resets_;
  const Tx_Result result = callDevice<Access>(address, record);
  return resets == resets_ ? result : Tx_Result::RESET_OCCURRED;
}

template <class Access>
bool TQBusBridge::serveFromCache(uint64_t address, DataTransferRecord& record) {
  const auto& counters = kCounters[Access::isRead];
  const uint64_t bytes = record.bytes();
  auto& ranges = cache_->containerFor(*record.attributes).of<Access>();
  bool wasLast;
  const auto* entry = ranges.find({address, address + std::max<uint64_t>(bytes, 1) - 1}, wasLast);
  if (!entry) return false;
  ++(statistics_.*counters.hit);
  if (wasLast) ++(statistics_.*counters.lastHit);

  uint8_t* const host = entry->host + (address - entry->range.first);
  if (bytes > 0)
    Access::isRead ? std::memcpy(record.data, host, bytes) : std::memcpy(host, record.data, bytes);
  if (record.extras) record.extras->latency += bytes * entry->latency;
  if (record.directRequested && entry->latency == 0) {
    record.directWindow = entry->range;
    (Access::isRead ? const_cast<uint8_t*&>(record.directReadPtr) : record.directWritePtr) = entry->host;
  }
  return true;
}

template <class Access>
Tx_Result TQBusBridge::callDevice(uint64_t address, DataTransferRecord& record) {
  const auto& counters = kCounters[Access::isRead];
  constexpr char kLetters[2][2] = {{'w', 'W'}, {'r', 'R'}};
  trace_.fire('D', kLetters[Access::isRead][record.bytes() > 0], address, 0, 0, 0);
  ++(statistics_.*counters.device);
  Tx_Result result;
  {
    const Stopwatch stopwatch(timed(statistics_.*counters.deviceTime));
    result = callForEachBeat<Access>(device_, address, record);
  }
  if (result != Tx_Result::OK || record.directWindow.size() < minRangeToCache_) return result;
  using Other = std::conditional_t<Access::isRead, AccessWrite, AccessRead>;
  if (remember<Access>(address, record)) remember<Other>(address, record);
  return result;
}

template <class Access>
bool TQBusBridge::remember(uint64_t address, const DataTransferRecord& record) {
  const uint8_t* const host = Access::isRead ? record.directReadPtr : record.directWritePtr;
  if (!host) return false;
  const Range range = record.directWindow;
  trace_.fire('N', Access::isRead ? 'R' : 'W', address, range.first, range.last, addressOf(host));
  cache_->containerFor(*record.attributes)
      .template of<Access>()
      .add({range, const_cast<uint8_t*>(host), record.extras ? record.extras->directLatency : 0});
  raise(statistics_.*kCounters[Access::isRead].cacheSize, cache_->size<Access>());
  return true;
}

void TQBusBridge::revoke(Range range) {
  trace_.fire('I', 'I', 0, range.first, range.last, 0);
  ++statistics_.cRevokeFromDevice;
  cache_->erase(range);
  takeBack(range);
}

template <class Access>
void TQBusBridge::watchWrites(uint64_t address, const DataTransferRecord& record) {
  const Range page = Range::page(address);
  const bool isWrite = !Access::isRead || record.atomic();
  const bool isForReadingAlone = !isWrite && record.extras && record.extras->readOnlyDirect;
  if (isWrite && (record.bytes() > 0 || record.directWritePtr)) {
    if (!watched_.erase(page.first)) return;
    ++statistics_.cRevokeReadOnWrite;
  } else if (isForReadingAlone && record.directReadPtr) {
    if (!watched_.insert(page.first).second) return;
    ++statistics_.cRevokeWriteOnRead;
    raise(statistics_.maxRevokeRoWSize, watched_.size());
  } else {
    return;
  }
  takeBack(page);
}

void TQBusBridge::takeBack(Range range) {
  const Stopwatch stopwatch(timed(statistics_.totRevokeRWTime));
  changes_.report(range);
}

void TQBusBridge::dumpCache() {
  char time[32];
  const std::time_t now = std::time(nullptr);
  std::strftime(time, sizeof time, "%y-%m-%d-%H-%M-%S", std::localtime(&now));
  ReportTarget target(dumpFileName_, "-TQBusBridge-" + getName() + "." + time + ".log");
  if (target) cache_->dump(*target);
}

}  // namespace tq
