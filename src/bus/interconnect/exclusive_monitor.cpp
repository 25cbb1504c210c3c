#include "bus/interconnect/exclusive_monitor.h"

#include <algorithm>
#include <bit>

#include "bus/far_atomic.h"
#include "components/checkpoint.h"
#include "components/view/kumo_base.h"

namespace tq {

namespace {

bool isFarAtomic(const TransactionAttributes& attributes) {
  return attributes.requestClass() == TransactionAttributes::kPayloadClass;
}
uint64_t bytesOf(int32_t widthCode) { return widthCode < 0 ? 0 : uint64_t{1} << widthCode; }

const std::vector<kt::KTEventFieldType::EnumEntry> kSecurity{{0, "Secure"}, {1, "NonSecure"}};

}  // namespace

struct TQBusExclusiveMonitor::Watch {
  template <class Access, Tx_Result (TQBusExclusiveMonitor::*act)(const Master&, DownstreamRequest<Access>&)>
  struct Observer final : Channel<Access>::Handler {
    explicit Observer(Watch& watch) : watch(watch) {}
    Tx_Result handle(DownstreamRequest<Access>& request) override {
      return (watch.monitor.*act)(watch.master, request);
    }
    Watch& watch;
  };

  Watch(TQBusExclusiveMonitor& monitor, const Master& master) : monitor(monitor), master(master) {}

  TQBusExclusiveMonitor& monitor;
  const Master master;
  Observer<AccessRead, &TQBusExclusiveMonitor::loadExclusive> loadExclusive{*this};
  Observer<AccessWrite, &TQBusExclusiveMonitor::storeExclusive> storeExclusive{*this};
  Observer<AccessWrite, &TQBusExclusiveMonitor::store> store{*this};
  Observer<AccessRead, &TQBusExclusiveMonitor::farAtomic> farAtomic{*this};
};

const kt::ComponentType& TQBusExclusiveMonitor::type() {
  using Monitor = TQBusExclusiveMonitor;
  static const kt::ComponentType type = describe(
      {.name = "TQBusExclusiveMonitor",
       .description = "Global exclusive monitor",
       .kind = "Bus",
       .version = "unreleased",
       .isReported = true,
       .firstParameterId = 0,
       .parameters =
           {{"enable_component", &Monitor::enabled_, true, "Enable component"},
            {"number_of_monitors", &Monitor::numberOfMonitors_, 8, {1, 1'000'000}, "Number of monitors"},
            {"log2_granule_size", &Monitor::log2GranuleSize_, 0, {0, 11}, "log2 of address granule size"},
            {"match_access_width", &Monitor::matchAccessWidth_, false,
             "Fail STREX if not the same access width as LDREX"},
            {"monitor_non_excl_stores", &Monitor::monitorNonExclusiveStores_, false,
             "Monitor non-exclusive stores from the same master"},
            {"exclusive_monitor_clear_on_atomic_from_same_master", &Monitor::clearOnAtomicFromSameMaster_,
             true, "Monitor atomics from the same master"},
            {"match_secure_state", &Monitor::matchSecureState_, true,
             "Treat the secure state like an address bit"},
            {"shareability_domain",
             &Monitor::shareabilityDomain_,
             3,
             {0, 3},
             "Maximum shareability domain of interest, transactions outside of the domain will pass through un-monitored (0-non-shared, 1-inner, 2-outer, 3-system)"},
            {"apply_access_width_criteria_to_non_excl_stores", &Monitor::matchWidthOfNonExclusiveStores_,
             true, "Apply the given exclusive store width matching criteria to non-exclusive stores"},
            {"clear_on_strex_address_mismatch", &Monitor::clearOnAddressMismatch_, true,
             "Whether monitor is cleared when strex fails due to address mismatch"},
            {"monitor_access_level",
             &Monitor::monitorAccessLevel_,
             0,
             {0, 2},
             "0: Monitor all accesses, 1: Monitor all accesses except WriteBack, 2: Only monitor accesses with memory type NonCacheable or Device"}},
       .ports = {{"excl_cleared", &Monitor::excl_cleared_}},
       .make = kt::make<Monitor>});
  return type;
}

TQBusExclusiveMonitor::TQBusExclusiveMonitor(const kt::Creation& creation)
    : Gate(creation),
      monitorTrace_("GLOBAL_MONITOR", "Global monitor activity",
                    {{"MASTER_ID", "Indicates the master associated with this monitor"},
                     {"STATE", "State of the monitor (Open/Exclusive)", {{0, "Open"}, {1, "Exclusive"}}},
                     {"PADDR", "Physical address of the region monitored"},
                     {"NS", "Secure state of the region monitored", kSecurity},
                     {"SIZE", "Size of the region monitored"},
                     {"WIDTH", "Width in bytes of the access which created the exclusive region"},
                     {"TRIGGER",
                      "Reason the monitor changed state",
                      {{0, "ExclusiveStoreSuccess"},
                       {1, "ExclusiveStoreFail"},
                       {2, "ExclusiveStoreSuccessOther"},
                       {3, "StoreSame"},
                       {4, "StoreOther"},
                       {5, "Reset"},
                       {6, "Evicted"},
                       {7, "FarAtomic"},
                       {9, "ExclusiveLoad"}}}}),
      transactionTrace_("MONITOR_TRANSACTION", "Transactions observed by the monitor",
                        {{"TYPE", "Type of transaction", {{0, "LDREX"}, {1, "STREX"}, {2, "STORE"}}},
                         {"MASTER_ID", "Identifies the master of this transaction"},
                         {"NS", "Secure state of the transaction", kSecurity},
                         {"PADDR", "Physical address of the transaction"},
                         {"WIDTH", "Width in bytes of the access"},
                         {"DATA", "The data transfered by the transaction"},
                         {"RESPONSE",
                          "The transaction result",
                          {{0, "OK"}, {1, "EXOKAY"}, {2, "SLVERR"}, {3, "DECERR"}}}}) {
  trace.registerEventSource(monitorTrace_);
  trace.registerEventSource(transactionTrace_);
}

TQBusExclusiveMonitor::~TQBusExclusiveMonitor() = default;

void TQBusExclusiveMonitor::onBuilt() {
  monitors_.resize(numberOfMonitors_);
  keepInCheckpoints([this](auto& state, auto&) { serialize(state); });
  debugView().declareLater([this] { showMonitors(); });
}

void TQBusExclusiveMonitor::showMonitors() {
  for (uint32_t i = 0; i < monitors_.size(); ++i) {
    const Monitor& monitor = monitors_[i];
    const std::string group = "GLOBAL_MONITOR_" + std::to_string(i);
    auto add = [&](uint32_t index, const char* name, const char* description, uint32_t bits, auto get) {
      debugView().AddRegister({.name = name,
                               .description = description,
                               .id = 5 * i + index,
                               .bits = bits,
                               .groups = group,
                               .attribute = eslapi::KUMO_REG_READ_ONLY},
                              get);
    };
    auto addField = [&](uint32_t index, const char* name, const char* description,
                        std::vector<const char*> values) {
      debugView().AddRegister({.name = name,
                               .description = description,
                               .bits = 1,
                               .fieldOf = 5 * i + index,
                               .display = eslapi::KUMO_REGTYPE_SYMBOL,
                               .attribute = eslapi::KUMO_REG_READ_ONLY,
                               .symbols = std::move(values)});
    };
    add(0, "GLOBAL_MONITOR_MASTER_ID", "Global monitor master id", 64,
        [&monitor] { return uint64_t{monitor.owner.id}; });
    add(1, "GLOBAL_MONITOR_STATE", "Global monitor state", 1,
        [&monitor] { return uint8_t{monitor.isExclusive}; });
    addField(1, "STATE", "Global monitor state", {"Open", "Exclusive"});
    add(2, "GLOBAL_MONITOR_ADDRESS", "Global monitor address", 64, [&monitor] { return monitor.address; });
    add(3, "GLOBAL_MONITOR_SECURE_STATE", "Global monitor Secure state", 1,
        [&monitor] { return uint8_t{monitor.owner.nonSecure}; });
    addField(3, "NS", "Global monitor secure state", {"Secure", "Non Secure"});
    add(4, "GLOBAL_MONITOR_EXTENT", "Global monitor extent in bytes", 11,
        [this] { return uint16_t(1u << log2GranuleSize_); });
  }
}

void TQBusExclusiveMonitor::serialize(cp::SerializationInterface& state) {
  state.object("impl", [&] {
    state.field("next_evict_id", nextEvicted_);
    nextEvicted_ %= monitors_.size();
    const size_t stored = state.array("monitors", monitors_.size(), [&](size_t i) {
      if (i >= monitors_.size()) return;
      Monitor monitor = monitors_[i];
      bool isOpen = !monitor.isExclusive;
      int32_t width = monitor.widthCode < 0 ? 0 : 1 << monitor.widthCode;
      state.field("is_open", isOpen);
      state.field("master_id", monitor.owner.id);
      state.field("non_secure", monitor.owner.nonSecure);
      state.field("address", monitor.address);
      state.field("access_width", width);
      if (state.isSaving() || isOpen) return;
      const bool isWidth = width > 0 && width <= 16 && std::has_single_bit(static_cast<uint32_t>(width));
      monitor.widthCode = isWidth ? std::countr_zero(static_cast<uint32_t>(width)) : -1;
      monitor.isExclusive = true;
      monitors_[i] = monitor;
      inUse_ = std::max<uint32_t>(inUse_, i + 1);
      takeBackDirectStores(monitor.owner, monitor.address);
    });
    if (stored == monitors_.size()) return;
    printMessage(
        kt::MessageLevel::Warning,
        "Monitor configured for %zu monitors, but %zu found in checkpoint. Restoring first %zu monitors.",
        monitors_.size(), stored, std::min(stored, monitors_.size()));
  });
}

void TQBusExclusiveMonitor::onReset(int) {
  for (Monitor& monitor : monitors_) {
    if (monitor.isExclusive) clear(monitor, Trigger::Reset);
  }
}

bool TQBusExclusiveMonitor::isOfInterest(const TransactionAttributes& attributes) const {
  constexpr uint32_t kAllocate = 0xC, kBufferable = 0x1;
  auto isWriteBack = [](uint32_t memory) { return (memory & kAllocate) && (memory & kBufferable); };
  const uint32_t inner = attributes.attributes & 0xF, outer = attributes.attributes >> 4 & 0xF;
  if (monitorAccessLevel_ == 1 && (isWriteBack(inner) || isWriteBack(outer))) return false;
  if (monitorAccessLevel_ == 2 && ((inner | outer) & kAllocate)) return false;
  if (attributes.isDebug() && !isFarAtomic(attributes)) return false;
  return attributes.shareability() <= shareabilityDomain_;
}

uint32_t TQBusExclusiveMonitor::remap(RemapRequest& request) {
  TransactionAttributes& attributes = request.attributes;
  const bool isAtomic = isFarAtomic(attributes), isExclusive = attributes.isExclusive();
  if (!enabled_ || !isOfInterest(attributes)) return kPass;
  if (request.isRead && !isExclusive && !isAtomic) return kPass;

  const Master master{attributes.masterId, attributes.isNonSecure(),
                      attributes.has(TransactionAttributes::kSecurityHigh)};
  auto& watch = watches_[master];
  if (!watch) watch = std::make_unique<Watch>(*this, master);
  if (isAtomic) {
    request.readObserver = &watch->farAtomic;
  } else if (isExclusive) {
    request.readObserver = &watch->loadExclusive;
    request.writeObserver = &watch->storeExclusive;
  } else {
    request.writeObserver = &watch->store;
  }
  attributes.set(TransactionAttributes::kExclusive, false);  // behind the monitor, it is an ordinary access
  return kPass;
}

Tx_Result TQBusExclusiveMonitor::loadExclusive(const Master& master, DownstreamRequest<AccessRead>& request) {
  if (request.record->beats == 0) return Tx_Result::WONT_PREFETCH;
  Monitor& monitor = chooseMonitor(master);
  monitor = {true, master, granule(request.address), request.record->widthCode};
  inUse_ = std::max<uint32_t>(inUse_, &monitor - monitors_.data() + 1);
  traceMonitor(monitor, Trigger::ExclusiveLoad);
  takeBackDirectStores(master, request.address);

  request.record->refuseDirectAccess();
  const Tx_Result result = request.forward();
  traceTransaction(TransactionType::LDREX, master, request, result);
  return result;
}

Tx_Result TQBusExclusiveMonitor::storeExclusive(const Master& master,
                                                DownstreamRequest<AccessWrite>& request) {
  bool succeeds = false;
  for (Monitor& monitor : inUse()) {
    if (!monitor.isExclusive || monitor.owner.id != master.id) continue;
    if (concerns(request, master, monitor, matchAccessWidth_)) {
      succeeds = true;
      clear(monitor, Trigger::ExclusiveStoreSuccess);
    } else if (clearOnAddressMismatch_) {
      clear(monitor, Trigger::ExclusiveStoreFail);
    }
  }

  Tx_Result result = Tx_Result::EXABORT;
  request.record->refuseDirectAccess();
  if (succeeds) {
    for (Monitor& monitor : inUse()) {
      if (concerns(request, master, monitor, matchAccessWidth_)) {
        clear(monitor, Trigger::ExclusiveStoreSuccessOther);
      }
    }
    result = request.forward();
  } else {
    request.record->finish(result);
  }
  traceTransaction(TransactionType::STREX, master, request, result);
  return result;
}

Tx_Result TQBusExclusiveMonitor::store(const Master& master, DownstreamRequest<AccessWrite>& request) {
  const uint64_t page = Range::page(request.address).first;
  bool isPageWatched = false;
  for (Monitor& monitor : inUse()) {
    if (!monitor.isExclusive || Range::page(monitor.address).first != page ||
        !securityMatches(monitor, master)) {
      continue;
    }
    isPageWatched = true;
    const bool isOwn = monitor.owner.id == master.id;
    if (isOwn && !monitorNonExclusiveStores_) continue;
    if (concerns(request, master, monitor, matchAccessWidth_ && matchWidthOfNonExclusiveStores_)) {
      clear(monitor, isOwn ? Trigger::StoreSame : Trigger::StoreOther);
    }
  }
  // The next stores to the page must be seen here, too.
  if (isPageWatched) request.record->refuseDirectAccess();
  const Tx_Result result = request.forward();
  if (request.record->directWritePtr) directStores_[page].insert(master);
  if (isPageWatched) traceTransaction(TransactionType::STORE, master, request, result);
  return result;
}

Tx_Result TQBusExclusiveMonitor::farAtomic(const Master& master, DownstreamRequest<AccessRead>& request) {
  for (Monitor& monitor : inUse()) {
    const bool isOwn = monitor.owner.id == master.id;
    if ((!isOwn || clearOnAtomicFromSameMaster_) && concerns(request, master, monitor, matchAccessWidth_)) {
      clear(monitor, Trigger::FarAtomic);
    }
  }
  request.record->refuseDirectAccess();
  const Tx_Result result = request.forward();
  traceTransaction(TransactionType::LDREX, master, request, result);
  return result;
}

/// Whether an access touches what the monitor watches.
template <class Access>
bool TQBusExclusiveMonitor::concerns(const DownstreamRequest<Access>& request, const Master& master,
                                     const Monitor& monitor, bool mustMatchWidth) const {
  return monitor.isExclusive && monitor.address == granule(request.address) &&
         securityMatches(monitor, master) &&
         (!mustMatchWidth || monitor.widthCode == request.record->widthCode);
}

/// A master has one monitor at a time. If all are in use, they are evicted in turn.
TQBusExclusiveMonitor::Monitor& TQBusExclusiveMonitor::chooseMonitor(const Master& master) {
  for (Monitor& monitor : inUse()) {
    if (monitor.isExclusive && monitor.owner.id == master.id) return monitor;
  }
  for (Monitor& monitor : inUse()) {
    if (!monitor.isExclusive) return monitor;
  }
  if (inUse_ < monitors_.size()) return monitors_[inUse_];
  Monitor& evicted = monitors_[nextEvicted_];
  nextEvicted_ = (nextEvicted_ + 1) % monitors_.size();
  clear(evicted, Trigger::Evicted);
  return evicted;
}

void TQBusExclusiveMonitor::clear(Monitor& monitor, Trigger trigger) {
  monitor.isExclusive = false;
  while (inUse_ > 0 && !monitors_[inUse_ - 1].isExclusive) --inUse_;
  traceMonitor(monitor, trigger);
  excl_cleared_.drive(true);
  excl_cleared_.drive(false);
}

/// Other masters may have a host pointer to the page. From now on, their writes must be seen here.
void TQBusExclusiveMonitor::takeBackDirectStores(const Master& master, uint64_t address) {
  const Range page = Range::page(address);
  auto writers = directStores_.find(page.first);
  if (writers == directStores_.end()) return;
  const bool canClearMonitor = std::ranges::any_of(writers->second, [&](const Master& writer) {
    return (writer.id != master.id || monitorNonExclusiveStores_) &&
           (writer.hasStateOf(master) || !matchSecureState_);
  });
  if (!canClearMonitor) return;
  directStores_.erase(writers);
  forgetRoutes(page);
}

void TQBusExclusiveMonitor::traceMonitor(const Monitor& monitor, Trigger trigger) {
  monitorTrace_.fire(monitor.owner.id, monitor.isExclusive, monitor.address, monitor.owner.nonSecure,
                     1u << log2GranuleSize_, bytesOf(monitor.widthCode), static_cast<uint8_t>(trigger));
}

template <class Access>
void TQBusExclusiveMonitor::traceTransaction(TransactionType type, const Master& master,
                                             const DownstreamRequest<Access>& request, Tx_Result result) {
  if (!transactionTrace_.isActive()) return;
  const DataTransferRecord& record = *request.record;
  result = far_atomic::resultOf(record, result);
  uint64_t data = 0;
  if (record.beatSize() <= sizeof data && record.beats > 0)
    std::memcpy(&data, record.data, record.beatSize());
  enum Response : uint8_t { OK, EXOKAY, SLVERR, DECERR } response = DECERR;
  if (result == Tx_Result::OK) response = type == TransactionType::STORE ? OK : EXOKAY;
  if (result == Tx_Result::EXABORT) response = OK;
  if (result == Tx_Result::SLVERR) response = SLVERR;
  transactionTrace_.fire(static_cast<uint8_t>(type), master.id, master.nonSecure, request.address,
                         record.beatSize(), data, response);
}

}  // namespace tq
