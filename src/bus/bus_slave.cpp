#include "bus/bus_slave.h"

#include "bus/far_atomic.h"
#include "bus/fastmem/fast_ram_config.h"
#include "bus/serve_bus.h"
#include "bus/storage_alignment.h"
#include "foundations/text.h"
#include "time/scheduler_access.h"

namespace tq {

namespace {

constexpr uint64_t kTop = ~uint64_t{0};

/// Limits are exclusive, but all ones means the end of the address space.
Range upTo(uint64_t base, uint64_t limit) {
  return limit == kTop ? Range{base, kTop} : Range::ofSize(base, limit - std::min(base, limit));
}

}  // namespace

const kt::ComponentType& BusSlave::type() {
  static const kt::ComponentType type{
      .name = "TQBusSlave",
      .description = "Serves bus traffic from memory or by a device",
      .kind = "Bus",
      .exposure = kt::Exposure::Traces,
      .parameters = {{"size", &BusSlave::size_, 0, "Size of the address space; 0 is all 64 bits"},
                     {"max_access_width", &BusSlave::maxAccessWidth_, 8,
                      "Widest access in bytes that is served at once: 1, 2, 4, 8 or 16"}},
      .ports = {{"tqbus_s", &BusSlave::tqbus_s_},
                {"device", &BusSlave::device_},
                {"control", &BusSlave::control_},
                {"reset", &BusSlave::reset_}},
      .make = kt::make<BusSlave>};
  return type;
}

BusSlave::BusSlave(const kt::Creation& creation) : WroughtComponent(creation), BusNode(Kind::Slave, *this) {
  reportStorageAlignment();
  serveBus(tqbus_s_, *this);
  trace.registerEventSource(uninitializedRead_);
  trace.registerEventSource(unmonitoredExclusive_);
  trace.registerEventSource(atomicAccess_);
  device_.revokePrefetch.addBinding(this, &BusSlave::takeBack);

  control_.setFillPattern.addBinding(this, &BusSlave::setFillPattern);
  control_.setAccess.addBinding(this, &BusSlave::setAccess);
  control_.getReadStorage.addBinding([this](uint64_t address, uint64_t* limit) {
    uint64_t end;
    return page(address).readStorage(address, limit ? *limit : end);
  });
  control_.getWriteStorage.addBinding([this](uint64_t address, uint64_t* limit) {
    uint64_t end;
    return page(address).writeStorage(address, limit ? *limit : end);
  });
  control_.provideReadStorageEx.addBinding(
      [this](uint64_t base, uint64_t limit, const uint8_t* storage, double latency) {
        provideStorage(base, limit, accessType::Read, storage, latency, 0);
      });
  control_.provideWriteStorageEx.addBinding(
      [this](uint64_t base, uint64_t limit, uint8_t* storage, double latency) {
        provideStorage(base, limit, accessType::Write, storage, 0, latency);
      });
  control_.provideReadWriteStorageEx.addBinding(
      [this](uint64_t base, uint64_t limit, uint8_t* storage, double readLatency, double writeLatency) {
        provideStorage(base, limit, accessType::ReadWrite, storage, readLatency, writeLatency);
      });
  control_.getRegionIterHandle.addBinding(this, &BusSlave::openRegionList);
  control_.getNextRegionInfo.addBinding(this, &BusSlave::nextRegion);
  control_.closeRegionIterHandle.addBinding([this](uint32_t handle) { regionLists_.erase(handle); });
  control_.configure.addBinding([this](slave_config_t* config) {
    config_ = *config;
    takeBack(Range::all());
  });
  control_.reset.addBinding(this, &BusSlave::resetAccesses);
  reset_.setValue.addBinding([this](kt::Signal::State state) {
    if (state == kt::Signal::State::Set) resetAccesses();
  });
}

void BusSlave::onBuilt() {
  if (!std::has_single_bit(maxAccessWidth_) || maxAccessWidth_ > 16) {
    printMessage(kt::MessageLevel::Warning, "max_access_width is %u, not 1, 2, 4, 8 or 16; 8 is used\n",
                 maxAccessWidth_);
    maxAccessWidth_ = 8;
  }
}

std::string BusSlave::details() const {
  auto addressText = [](uint64_t address) {
    return kt::formatText("0x%016llx", static_cast<unsigned long long>(address));
  };
  std::string text = "size = " + addressText(size_);
  for (size_t i = 0; i < incoming().size(); ++i) {
    const Range range = incoming()[i]->range;
    text += incoming().size() == 1 ? "\n" : "\nLink-" + std::to_string(i) + ": ";
    text += "Range = [" + addressText(range.first) + ", " + addressText(range.last) + "]";
  }
  return text;
}

template <class Access>
Tx_Result BusSlave::access(DownstreamRequest<Access>& request) {
  const uint64_t wrappedBy = size_ ? request.address / size_ * size_ : 0;
  const uint64_t local = request.address - wrappedBy;
  hasWrapped_ |= wrappedBy != 0;
  const Range here = Range::page(local) & Range{0, size_ - 1};
  request.translate(here.movedBy(wrappedBy), here.first);
  MemoryPage& target = page(local);
  const bool isSpecial = request.record->isSpecial() || request.attributes().requestClass();
  return request.arrive(target.template endPoint<Access>(isSpecial));
}

MemoryPage& BusSlave::page(uint64_t localAddress) {
  const uint64_t base = Range::page(localAddress).first;
  return pages_.try_emplace(base, *this, base).first->second;
}

void BusSlave::setFillPattern(uint32_t first, uint32_t second) {
  fill_[0] = first;
  fill_[1] = second;
  for (auto& [base, page] : pages_) page.fill();
}

template <class Change>
void BusSlave::changeRegions(Range range, Change change) {
  if (range.empty()) return;
  regions_.update(range, change);
  // A master that is told about the change may access the slave at once, which can add pages to the map.
  for (auto page = pages_.lower_bound(Range::page(range.first).first);
       page != pages_.end() && page->first <= range.last; ++page) {
    page->second.regionsChanged();
  }
}

void BusSlave::setAccess(uint64_t base, uint64_t limit, accessType type, accessMode mode) {
  changeRegions(upTo(base, limit), [=](SlaveRegion& region) {
    if (type != accessType::Write) region.readMode = mode;
    if (type != accessType::Read) region.writeMode = mode;
  });
}

void BusSlave::provideStorage(uint64_t base, uint64_t limit, accessType type, const uint8_t* storage,
                              double readLatency, double writeLatency) {
  const Range range = upTo(base, limit);
  const uintptr_t atZero = storage ? reinterpret_cast<uintptr_t>(storage) - base : 0;
  auto ticks = [this](double latency) {
    return latency > 0
               ? kt::secondsToTicks(latency, kt::getSchedulerInterface(getContext(), "BusSlave", getName()))
               : 0;
  };
  const SlaveRegion given{.readStorage = atZero,
                          .writeStorage = atZero,
                          .readLatency = ticks(readLatency),
                          .writeLatency = ticks(writeLatency)};
  if (!storage) {
    for (auto& [pageBase, page] : pages_) {
      if (range.contains(Range::page(pageBase))) page.forgetContents();
    }
    // Blocks that masters use as a whole may have no entries in `pages_`.
    for (const Range block : storage_.openBlocks()) {
      for (uint64_t at = block.first; at < block.last; at += kPageSize)
        if (range.contains(Range::page(at))) fillPage(storage_.take(at));
      takeBack(block);
    }
  }
  changeRegions(range, [=](SlaveRegion& region) {
    if (type != accessType::Write) {
      region.readStorage = given.readStorage;
      region.readLatency = given.readLatency;
    }
    if (type != accessType::Read) {
      region.writeStorage = given.writeStorage;
      region.writeLatency = given.writeLatency;
    }
  });
}

bool BusSlave::openBlock(uint64_t first, uint64_t size) {
  const Range block{first, first + (size - 1)};
  const bool isBlock = first % PageStorage::kBlockSize == 0 && size == PageStorage::kBlockSize;
  if (!FastRAM::getConfig().enabled || !isBlock || (size_ && block.last >= size_)) return false;
  bool isAllMemory = true;
  regions_.visit(block, [&](Range, const SlaveRegion& region) {
    isAllMemory &= region == SlaveRegion{accessMode::Memory, accessMode::Memory};
  });
  if (!isAllMemory) return false;
  if (storage_.isOpen(first)) return true;

  uint8_t* const host = storage_.open(first);
  for (uint64_t page = first; page < first + size; page += kPageSize) {
    const auto known = pages_.find(page);
    if (known != pages_.end() && known->second.hasStorage()) {
      known->second.markWritten();
    } else if (fill_[0] || fill_[1]) {
      fillPage(host + (page - first));
    }
  }
  return true;
}

void BusSlave::fillPage(uint8_t* page) const {
  for (uint32_t at = 0; at < kPageSize; at += sizeof fill_) std::memcpy(page + at, fill_, sizeof fill_);
}

void BusSlave::takeBack(Range localAddresses) {
  if (localAddresses.empty() || tqbus_s_.busMapChanged.isUnbound()) return;
  const Range known = hasWrapped_ ? Range::all() : localAddresses;
  tqbus_s_.busMapChanged(known.first, known.size());
}

void BusSlave::traceAtomic(uint64_t address, const TransactionAttributes& attributes,
                           const far_atomic::Operation& operation, const uint8_t* memory) {
  using far_atomic::far_atomic_op_t;
  if (!atomicAccess_.isActive() || operation.op == far_atomic_op_t::Metadata) return;
  const uint8_t size = operation.byteSize;
  const Bytes operands = operation.operands;
  const bool compares = operation.op == far_atomic_op_t::CompareAndSwap;
  atomicAccess_.fire(attributes.masterId, address, attributes.isNonSecure(),
                     static_cast<uint32_t>(operation.op), 0, operands.subspan(compares ? size : 0, size),
                     operands.first(compares ? size : 0),
                     Bytes(operation.result).first(operation.hasResultData ? size : 0), {memory, size});
}

uint32_t BusSlave::openRegionList() {
  auto& list = regionLists_[nextHandle_];
  const std::vector<Range> open = storage_.openBlocks();  // masters may have written anywhere in them
  for (const Range block : open) list.push_back({block.first, block.last + 1});
  for (const auto& [base, page] : pages_) {
    if (page.hasStorage() && !storage_.isOpen(base)) list.push_back({base, base + kPageSize});
  }
  std::ranges::sort(list, std::greater(), &TQBusSlaveRegionInfo::first);
  return nextHandle_++;
}

bool BusSlave::nextRegion(uint32_t handle, TQBusSlaveRegionInfo* info) {
  auto list = regionLists_.find(handle);
  if (list == regionLists_.end()) return false;
  if (list->second.empty()) {
    regionLists_.erase(list);
    return false;
  }
  if (info) *info = list->second.back();
  list->second.pop_back();
  return true;
}

}  // namespace tq
