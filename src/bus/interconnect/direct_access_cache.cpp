#include "bus/interconnect/direct_access_cache.h"

#include <iterator>
#include <ostream>

#include "foundations/text.h"

namespace tq {

const DirectAccessCache::Entry* DirectAccessCache::Ranges::find(Range accessed, bool& wasLast) {
  wasLast = last_ && last_->range.contains(accessed);
  if (wasLast) return last_;
  const auto next = entries_.upper_bound(accessed.first);
  if (next == entries_.begin()) return nullptr;
  const Entry& entry = std::prev(next)->second;
  if (!entry.range.contains(accessed)) return nullptr;
  return last_ = &entry;
}

void DirectAccessCache::Ranges::add(const Entry& entry) { entries_.try_emplace(entry.range.first, entry); }

void DirectAccessCache::Ranges::erase(Range range) {
  std::erase_if(entries_, [&](const auto& entry) { return entry.second.range.overlaps(range); });
  last_ = nullptr;
}

DirectAccessCache::Container& DirectAccessCache::containerFor(const TransactionAttributes& attributes) {
  const TransactionAttributes key =
      byAllAttributes_
          ? attributes
          : TransactionAttributes{.attributes = attributes.attributes & TransactionAttributes::kNonSecure};
  const auto [known, isNew] = containers_.try_emplace(key);
  if (isNew) known->second.name = kt::formatText("0x%x", key.attributes);
  return known->second;
}

void DirectAccessCache::erase(Range range) {
  for (auto& [attributes, container] : containers_) {
    container.read.erase(range);
    container.write.erase(range);
  }
}

void DirectAccessCache::dump(std::ostream& out) const {
  out << "Range start, Range end incl, Pointer, Latency, R/W, Attributes\n";
  auto dumpContainer = [&out](const Container& container) {
    for (const bool reads : {true, false}) {
      for (const auto& [first, entry] : (reads ? container.read : container.write).entries()) {
        out << kt::formatText("0x%llx,0x%llx,%p,%llu,%c,%s\n", static_cast<unsigned long long>(first),
                              static_cast<unsigned long long>(entry.range.last),
                              static_cast<void*>(entry.host), static_cast<unsigned long long>(entry.latency),
                              reads ? 'r' : 'w', container.name.c_str());
      }
    }
  };
  if (byAllAttributes_) {
    for (const auto& [attributes, container] : containers_) dumpContainer(container);
  } else {  // non-secure memory comes first
    for (auto at = containers_.rbegin(); at != containers_.rend(); ++at) dumpContainer(at->second);
  }
}

}  // namespace tq
