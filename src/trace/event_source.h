// Trace events, with which components report what they do. The component fires typed values; listeners get a
// description of them.
//
//   kt::EventSource<uint32_t, bool, std::string_view> wake{
//       "WAKE", "A request to wake up", {{"STATE", "State before", {{0, "Off"}, {1, "On"}}},
//                                        {"ACCEPTED", "Whether it was accepted"},
//                                        {"REASON", "What the requester gave as reason", 60}}};
//   trace.registerEventSource(wake);
//   wake.fire(state, accepted, reason);    // costs only a test if nobody listens
#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundations/listeners.h"
#include "framework/interfaces.h"

namespace kt {

class BypassTraceConsumer;
class ComponentTrace;
class EventSourceBase;

/// The value of one field: a number of any kind, a text or a block of bytes.
struct TraceValue {
  TraceValue() = default;
  template <class T>
  requires std::integral<T> || std::is_enum_v<T> TraceValue(T value)
      : number(static_cast<uint64_t>(value)), real(static_cast<double>(value)) {}
  TraceValue(float value) : number(std::bit_cast<uint32_t>(value)), real(value) {}
  TraceValue(double value) : number(std::bit_cast<uint64_t>(value)), real(value) {}
  TraceValue(std::string_view text) : data(text.data(), text.size()) {}
  TraceValue(std::span<const uint8_t> bytes)
      : data(reinterpret_cast<const char*>(bytes.data()), bytes.size()) {}

  /// A text is `std::string_view`, bytes are `std::span<const uint8_t>`.
  template <class T>
  static constexpr bool isData =
      std::is_same_v<T, std::string_view> || std::is_same_v<T, std::span<const uint8_t>>;
  template <class T>
  T as() const {
    if constexpr (std::is_same_v<T, std::string_view>) {
      return data;
    } else if constexpr (isData<T>) {
      return {reinterpret_cast<const uint8_t*>(data.data()), data.size()};
    } else if constexpr (std::is_floating_point_v<T>) {
      return static_cast<T>(real);
    } else {
      return static_cast<T>(number);
    }
  }

  uint64_t number = 0;  // a negative one keeps its sign in 64 bits; of a floating-point number, the bits
  double real = 0;      // the same number for listeners that take a `double`
  std::string_view data;
};

enum class FieldType : uint32_t { Unsigned = 0, Signed = 1, Bool = 2, Enumeration = 3, Float = 4, Text = 5 };

/// One field of an event. The component gives its name, description and value names and, for text and bytes,
/// the maximum size to record, including a text's final zero. All texts must be literals. Its type follows
/// from the source's `Values`.
class KTEventFieldType {
 public:
  using EnumEntry = std::pair<uint32_t, const char*>;

  KTEventFieldType(const char* name, const char* description, std::vector<EnumEntry> names = {});
  KTEventFieldType(const char* name, const char* description, uint16_t maxSize)
      : name_(name), description_(description), maxSize_(maxSize) {}

  uint32_t fieldIndex() const { return index_; }
  const char* fieldName() const { return name_; }
  const char* fieldDescription() const { return description_; }
  FieldType fieldType() const { return type_; }
  uint16_t fieldSize() const { return size_; }  // 0 for text and bytes
  uint16_t fieldMaxSize() const { return maxSize_; }
  bool hasVariableSize() const { return size_ == 0; }
  const std::vector<EnumEntry>& enumEntries() const { return names_; }  // in the order of their values
  /// The name of a value, or null.
  const char* enumName(uint32_t value) const;

 private:
  friend class EventSourceBase;
  const char* name_;
  const char* description_;
  std::vector<EnumEntry> names_;
  uint32_t index_ = 0;
  FieldType type_ = FieldType::Unsigned;
  uint16_t size_ = 0;
  uint16_t maxSize_ = 0;
};

/// A selection of a source's fields, and its listeners. A record has the class's id (16 bits), then the
/// fields in order. Text and bytes follow a 16-bit length, and always take up their maximum size.
class KTEventClass {
 public:
  using Callback = void (*)(void* user, const KTEventClass& eventClass, const uint8_t* record);
  static constexpr uint32_t kNotFound = 0xFFFFFFFF;

  KTEventClass(EventSourceBase& source, uint32_t mask);

  uint16_t classId() const { return id_; }
  EventSourceBase& classSource() const { return source_; }
  uint32_t classMask() const { return mask_; }
  size_t recordSize() const { return recordSize_; }
  size_t classFieldCount() const { return fields_.size(); }
  const KTEventFieldType& classField(size_t i) const { return *fields_[i].type; }
  /// The index of a field among the selected ones, or kNotFound.
  uint32_t classFieldPosition(std::string_view name) const;
  /// Where the data of the i-th selected field starts in a record.
  size_t fieldOffset(size_t i) const { return fields_[i].offset; }
  /// The i-th selected field of a record. Text and bytes are valid as long as the record.
  TraceValue fieldValue(size_t i, const uint8_t* record, ForSizes<sizeof(TraceValue)> = {}) const;

  /// The same pair may be registered twice and is then called twice.
  void registerCallback(Callback callback, void* user);
  /// Returns false if there is no such pair.
  bool unregisterCallback(Callback callback, void* user);
  bool hasCallbacks() const { return !callbacks_.empty(); }

 private:
  friend class EventSourceBase;
  struct Field {
    const KTEventFieldType* type;
    size_t offset;
  };
  void dispatch(std::span<const TraceValue> values);
  void write(uint8_t* record, std::span<const TraceValue> values) const;

  EventSourceBase& source_;
  const uint32_t mask_;
  const uint16_t id_;
  size_t recordSize_;
  std::vector<Field> fields_;
  std::vector<uint8_t> record_;
  Listeners<std::pair<Callback, void*>> callbacks_;
};

/// Counts the events of its source. If it is armed, it calls counterExpired() when it reaches zero.
class EventCounter {
 public:
  virtual ~EventCounter() = default;
  virtual void counterExpired() {}
  uint32_t value = 0;  // -n to expire with the n-th event
  bool armed = false;
};

/// The untyped part of a source, which is what listeners use.
class EventSourceBase {
 public:
  EventSourceBase(const EventSourceBase&) = delete;
  EventSourceBase& operator=(const EventSourceBase&) = delete;
  virtual ~EventSourceBase();

  const std::string& sourceName() const { return name_; }
  const char* sourceDescription() const { return description_; }
  /// "board.uart.NAME", for messages.
  std::string fullName() const;
  /// The index among the component's sources that aren't hidden, or KTEventClass::kNotFound.
  uint32_t indexInComponent() const;
  size_t fieldCount() const { return fields_.size(); }
  /// Null if there is no such field.
  const KTEventFieldType* fieldByName(std::string_view name) const;
  const KTEventFieldType* fieldByIndex(size_t i) const { return i < fields_.size() ? &fields_[i] : nullptr; }

  /// The event class for the fields whose bits are set in the mask. Listeners with the same mask share it.
  KTEventClass& eventClassFor(uint32_t mask);

  /// Each event adds one to these counters.
  void attachCounter(uint64_t& counter);
  void attachCounter(EventCounter& counter);
  bool detachCounter(uint64_t& counter);
  bool detachCounter(EventCounter& counter);

  /// Whether anybody listens. Check this before you gather values that take time.
  bool isActive() const { return active_; }
  /// Called when the first listener is added, and when the last one is removed.
  std::function<void(bool active)> activationChanged;

  /// Sets what prints each event; null for nothing. The default depends on the environment, see bypass.h.
  void setBypassConsumer(BypassTraceConsumer* consumer);

 protected:
  EventSourceBase(std::string name, const char* description, std::vector<KTEventFieldType> fields);
  void describeField(size_t i, FieldType type, size_t size);
  void deliver(std::span<const TraceValue> values);

  bool active_ = false;

 private:
  friend class ComponentTrace;
  friend class KTEventClass;
  void updateActivation();

  std::string name_;
  const char* const description_;
  std::vector<KTEventFieldType> fields_;
  ComponentTrace* owner_ = nullptr;
  std::vector<std::unique_ptr<KTEventClass>> classes_;
  Listeners<uint64_t*> plainCounters_;
  Listeners<EventCounter*> counters_;
  BypassTraceConsumer* bypass_;
};

/// An event with one value for each field: a number, a truth value, an enumeration, a `char`, a
/// `std::string_view` or a `std::span<const uint8_t>`.
template <class... Values>
class EventSource : public EventSourceBase {
 public:
  template <size_t count>
  EventSource(std::string name, const char* description, const KTEventFieldType (&fields)[count])
      : EventSourceBase(std::move(name), description, {fields, fields + count}) {
    static_assert(count == sizeof...(Values), "one description for each value");
    static_assert(count <= 32, "an event class chooses its fields with 32 bits");
    size_t i = 0;
    (describeField(i++, typeOf<Values>(), sizeOf<Values>()), ...);
  }
  EventSource(std::string name, const char* description) requires(sizeof...(Values) == 0)
      : EventSourceBase(std::move(name), description, {}) {}

  void fire(Values... values) {
    if (active_) [[unlikely]]
      deliver(std::initializer_list<TraceValue>{TraceValue(values)...});
  }

 private:
  template <class T>
  static constexpr FieldType typeOf() {
    if (std::is_same_v<T, std::string_view> || std::is_same_v<T, char>) return FieldType::Text;
    if (std::is_same_v<T, bool>) return FieldType::Bool;
    if (std::is_floating_point_v<T>) return FieldType::Float;
    return std::is_integral_v<T> && std::is_signed_v<T> ? FieldType::Signed : FieldType::Unsigned;
  }
  template <class T>
  static constexpr size_t sizeOf() {
    return TraceValue::isData<T> ? 0 : sizeof(T);
  }
};

}  // namespace kt
