#include "bus/interconnect/bus_decoder.h"

#include <algorithm>

#include "bus/whole_transactions.h"
#include "framework/text.h"

namespace tq {

namespace {

constexpr uint64_t kTop = ~uint64_t{0};

/// The address behind an inclusive end.
constexpr uint64_t behind(uint64_t last) { return last == 0 || last == kTop ? last : last + 1; }

std::string mappingName(uint64_t start, uint64_t last) {
  return kt::formatText("tqbus_m_range[%llx..%llx]", static_cast<unsigned long long>(start),
                        static_cast<unsigned long long>(std::min(last, kTop - 1)));
}

}  // namespace

const kt::ComponentType& BusDecoder::type() {
  static const kt::ComponentType type{
      .name = "BusDecoder",
      .description = "Routes bus traffic by its address",
      .kind = "Bus",
      .ports = {{"tqbus_m_range", &BusDecoder::tqbus_m_range_}, {"tqbus_s", &BusDecoder::tqbus_s_}},
      .make = kt::make<BusDecoder>};
  return type;
}

BusDecoder::BusDecoder(const kt::Creation& creation) : WroughtComponent(creation) {
  tqbus_m_range_.mapRange.addBinding(this, &BusDecoder::mapRange);
  tqbus_m_range_.mapDefault.addBinding(this, &BusDecoder::mapDefault);
  tqbus_m_range_.unmapRange.addBinding(this, &BusDecoder::unmapRange);
  tqbus_s_.doReadAccess.addBinding(
      [this](DownstreamRequest<AccessRead>* request) { return access(*request); });
  tqbus_s_.doWriteAccess.addBinding(
      [this](DownstreamRequest<AccessWrite>* request) { return access(*request); });
  serveWholeTransactions(tqbus_s_);
}

kt::Port* BusDecoder::mapRange(uint64_t start, uint64_t last, uint64_t remapStart, uint64_t remapLast) {
  const uint64_t end = behind(last), remapEnd = behind(remapLast);
  if (end <= start) {
    printMessage(kt::MessageLevel::Error, "%s: refuses to map the empty range 0x%llx..0x%llx\n",
                 getHierarchicalName().c_str(), static_cast<unsigned long long>(start),
                 static_cast<unsigned long long>(last));
    return nullptr;
  }
  const uint64_t windowSize = remapEnd > remapStart ? remapEnd - remapStart : end - start;
  auto& mapping = mappings_.emplace_back(
      std::make_unique<BusMapping>(mappingName(start, last), start, end, remapStart, windowSize));
  bindUpstream(*mapping);
  tellMasters(start, end, mappings_.size());
  return mapping.get();
}

kt::Port* BusDecoder::mapDefault() {
  default_ = std::make_unique<BusMapping>("tqbus_m_range[default]", 0, kTop, 0, kTop);
  bindUpstream(*default_);
  tellMasters(0, kTop, mappings_.size());
  return default_.get();
}

void BusDecoder::unmapRange(kt::Port* port) {
  std::unique_ptr<BusMapping> removed;
  if (port == default_.get()) {
    removed = std::move(default_);
  } else {
    auto mapping = std::ranges::find(mappings_, port, &std::unique_ptr<BusMapping>::get);
    if (mapping == mappings_.end()) return;
    // The newest range takes the free place, and with it another rank among ranges that overlap.
    std::swap(*mapping, mappings_.back());
    removed = std::move(mappings_.back());
    mappings_.pop_back();
  }
  if (removed) tellMasters(removed->start, removed->end, mappings_.size());
}

template <class Access>
Tx_Result BusDecoder::access(DownstreamRequest<Access>& request) {
  const uint64_t address = request.address;
  Range here = Range::page(address);
  BusMapping* target = default_.get();
  for (auto newest = mappings_.rbegin(); newest != mappings_.rend(); ++newest) {
    const Range range{(*newest)->start, (*newest)->end - 1};
    if (range.contains(address)) {
      target = newest->get();
      here = here & range;
      break;
    }
    // A range that begins or ends within the page has its own way.
    if (range.first > address) {
      here.last = std::min(here.last, range.first - 1);
    } else {
      here.first = std::max(here.first, range.last + 1);
    }
  }
  if (!target || address == kTop) {
    request.channel->reusable = false;
    return request.record->finish(Tx_Result::SLVERR);
  }

  const uint64_t offset = (address - target->start) % target->windowSize;
  here.first = std::max(here.first, address - offset);
  here.last = std::min(here.last, address + std::min(target->windowSize - offset - 1, kTop - address));
  request.translate(here, target->remap + offset - (address - here.first));
  return target->doAccess<Access>()(&request);
}

void BusDecoder::bindUpstream(BusMapping& mapping) {
  mapping.busMapChanged.addBinding([this, &mapping](uint64_t base, uint64_t size) {
    mapChangedBehind(mapping, Range::ofSize(base, size));
  });
}

/// The change in the addresses of the masters: once for every repetition of the mapping's window.
void BusDecoder::mapChangedBehind(const BusMapping& mapping, Range changed) {
  constexpr uint64_t kManyRepetitions = 64;
  const Range window{mapping.remap, mapping.remap + std::min(mapping.windowSize - 1, kTop - mapping.remap)};
  const Range part = (changed & window).movedBy(-mapping.remap);
  if (part.empty()) return;
  const size_t newer =
      std::ranges::find(mappings_, &mapping, &std::unique_ptr<BusMapping>::get) - mappings_.begin() + 1;
  const uint64_t rangeSize = mapping.end - mapping.start;
  if (part.size() >= mapping.windowSize || rangeSize / mapping.windowSize > kManyRepetitions) {
    return tellMasters(mapping.start, mapping.end, newer);
  }
  for (uint64_t repetition = 0; rangeSize - repetition > part.first; repetition += mapping.windowSize) {
    const uint64_t start = mapping.start + repetition;
    tellMasters(start + part.first, start + std::min(part.last + 1, rangeSize - repetition), newer);
    if (rangeSize - repetition <= mapping.windowSize) return;
  }
}

/// Tells of a change in [first, end), without the parts that a newer range hides anyway.
void BusDecoder::tellMasters(uint64_t first, uint64_t end, size_t newer) {
  if (tqbus_s_.busMapChanged.isUnbound()) return;
  for (; newer < mappings_.size() && first < end; ++newer) {
    const uint64_t hiddenFrom = mappings_[newer]->start, hiddenTo = mappings_[newer]->end;
    if (hiddenTo <= first || hiddenFrom >= end) continue;
    if (hiddenFrom > first) tellMasters(first, hiddenFrom, newer + 1);
    first = hiddenTo;
  }
  if (first < end) tqbus_s_.busMapChanged(first, end - first);
}

}  // namespace tq
