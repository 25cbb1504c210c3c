// How debuggers access a value of the model.
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <type_traits>

#include "components/view/records.h"

namespace kt {

/// A variable, or two functions. The one that writes may return a status, to refuse a value. Values are
/// passed as bytes: the characters of a text, or the bytes of a number, least significant first.
struct DebugAccess {
  using Status = eslapi::KUMOReturn_t;

  DebugAccess() = default;
  template <class T>
  DebugAccess(T* variable)
      : DebugAccess([variable] { return *variable; }, [variable](const T& value) { *variable = value; }) {}
  template <class Get, class Value = std::decay_t<std::invoke_result_t<Get>>>
  DebugAccess(Get get) : read([get] { return toBytes<Value>(get()); }) {}
  template <class Get, class Set, class Value = std::decay_t<std::invoke_result_t<Get>>>
  DebugAccess(Get get, Set set)
      : read([get] { return toBytes<Value>(get()); }), write([set](const std::string& bytes) {
          if constexpr (std::is_same_v<std::invoke_result_t<Set, Value>, Status>) {
            return set(fromBytes<Value>(bytes));
          } else {
            set(fromBytes<Value>(bytes));
            return eslapi::KUMO_STATUS_OK;
          }
        }) {}

  std::function<std::string()> read;                // empty: reads as 0
  std::function<Status(const std::string&)> write;  // empty: ignores writes

  template <class T>
  static std::string toBytes(const T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
      return value;
    } else {
      static_assert(std::is_trivially_copyable_v<T>);
      return {reinterpret_cast<const char*>(&value), sizeof value};
    }
  }
  template <class T>
  static T fromBytes(const std::string& bytes) {
    if constexpr (std::is_same_v<T, std::string>) {
      return bytes;
    } else {
      T value{};
      std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
      return value;
    }
  }
};

}  // namespace kt
