// A component's parameters: users set them before the start, and some of them also during a run.
//
//   .parameters = {{"fifo_size", &Uart::fifoSize, 16, {1, 64}, "Characters that the receiver can hold"}}
#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "components/member.h"

namespace eslapi {
struct KUMOParameterInfo_t;
struct KUMOParameterValue_t;
}  // namespace eslapi

namespace kt {

class WroughtComponent;

/// A number that listings show in hexadecimal, with at least this many digits.
struct Hex {
  int64_t number;
  int digits = 1;
};

/// The value of a parameter, as a number and as the text that listings show.
struct ParameterValue {
  int64_t number = 0;
  std::string text;

  ParameterValue() = default;
  template <std::integral T>
  ParameterValue(T value) : number(static_cast<int64_t>(value)), text(std::to_string(value)) {
    if constexpr (std::is_same_v<T, bool>) text = value ? "true" : "false";
  }
  ParameterValue(Hex value);
  ParameterValue(const char* value) : text(value) {}
  ParameterValue(std::string value) : text(std::move(value)) {}
};

/// An inclusive range. If `max` is below `min`, both are unsigned: {0, -1} allows all 64-bit numbers.
struct Limits {
  int64_t min = std::numeric_limits<int64_t>::min();
  int64_t max = std::numeric_limits<int64_t>::max();

  int64_t nearest(int64_t value) const;
  /// Whether users may give the value. If one end is open, they may give any and get the nearest valid one.
  bool accept(int64_t value) const;
};
/// From now on, users may give any number for any parameter of the process.
void skipRangeChecks();

enum class Change { AtStart, AtRunTime };

/// The id of a parameter's name. It is the same in every component and version, because clients store ids.
/// The empty name has 0xFFFFFFFF.
uint32_t parameterId(std::string_view name);

/// A parameter as users see it. All texts are converted to its values here, wherever they come from.
struct ParameterInfo {
  enum class Kind : uint32_t { Text = 1, Bool = 2, Integer = 3 };

  std::string name;
  Kind kind = Kind::Integer;
  ParameterValue defaultValue;
  Limits limits;  // of integers; others have the full range
  std::string description;
  Change change = Change::AtStart;
  std::optional<uint32_t> fixedId = {};  // if the type numbers its parameters

  /// The value of a text. If the text isn't valid, returns nothing and sets `fault` to the reason.
  std::optional<ParameterValue> parse(std::string_view text, std::string& fault) const;
  /// The same for a text that a parent may have computed: beyond the limits, it gives the nearest value.
  std::optional<ParameterValue> parseClamped(std::string_view text, std::string& fault) const;
  ParameterValue clamp(ParameterValue value) const;
  /// The default as a text, with numbers in decimal.
  std::string defaultText() const;

  uint32_t id() const { return fixedId ? *fixedId : parameterId(name); }
  // Conversions from and to the records of debuggers, plug-ins and listings.
  static ParameterInfo of(const eslapi::KUMOParameterInfo_t& record);
  eslapi::KUMOParameterInfo_t record() const;
  ParameterValue valueOf(const eslapi::KUMOParameterValue_t& record) const;
  eslapi::KUMOParameterValue_t record(const ParameterValue& value) const;

 private:
  std::optional<ParameterValue> read(std::string_view text, std::string& fault) const;
};

/// A row {name, member, default, [limits,] description [, Change::AtRunTime]} for members of `Owner` or a
/// class derived from it. Without limits, users may give any 64-bit number, of which a smaller member keeps
/// the lowest bits.
template <class Owner>
struct ParameterOf : ParameterInfo {
  template <Variable V>
  ParameterOf(std::string name, V variable, ParameterValue defaultValue, Limits limits,
              std::string description, Change change = Change::AtStart)
      : ParameterInfo{std::move(name), kindOf<ValueOf<V>>(),   std::move(defaultValue),
                      limits,          std::move(description), change} {
    get = [variable](Owner& owner) -> ParameterValue { return memberOf(owner, variable); };
    set = [variable](Owner& owner, const ParameterValue& value) {
      auto& field = memberOf(owner, variable);
      if constexpr (std::is_same_v<ValueOf<V>, std::string>) {
        field = value.text;
      } else {
        field = static_cast<ValueOf<V>>(value.number);
      }
    };
  }
  template <Variable V>
  ParameterOf(std::string name, V variable, ParameterValue defaultValue, std::string description,
              Change change = Change::AtStart)
      : ParameterOf(std::move(name), variable, std::move(defaultValue), Limits{}, std::move(description),
                    change) {}

  std::function<ParameterValue(Owner&)> get;
  std::function<void(Owner&, const ParameterValue&)> set;

 private:
  template <class T>
  static constexpr Kind kindOf() {
    if constexpr (std::is_same_v<T, std::string>) return Kind::Text;
    if constexpr (std::is_same_v<T, bool>) return Kind::Bool;
    return Kind::Integer;
  }
};
using Parameter = ParameterOf<WroughtComponent>;

}  // namespace kt
