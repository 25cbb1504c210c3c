// The log of debug calls. Debuggers get a wrapper around a target's debug view, which logs every call.
// Objects that are passed in such calls get wrappers, too. --kumo-log enables the log, and so does
// KT_ENABLE_KUMO_LOG in the environment: set it to 1, or to the file of a LogFilter.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "components/view/interface.h"
#include "debug/kumo/xml_log.h"

namespace kumo {

/// The name of a call in the log, and its name in parameter files.
struct Method {
  Method(const char* name) : name(name), id(name) {}
  Method(const char* name, const char* id) : name(name), id(id) {}
  const char* name;
  const char* id;
};

/// Chooses the calls whose values the log shows: all, unless a parameter file excludes some. Each line of the
/// file is the name of a method to exclude, "fromCallNo=N" or "toCallNo=N".
class LogFilter {
 public:
  LogFilter() = default;
  explicit LogFilter(const std::string& parameterFile);
  bool passes(const Method& method, uint32_t call) const;

 private:
  std::set<std::string, std::less<>> leftOut_;
  uint32_t firstCall_ = 0, lastCall_ = 0;
};

/// Returns a debug view that logs the calls to a target in the file "NAME-PROCESS.xml".
std::unique_ptr<eslapi::KUMO> makeCallLog(eslapi::KUMO& target, const std::string& name,
                                          const LogFilter& filter = {});

// Wrappers for values that can't be logged by their type alone.

/// An object, which is logged as its address.
template <class T>
struct Pointer {
  T* const* object;
};
/// A text with a length. It needn't end with a zero.
struct Characters {
  const char* text;
  const uint32_t* count;
};
/// A list that the target fills. Nothing is known about its items if the call fails or returns no count.
template <class T>
struct Filled {
  const T* items;
  uint32_t desired;
  const uint32_t* actual;
  const char* itemName;
  uint32_t unit = 1;  // items in each unit that `actual` counts
};
/// A list with `unit` items for each line of a cache. `unit` is 0 if the length of the lines isn't known yet.
template <class T>
struct CacheLines {
  const T* items;
  uint32_t desired;
  const uint32_t* actual;
  uint32_t unit;
  const char* itemName;
};
/// A list that the caller provides.
template <class T>
struct Given {
  const T* items;
  size_t count;
  const char* itemName;
  eslapi::Show show = eslapi::Show::Plain;
};

/// Shared by all parts of one log. Calls can come from any thread, and can be nested.
class CallRecorder {
 public:
  CallRecorder(const std::string& name, const LogFilter& filter) : file(name), filter_(filter) {}

  /// Makes the call and logs it with its result and its arguments, given as names and values. The values are
  /// read after the call has returned.
  template <class Call, class... Arguments>
  std::invoke_result_t<Call> log(const Method& method, const void* disassembler, Call call,
                                 const Arguments&... arguments);

  /// Whether the log shows the values of a call, or of the next one if no number is given.
  bool wants(const Method& method, std::optional<uint32_t> call = {}) const {
    return filter_.passes(method, call.value_or(file.lastCall() + 1));
  }

  std::mutex mutex;  // guards the file, but isn't held during calls
  XmlLog file;

 private:
  void put(bool) {}
  template <class Value, class... Rest>
  void put(bool succeeded, const char* name, const Value& value, const Rest&... rest) {
    putArgument(name, value, succeeded);
    put(succeeded, rest...);
  }
  void putArgument(const std::string& name, const char* text, bool) {
    text ? file.putText(name, text) : file.putNull(name);
  }
  template <class T>
  void putArgument(const std::string& name, const Pointer<T>& pointer, bool) {
    file.putPointer(name, *pointer.object);
  }
  void putArgument(const std::string& name, const Characters& characters, bool) {
    if (!characters.text) return file.putNull(name);
    const std::string_view text(characters.text, *characters.count);
    file.putText(name, text.substr(0, text.find('\0')));
  }
  template <class T>
  void putArgument(const std::string& name, const Given<T>& list, bool) {
    file.putList(name, list.items, list.count, list.itemName, list.show);
  }
  template <class T>
  void putArgument(const std::string& name, const Filled<T>& list, bool succeeded);
  template <class T>
  void putArgument(const std::string& name, const CacheLines<T>& lines, bool succeeded) {
    if (lines.unit == 0) return file.putText(name, "unknown ChacheInfo");
    const size_t count = succeeded && lines.actual ? std::min(lines.desired, *lines.actual) : 0;
    if (lines.actual) file.putList(name, lines.items, count * lines.unit, lines.itemName);
  }
  template <class T>
  void putArgument(const std::string& name, const T& value, bool) {
    if constexpr (std::is_pointer_v<T>) {
      value ? file.put(name, *value) : file.putNull(name);
    } else {
      file.put(name, value);
    }
  }

  const LogFilter filter_;
};

template <class T>
void CallRecorder::putArgument(const std::string& name, const Filled<T>& list, bool succeeded) {
  constexpr auto show = std::is_same_v<T, uint8_t> ? eslapi::Show::Hex : eslapi::Show::Plain;
  if (!list.actual) return file.putList(name, list.items, 0, list.itemName);
  const bool isCut = list.desired < *list.actual;
  const size_t count = succeeded ? size_t{std::min(list.desired, *list.actual)} * list.unit : 0;
  file.putList(name + (isCut ? "[desiredNumber]" : "[actualNumber]"), list.items, count, list.itemName, show);
}

template <class Call, class... Arguments>
std::invoke_result_t<Call> CallRecorder::log(const Method& method, const void* disassembler, Call call,
                                             const Arguments&... arguments) {
  using Result = std::invoke_result_t<Call>;
  std::unique_lock lock(mutex);
  const uint32_t number = file.beginCall(method.name, disassembler);
  lock.unlock();
  const auto finish = [&](bool succeeded, const auto&... result) {
    lock.lock();
    file.callReturned(number, method.name);
    if (wants(method, number)) {
      put(succeeded, arguments...);
      put(succeeded, result...);
    }
    file.endCall();
  };
  if constexpr (std::is_void_v<Result>) {
    call();
    finish(true);
  } else {
    const Result result = call();
    bool succeeded = true;
    if constexpr (std::is_same_v<Result, eslapi::KUMOReturn_t>) succeeded = result == eslapi::KUMO_STATUS_OK;
    if constexpr (std::is_base_of_v<eslapi::KUInterface, std::remove_pointer_t<Result>>) {
      finish(succeeded);
    } else {
      finish(succeeded, "return", result);
    }
    return result;
  }
}

/// Wrappers for one target's callback objects and disassemblers, kept until the log ends.
class Wrappers {
 public:
  explicit Wrappers(CallRecorder& recorder) : recorder_(recorder) {}

  /// The wrapper of an object: always the same one, until forget().
  eslapi::KUMOCallbackObj* find(eslapi::KUMOCallbackObj* callbacks);
  eslapi::KUMOCallbackObj* forget(eslapi::KUMOCallbackObj* callbacks);
  eslapi::KUMODisassembler* find(eslapi::KUMODisassembler* disassembler);

 private:
  CallRecorder& recorder_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<eslapi::KUInterface>> all_;
  std::map<eslapi::KUMOCallbackObj*, eslapi::KUMOCallbackObj*> callbacks_;
  std::map<eslapi::KUMODisassembler*, eslapi::KUMODisassembler*> disassemblers_;
};

}  // namespace kumo
