// The host memory that the device behind a bridge has handed out.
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
    uint64_t latency = 0;     // in ticks for each byte
  };
  /// The ranges of one kind of access.
  class Ranges {
   public:
    /// The entry that holds the whole range, or null. `wasLast`: it also served the access before.
    const Entry* find(Range accessed, bool& wasLast);
    /// A range that begins where another one does is left out.
    void add(const Entry& entry);
    void erase(Range range);
    size_t size() const { return entries_.size(); }
    const std::map<uint64_t, Entry>& entries() const { return entries_; }

   private:
    std::map<uint64_t, Entry> entries_;  // by their first address
    const Entry* last_ = nullptr;
  };
  /// For accesses that may share host memory.
  struct Container {
    std::string name;
    Ranges read, write;

    template <class Access>
    Ranges& of() {
      return Access::isRead ? read : write;
    }
  };

  /// Accesses share host memory unless their security differs, or any attribute at all.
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
