#include "bus/interconnect/bus_decoder.h"

#include <algorithm>

#include "bus/serve_bus.h"
#include "foundations/text.h"

namespace tq {

namespace {

constexpr uint64_t kTop = ~uint64_t{0};

/// The last byte of the address space is never part of a range: only the default mapping contains it.
constexpr Range mapped(uint64_t first, uint64_t last) { return {first, std::min(last, kTop - 1)}; }

std::string mappingName(Range range) {
  return kt::formatText("tqbus_m_range[%llx..%llx]", static_cast<unsigned long long>(range.first),
                        static_cast<unsigned long long>(range.last));
}

}  // namespace

const kt::ComponentType& BusDecoder::type() {
  static const kt::ComponentType type{
      .name = "BusDecoder",
      .description = "Routes bus traffic by its address",
      .kind = "Bus",
      .firstParameterId = 0,
      .ports = {{"tqbus_m_range", &BusDecoder::tqbus_m_range_}, {"tqbus_s", &BusDecoder::tqbus_s_}},
      .make = kt::make<BusDecoder>};
  return type;
}

BusDecoder::BusDecoder(const kt::Creation& creation)
    : WroughtComponent(creation), BusNode(Kind::Decoder, *this) {
  tqbus_m_range_.mapRange.addBinding(this, &BusDecoder::mapRange);
  tqbus_m_range_.mapDefault.addBinding(this, &BusDecoder::mapDefault);
  tqbus_m_range_.unmapRange.addBinding(this, &BusDecoder::unmapRange);
  serveBus(tqbus_s_, *this);
}

kt::Port* BusDecoder::mapRange(uint64_t start, uint64_t last, uint64_t remapStart, uint64_t remapLast) {
  const Range range = mapped(start, last);
  if (range.empty() || last == 0) {
    printMessage(kt::MessageLevel::Error, "refuses to map the empty range 0x%llx..0x%llx\n",
                 static_cast<unsigned long long>(start), static_cast<unsigned long long>(last));
    return nullptr;
  }
  Range window = mapped(remapStart, remapLast);
  if (window.empty() || remapLast == 0) {
    window = {remapStart, remapStart + std::min(range.last - range.first, kTop - remapStart)};
  }
  auto& mapping = mappings_.emplace_back(std::make_unique<BusMapping>(mappingName(range), range, window));
  bindUpstream(*mapping);
  tellMasters(range, mappings_.size());
  return mapping.get();
}

kt::Port* BusDecoder::mapDefault() {
  default_ = std::make_unique<BusMapping>("tqbus_m_range[default]", Range::all(), Range::all());
  bindUpstream(*default_);
  tellMasters(Range::all(), mappings_.size());
  return default_.get();
}

void BusDecoder::unmapRange(kt::Port* port) {
  std::unique_ptr<BusMapping> removed;
  if (port == default_.get()) {
    removed = std::move(default_);
  } else {
    auto mapping = std::ranges::find(mappings_, port, &std::unique_ptr<BusMapping>::get);
    if (mapping == mappings_.end()) return;
    // The newest range moves to the free place, where overlapping ranges after it take precedence.
    std::swap(*mapping, mappings_.back());
    removed = std::move(mappings_.back());
    mappings_.pop_back();
  }
  if (removed) tellMasters(removed->range, mappings_.size());
}

void BusDecoder::discoverOutputs() {
  auto follow = [this](BusMapping& mapping) {
    Link& link = *discoverDownstream(mapping);
    link.range = mapping.range;
    link.remap = mapping.window.first;
  };
  for (auto& mapping : mappings_) follow(*mapping);
  if (default_) follow(*default_);
}

void BusDecoder::reportMisrouted() {
  sendMessage(getName() +
                  ": received a request that is marked as not being routed based on the address\n"
                  "field of the transaction.  However, this component routes based on address.\n"
                  "Typically this indicates a topological error where the bus has been connect to somewhere\n"
                  "it shouldn't have.\n",
              kt::MessageLevel::Warning);
}

template <class Access>
Tx_Result BusDecoder::access(DownstreamRequest<Access>& request) {
  if (request.attributes().requestFlags & TransactionAttributes::kNotRoutedByAddress) [[unlikely]] {
    if (request.attributes().requestClass() == 0) reportMisrouted();
    request.channel->reusable = false;
    return request.record->finish(Tx_Result::SLVERR);
  }
  const uint64_t address = request.address;
  Range here = Range::page(address);
  BusMapping* target = default_.get();
  for (auto newest = mappings_.rbegin(); newest != mappings_.rend(); ++newest) {
    const Range range = (*newest)->range;
    if (range.contains(address)) {
      target = newest->get();
      here = here & range;
      break;
    }
    // If another range begins or ends within the page, this route isn't valid there.
    if (range.first > address) {
      here.last = std::min(here.last, range.first - 1);
    } else {
      here.first = std::max(here.first, range.last + 1);
    }
  }
  if (!target) {
    request.channel->reusable = false;
    return request.record->finish(Tx_Result::SLVERR);
  }

  const Range window = target->window;
  const uint64_t distance = address - target->range.first;
  const uint64_t offset = window == Range::all() ? distance : distance % window.size();
  // The route is only valid up to where the window repeats.
  here.first = std::max(here.first, address - offset);
  here.last = std::min(here.last, address + std::min(window.last - window.first - offset, kTop - address));
  request.translate(here, window.first + offset - (address - here.first));
  return target->doAccess<Access>()(&request);
}

void BusDecoder::bindUpstream(BusMapping& mapping) {
  mapping.busMapChanged.addBinding([this, &mapping](uint64_t base, uint64_t size) {
    mapChangedBehind(mapping, Range::ofSize(base, size));
  });
  tqbus_s_.kwoSnoopRequest.bind(mapping.kwoSnoopRequest);
  tqbus_s_.debugKWOSnoopRequest.bind(mapping.debugKWOSnoopRequest);
  tqbus_s_.discoverUpstreamParentDVMNodes.bind(mapping.discoverUpstreamParentDVMNodes);
  tqbus_s_.discoverDownstreamChildDVMNodes.bind(mapping.discoverDownstreamChildDVMNodes);
}

/// Converts a change to the masters' addresses, once for every repetition of the mapping's window.
void BusDecoder::mapChangedBehind(const BusMapping& mapping, Range changed) {
  constexpr uint64_t kManyRepetitions = 64;
  const Range range = mapping.range, window = mapping.window;
  const Range part = changed & window;
  if (part.empty()) return;
  const size_t firstNewer =
      std::ranges::find(mappings_, &mapping, &std::unique_ptr<BusMapping>::get) - mappings_.begin() + 1;
  if (changed.contains(window) || range.size() / window.size() > kManyRepetitions) {
    return tellMasters(range, firstNewer);
  }
  const uint64_t end = range.last - range.first;
  for (uint64_t offset = part.first - window.first; offset <= end; offset += window.size()) {
    const uint64_t length = std::min(part.last - part.first, end - offset);
    tellMasters({range.first + offset, range.first + offset + length}, firstNewer);
    if (end - offset <= window.last - window.first) return;
  }
}

/// Tells the masters about a change, except for the parts that newer ranges hide: those from this index on.
void BusDecoder::tellMasters(Range changed, size_t firstNewer) {
  for (size_t newer = firstNewer; newer < mappings_.size() && !changed.empty(); ++newer) {
    const Range hidden = mappings_[newer]->range;
    if (!hidden.overlaps(changed)) continue;
    if (hidden.first > changed.first) tellMasters({changed.first, hidden.first - 1}, newer + 1);
    if (hidden.last >= changed.last) return;
    changed.first = hidden.last + 1;
  }
  changes_.report(changed);
}

}  // namespace tq
