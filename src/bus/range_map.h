// A value for every address, stored once for each range of addresses that share it.
#pragma once

#include <cstdint>
#include <iterator>
#include <map>

#include "bus/range.h"

namespace tq {

template <class Value>
class RangeMap {
 public:
  explicit RangeMap(Value everywhere) { values_.emplace(0, everywhere); }

  /// Changes the values in the range.
  template <class Change>
  void update(Range range, Change change) {
    if (range.empty()) return;
    split(range.first);
    if (range.last != Range::all().last) split(range.last + 1);
    for (auto at = values_.find(range.first); at != values_.end() && at->first <= range.last; ++at) {
      change(at->second);
    }
    joinAround(range);
  }

  /// Calls visit(range, value) for each part of the range that has one value.
  template <class Visit>
  void visit(Range range, Visit visit) const {
    for (auto at = std::prev(values_.upper_bound(range.first));
         at != values_.end() && at->first <= range.last;) {
      const Value& value = at->second;
      const uint64_t first = at->first;
      const uint64_t last = ++at == values_.end() ? Range::all().last : at->first - 1;
      visit(Range{first, last} & range, value);
    }
  }

 private:
  void split(uint64_t address) {
    auto holder = std::prev(values_.upper_bound(address));
    if (holder->first != address) values_.emplace_hint(std::next(holder), address, holder->second);
  }
  /// Joins adjacent ranges that have the same value.
  void joinAround(Range range) {
    auto at = values_.find(range.first);
    if (at != values_.begin()) --at;
    while (std::next(at) != values_.end() && at->first <= range.last) {
      auto next = std::next(at);
      if (next->second == at->second) {
        values_.erase(next);
      } else {
        at = next;
      }
    }
  }

  std::map<uint64_t, Value> values_;  // by the first address
};

}  // namespace tq
