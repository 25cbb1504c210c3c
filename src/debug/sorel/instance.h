// A Sorel instance: a named endpoint that offers functions to other instances and calls theirs.
//
//   SorelInstance instance(&connection, "component.board.uart0");
//   instance.registerFunction(
//       "uart_feed",
//       [&](const SorelIncomingRequest& request) {
//         uart.feed(request.getArg<std::string>("text"));
//         return SorelValue(uart.pending());
//       },
//       FunctionInfo{"Types a text.", {{"text", {"String", "What to type."}}}});
//
// A handler returns its result, if it has one, or throws a SorelErrorException. Any thread may use an
// instance, and create and destroy its own: it waits while the simulation thread does the work, handlers
// included. Only the simulation thread may use add-ons.
#pragma once

#include <unistd.h>

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <typeindex>
#include <vector>

#include "debug/sorel/function_info.h"
#include "debug/sorel/u64json.h"

namespace sorel {

class SorelInstance;

/// Anything that receives messages: an instance, a client's connection, a plug-in, the router.
class SorelInterface {
 public:
  virtual ~SorelInterface() = default;
  /// Takes one complete and well-formed message.
  virtual void sorelHandleMessage(WordSpan message) = 0;
  /// The instance that receives the messages, or null if it isn't in this program.
  virtual SorelInstance* localInstance() { return nullptr; }
};

/// The instance "framework.SimulationEngine".
constexpr uint64_t kEngineId = 1;

struct InstanceInfo {
  uint64_t instId = 0;
  std::string instName;

  static auto fields() {
    return kt::listOf(required("instId", &InstanceInfo::instId),
                      required("instName", &InstanceInfo::instName));
  }
};

/// A pointer to a C++ object, for code in the same process that was built with the same layout of the class.
struct CppInterfacePointer {
  uint64_t pointer = 0;
  std::string typeidName;
  uint64_t typeidHashCode = 0;
  uint64_t size = 0;
  uint64_t pid = static_cast<uint64_t>(getpid());

  template <class T>
  static CppInterfacePointer of(T* pointer) {
    return {reinterpret_cast<uintptr_t>(pointer), typeid(T).name(), typeid(T).hash_code(), sizeof(T)};
  }

  static auto fields() {
    using R = CppInterfacePointer;
    return kt::listOf(required("pointer", &R::pointer), required("typeidName", &R::typeidName),
                      required("typeidHashCode", &R::typeidHashCode), required("sizeof", &R::size),
                      required("pid", &R::pid));
  }
};

/// Connects an instance with all others: every message is passed on to the instance that it is addressed to.
class SorelConnectionInterface : public SorelInterface {
 public:
  virtual uint64_t registerChannel(std::shared_ptr<SorelInterface> channel) = 0;
  /// Also unregisters the instances behind the channel.
  virtual void unregisterChannel(uint64_t channelId) = 0;
  /// A name that is taken gets a number if `uniquify` is set. Otherwise, it is an error.
  virtual InstanceInfo registerInstance(std::string name, uint64_t channelId, bool uniquify) = 0;
  /// The channel that leads to an instance, or kNone if there is no such instance.
  virtual uint64_t channelOf(uint64_t instId) const = 0;
  /// The instance itself, or null if it isn't in this program.
  virtual SorelInstance* findLocal(uint64_t instId) const = 0;
  /// Calls `tell` once when the instance is unregistered. Returns false if there is no such instance.
  virtual bool whenRemoved(uint64_t instId, std::function<void()> tell) = 0;
};

/// A request or notification as its handler sees it.
class SorelIncomingRequest {
 public:
  SorelIncomingRequest(const Message& message, WordSpan words)
      : method(message.method), requestId(message.requestId), words(words), args_(message.args()) {}

  std::string_view method;
  uint64_t requestId;  // 0 for a notification
  WordSpan words;      // the whole message

  uint64_t getCallerInstId() const { return callerOf(requestId); }

  /// If there is no such argument, returns false and doesn't change the value.
  template <class T>
  bool getOptionalArg(std::string_view name, T& value) const {
    try {
      return args_.getOptional(name, value);
    } catch (SorelErrorTypeMismatch& mismatch) {
      mismatch.setCode(E_argument_type_mismatch);
      throw;
    }
  }
  template <class T>
  T getArg(std::string_view name) const {
    T value{};
    if (!getOptionalArg(name, value)) {
      SorelErrorUnknownMember missing(name);
      missing.setCode(E_missing_mandatory_argument);
      missing.setMessage("Missing mandatory argument.");
      throw missing;
    }
    return value;
  }
  template <class T>
  T getArg(std::string_view name, T otherwise) const {
    getOptionalArg(name, otherwise);
    return otherwise;
  }
  /// Reads all arguments at once, as the fields of a record.
  template <Record R>
  R getArgs() const {
    R record;
    const auto take = [&]<class M>(const Field<R, M>& field) {
      if (field.required)
        record.*field.member = getArg<M>(field.name);
      else
        getOptionalArg(field.name, record.*field.member);
    };
    R::fields()([&](const auto&... field) { (take(field), ...); });
    return record;
  }
  const ObjectReader& args() const { return args_; }

 private:
  ObjectReader args_;
};

/// A group of functions. SorelInstance::get() adds it to an instance.
class SorelAddOn {
 public:
  explicit SorelAddOn(SorelInstance& instance) : instance_(instance) {}
  virtual ~SorelAddOn() = default;
  SorelAddOn(const SorelAddOn&) = delete;

 protected:
  SorelInstance& instance_;
};

class SorelInstance {
 public:
  /// Empty if the answer is sent later, with respond(), or by another instance.
  using Answer = std::optional<SorelValue>;
  using Handler = std::function<Answer(const SorelIncomingRequest&)>;

  /// Without a connection, others can't reach the instance. The connection must outlive it.
  SorelInstance(SorelConnectionInterface* connection, std::string name, bool uniquify = false);
  ~SorelInstance();

  const InstanceInfo& info() const { return info_; }

  /// Adds functions and properties. It is called once, when the first request arrives.
  std::function<void()> describe;
  SorelValueMap properties;

  /// The description is only needed for functions that standardFunctionInfo() doesn't know.
  void registerFunction(std::string name, Handler handler, std::optional<FunctionInfo> info = {});
  /// For handlers without a result: callers get null.
  template <class Work>
  requires std::is_void_v<std::invoke_result_t<Work, const SorelIncomingRequest&>>
  void registerFunction(std::string name, Work work, std::optional<FunctionInfo> info = {}) {
    const Handler handler = [work](auto& request) { return work(request), SorelValue(); };
    registerFunction(std::move(name), handler, std::move(info));
  }
  void unregisterFunction(std::string_view name);

  /// Offers a host pointer to code in this process, as the function "instance_getCppInterface" + name.
  template <class T>
  void registerCppInterface(const std::string& name, T* pointer, const std::string& description) {
    registerCppInterface(name, CppInterfacePointer::of(pointer), description);
  }

  /// Calls a function of another instance and returns its result, or throws the error that it returned.
  template <class Result = SorelValue>
  Result call(uint64_t instId, std::string_view function, const Members& args = {}) {
    const Words response = callAndWait(instId, function, args);
    return SorelU64JsonReader(Message(response).result).read<Result>();
  }
  /// Calls the same function of several instances at once, each with its own arguments. Returns the results
  /// of those that answer in time and without an error.
  std::map<uint64_t, SorelValue> callAll(std::string_view function, const std::map<uint64_t, Members>& calls,
                                         std::chrono::milliseconds patience);
  /// Calls a function without waiting for it. There is no answer.
  void notify(uint64_t instId, std::string_view function, const Members& args = {});
  void respond(uint64_t requestId, const SorelValue& result);
  SorelConnectionInterface* connection() const { return connection_; }

  /// The instance's add-on of this type. The first call creates it.
  template <class AddOn>
  AddOn& get() {
    for (auto& [type, addOn] : addOns_) {
      if (type == typeid(AddOn)) return static_cast<AddOn&>(*addOn);
    }
    auto made = std::make_unique<AddOn>(*this);
    AddOn& addOn = *made;
    addOns_.emplace_back(typeid(AddOn), std::move(made));
    return addOn;
  }

 private:
  class MessageReceiver;
  struct Function {
    Handler handler;
    std::shared_ptr<const FunctionInfo> info;  // null if standardFunctionInfo() has it
  };

  void receive(WordSpan message);
  void offerOwnFunctions();
  void registerCppInterface(const std::string& name, const CppInterfacePointer& record,
                            const std::string& description);
  void handleRequest(const Message& message, WordSpan words);
  void send(WordSpan message) const;
  class Call;
  Words callAndWait(uint64_t instId, std::string_view function, const Members& args);
  FunctionInfo functionInfo(std::string_view name) const;
  void refuseUnknownArguments(const SorelIncomingRequest& request) const;
  bool supportsFunctions(const SorelIncomingRequest& request) const;
  void registerProxyFunction(const SorelIncomingRequest& request);
  void unregisterProxyFunction(const SorelIncomingRequest& request);
  void endAddOns();

  SorelConnectionInterface* connection_;
  uint64_t channelId_ = kNone;
  InstanceInfo info_;
  bool offersOwnFunctions_ = false;  // only when needed: most instances are never called
  std::map<std::string, Function, std::less<>> functions_;
  std::set<std::string> proxies_;      // functions that another instance implements
  std::map<uint64_t, Words> pending_;  // answers by request id; empty until they arrive
  uint32_t callCount_ = 0;
  bool wasInterrupted_ = false;  // the end of the run interrupted a call; its answer may still arrive
  std::vector<std::pair<std::type_index, std::unique_ptr<SorelAddOn>>> addOns_;
};

/// Print one line about an instance or a connection on standard output.
void sorelLogError(std::string_view source, std::string_view text);
void sorelLogWarning(std::string_view source, std::string_view text);
void sorelLogInfo(std::string_view source, std::string_view text);

}  // namespace sorel
