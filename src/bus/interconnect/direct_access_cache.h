// The host memory that the device behind a bridge has offered.
#pragma once

#include <iosfwd>
#include <map>
#include <string>

#include "bus/transaction.h"

namespace tq {

class DirectAccessCache {
 public:
  struct Entry {
    Range range;
    uint8_t* host = nullptr;  // of its first byte
    uint64_t latency = 0;     // in ticks per byte
  };
  /// The ranges of one kind of access.
  class Ranges {
   public:
    /// The entry that contains the whole range, or null. `wasLast` tells whether the previous access used it.
    const Entry* find(Range accessed, bool& wasLast);
    /// Ignores a range that starts at the same address as another one.
    void add(const Entry& entry);
    void erase(Range range);
    size_t size() const { return entries_.size(); }
    const std::map<uint64_t, Entry>& entries() const { return entries_; }

   private:
    std::map<uint64_t, Entry> entries_;  // by their first address
    const Entry* last_ = nullptr;
  };
  /// The ranges for accesses that can share host memory.
  struct Container {
    std::string name;
    Ranges read, write;

    template <class Access>
    Ranges& of() {
      return Access::isRead ? read : write;
    }
  };

  /// Accesses share host memory if their security is equal; with `byAllAttributes`, only if everything is.
  explicit DirectAccessCache(bool byAllAttributes) : byAllAttributes_(byAllAttributes) {}

  Container& containerFor(const TransactionAttributes& attributes);
  template <class Access>
  size_t size() {
    size_t all = 0;
    for (auto& [attributes, container] : containers_) all += container.template of<Access>().size();
    return all;
  }
  void erase(Range range);
  void dump(std::ostream& out) const;

 private:
  const bool byAllAttributes_;
  std::map<TransactionAttributes, Container> containers_;
};

}  // namespace tq
