// A list of pointers that usually has a single entry, and then allocates no memory.
#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <vector>

namespace kt {

template <class T>
class ShortList {
 public:
  bool empty() const { return !first_; }
  size_t size() const { return empty() ? 0 : 1 + (others_ ? others_->size() : 0); }
  T* operator[](size_t i) const { return i == 0 ? first_ : (*others_)[i - 1]; }

  bool contains(const T* entry) const {
    return entry && (first_ == entry || (others_ && std::ranges::find(*others_, entry) != others_->end()));
  }

  void add(T* entry) {
    if (!first_) {
      first_ = entry;
      return;
    }
    if (!others_) others_ = std::make_unique<std::vector<T*>>();
    others_->push_back(entry);
  }
  /// Removes all equal entries. The others keep their order.
  void remove(const T* entry) {
    if (others_) std::erase(*others_, entry);
    if (first_ != entry) return;
    first_ = nullptr;
    if (!others_ || others_->empty()) return;
    first_ = others_->front();
    others_->erase(others_->begin());
  }

  struct Iterator {
    const ShortList* list;
    size_t i;
    T* operator*() const { return (*list)[i]; }
    Iterator& operator++() { return ++i, *this; }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return {this, 0}; }
  Iterator end() const { return {this, size()}; }

 private:
  T* first_ = nullptr;
  std::unique_ptr<std::vector<T*>> others_;
};

}  // namespace kt
