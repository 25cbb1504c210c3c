// Listeners that may be added and removed while they are being called.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

namespace kt {

/// They are called in the order in which they were added, so that runs are repeatable. `T` is a pointer or
/// another small value whose default means no listener.
template <class T>
class Listeners {
 public:
  /// A listener that is added twice is called twice.
  void add(T listener) { entries_.push_back(std::move(listener)); }

  bool remove(const T& listener) {
    const auto found = std::find(entries_.begin(), entries_.end(), listener);
    if (found == entries_.end() || listener == T{}) return false;
    if (calls_ == 0) {
      entries_.erase(found);
    } else {
      *found = T{};
    }
    return true;
  }

  bool empty() const { return std::all_of(entries_.begin(), entries_.end(), isNobody); }
  bool isCalling() const { return calls_ != 0; }

  /// Calls `call(listener)` for each listener that was there at the start and hasn't been removed since.
  template <class Call>
  void each(Call call) {
    const Calling calling(*this);
    for (size_t i = 0, count = entries_.size(); i < count; ++i) {
      if (const T listener = entries_[i]; !isNobody(listener)) call(listener);
    }
  }

 private:
  struct Calling {
    explicit Calling(Listeners& all) : all(all) { ++all.calls_; }
    ~Calling() {
      if (--all.calls_ == 0) std::erase_if(all.entries_, isNobody);
    }
    Listeners& all;
  };
  static bool isNobody(const T& listener) { return listener == T{}; }

  std::vector<T> entries_;
  unsigned calls_ = 0;
};

}  // namespace kt
