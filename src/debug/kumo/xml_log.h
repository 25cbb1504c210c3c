// The file of a call log, with an element for each call. It is a complete XML document at any time, even
// after a crash.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "components/view/records.h"
#include "foundations/file_descriptor.h"

namespace kumo {

class XmlLog {
 public:
  /// Writes the file "NAME-PROCESS.xml" in the current directory. After an error, which is reported once,
  /// nothing more is logged.
  explicit XmlLog(const std::string& name);
  ~XmlLog() { save(); }

  uint32_t lastCall() const { return lastCall_; }

  // The steps of a call. If other calls are logged between its beginning and its return, it has two elements.

  /// Returns the call's number.
  uint32_t beginCall(const std::string& name, const void* disassembler = nullptr);
  void callReturned(uint32_t number, const std::string& name);
  void endCall();

  // Values within a call.

  /// Writes a number, a text or a record.
  template <class T>
  void put(std::string_view name, const T& value, eslapi::Show show = eslapi::Show::Plain);
  /// Writes a list. `itemName` is the name of its elements.
  template <class T>
  void putList(std::string_view name, const T* items, size_t count, const char* itemName,
               eslapi::Show show = eslapi::Show::Plain);
  void putText(std::string_view name, std::string_view text);
  void putPointer(std::string_view name, const void* pointer);
  void putNull(std::string_view name) { leaf(name, "NULL"); }

  /// The names that the target has reported, by number. The log shows them together with the numbers.
  std::map<uint32_t, std::string> registers, memorySpaces;

 private:
  using Clock = std::chrono::steady_clock;

  void open(std::string_view name);
  void close();
  void leaf(std::string_view name, std::string_view text);
  void comment(const std::string& text);
  std::string elapsedTime() const;
  void save();
  void giveUp(const char* action, int error);

  void putNumber(std::string_view name, uint64_t value, eslapi::Show show, size_t size);
  static std::string hex(uint64_t value, int digits);
  static std::string valueName(uint32_t value, std::span<const std::string_view> names,
                               std::string_view unknown);
  static std::string bits(uint64_t value, const char* prefix, std::initializer_list<std::string_view> names);
  /// The name of a record's element: that of the register or group that it describes, or else `otherwise`.
  std::string elementName(std::string_view otherwise, const eslapi::KUMORegValue_t& value) const;
  template <class T>
  std::string elementName(std::string_view otherwise, const T& value) const;

  kt::FileDescriptor file_;
  std::string pending_;  // not yet in the file
  uint64_t end_ = 0;     // of the file's content, without the closing tags
  uint64_t size_ = 0;
  std::vector<std::string> open_;  // elements, starting with the root

  const Clock::time_point start_ = Clock::now();
  std::atomic<uint32_t> lastCall_ = 0;
  uint32_t openCall_ = 0;
  std::string openName_;
};

// ---- Forms of values

template <class T>
std::string XmlLog::elementName(std::string_view otherwise, const T& value) const {
  if constexpr (std::is_same_v<T, eslapi::KUMORegDesc_t> || std::is_same_v<T, eslapi::KUMORegGroup_t>) {
    return value.name.str();
  } else {
    return std::string(otherwise);
  }
}

template <class T>
void XmlLog::put(std::string_view name, const T& value, eslapi::Show show) {
  using namespace eslapi;
  if constexpr (RecordType<T>) {
    open(elementName(name, value));
    forEachField(value, [&](const auto& field, const auto& member) {
      if constexpr (std::is_same_v<std::remove_cvref_t<decltype(member)>, KUMORegSymbols_t>) {
        if (!field.present(value)) return putText(field.name, "Register is not of type KUMO_REGTYPE_SYMBOL");
        open(field.name);
        put("numSymbols", member.numSymbols);
        if (!member.symbols) putNull("Symbols");
        close();
      } else {
        if (field.show != Show::Hidden) put(field.name, member, field.show);
        if constexpr (std::is_same_v<T, KUMOAddress_t>) {
          if (field.name != "spaceId") return;
          const auto space = memorySpaces.find(value.spaceId);
          putText("spaceName", space == memorySpaces.end() ? "unknown memSpaceInfo" : space->second);
        }
      }
    });
    close();
  } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
    putText(name, value);
  } else if constexpr (std::is_same_v<T, std::array<uint8_t, 16>>) {
    std::string text;
    for (size_t i = value.size(); i-- > 0;) text += hex(value[i], 2).substr(2) + (i % 4 ? "" : " ");
    leaf(name, text);
  } else if constexpr (requires { value.size(); }) {
    putList(name, value.data(), value.size(), "value");
  } else if constexpr (std::is_enum_v<T>) {
    const auto names = namesOf(value);
    const bool isUserDefined = std::is_same_v<T, KUMOBptType_t> && uint32_t{value} == KUMO_BPT_USER_DEFINED;
    putText(name, isUserDefined ? "KUMO_BPT_USER_DEFINED" : valueName(value, names, unknownOf(value)));
  } else if constexpr (std::is_same_v<T, bool>) {
    putNumber(name, value, show == Show::Plain ? Show::Bool : show, 1);
  } else {
    putNumber(name, static_cast<uint64_t>(value), show, sizeof value);
  }
}

template <class T>
void XmlLog::putList(std::string_view name, const T* items, size_t count, const char* itemName,
                     eslapi::Show show) {
  open(name);
  if (!items) putNull(itemName);
  for (size_t i = 0; items && i < count; ++i) put(itemName, items[i], show);
  close();
}

}  // namespace kumo
