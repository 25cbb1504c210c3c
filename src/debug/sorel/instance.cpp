#include "debug/sorel/instance.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <utility>

#include "debug/sorel/json_text.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "foundations/text.h"

namespace sorel {

namespace {

/// Marks the ids of calls with a time limit: their answers may arrive too late.
constexpr uint64_t kMayBeLate = 0x80000000;

/// Only the simulation thread may use other instances and what they offer.
template <class Work>
void onSimulationThread(const Work& work) {
  if (!kt::TaskQueue::instance().run(std::cref(work)))
    throw SorelErrorException(E_operation_interrupted, "The simulation is ending.");
}

}  // namespace

/// Receives the messages to an instance. Once the run has ended, other threads can't unregister their
/// instances, but may destroy them at any moment: these get no more messages.
class SorelInstance::MessageReceiver final : public SorelInterface {
 public:
  explicit MessageReceiver(SorelInstance& instance) : instance_(instance) {}
  void sorelHandleMessage(WordSpan message) override {
    if (!isOtherThreads_ || kt::TaskQueue::instance().takesCalls()) return instance_.receive(message);
    if (kindOf(message) == MessageKind::Request)
      fail(E_unknown_instance_id, "The instance no longer exists.");
  }
  SorelInstance* localInstance() override { return &instance_; }

 private:
  SorelInstance& instance_;
  const bool isOtherThreads_ = !kt::TaskQueue::instance().runsAtOnce();
};

SorelInstance::SorelInstance(SorelConnectionInterface* connection, std::string name, bool uniquify)
    : connection_(connection), info_{0, std::move(name)} {
  if (!connection_) return;
  const auto receiver = std::make_shared<MessageReceiver>(*this);
  onSimulationThread([&] {
    channelId_ = connection_->registerChannel(receiver);
    try {
      info_ = connection_->registerInstance(info_.instName, channelId_, uniquify);
    } catch (...) {
      connection_->unregisterChannel(channelId_);
      throw;
    }
  });
}

SorelInstance::~SorelInstance() {
  if (connection_) {
    kt::TaskQueue::instance().run([this] {
      connection_->unregisterChannel(channelId_);
      endAddOns();
    });
  }
  endAddOns();
}

/// The last ones go first, because they use the earlier ones.
void SorelInstance::endAddOns() {
  while (!addOns_.empty()) addOns_.pop_back();
}

// --- Functions ---

void SorelInstance::offerOwnFunctions() {
  if (std::exchange(offersOwnFunctions_, true)) return;
  properties["instName"] = info_.instName;
  properties["instId"] = info_.instId;
  registerFunction("instance_getProperties", [this](auto&) { return SorelValue(properties); });
  registerFunction("instance_ping", [](auto& request) { return request.getArg("payload", SorelValue()); });
  registerFunction("instance_getFunctionInfo", [this](auto& request) {
    const std::string prefix = request.getArg("prefix", std::string());
    std::map<std::string, FunctionInfo> infos;
    for (const auto& [name, function] : functions_) {
      if (name.starts_with(prefix)) infos[name] = functionInfo(name);
    }
    return SorelValue(infos);
  });
  registerFunction("instance_checkFunctionSupport",
                   [this](auto& request) { return SorelValue(supportsFunctions(request)); });
  registerFunction("instance_registerProxyFunction",
                   [this](auto& request) { registerProxyFunction(request); });
  registerFunction("instance_unregisterProxyFunction",
                   [this](auto& request) { unregisterProxyFunction(request); });
  registerCppInterface("SorelInstance", this,
                       "Get a host pointer to the C++ sorel::SorelInstance implementing an instance.");
}

void SorelInstance::registerFunction(std::string name, Handler handler, std::optional<FunctionInfo> info) {
  const auto shared = info ? std::make_shared<const FunctionInfo>(std::move(*info)) : nullptr;
  onSimulationThread([&] {
    offerOwnFunctions();
    if (functions_.try_emplace(name, Function{std::move(handler), shared}).second) return;
    throw SorelInternalError("SorelFunctionDecoder::registerFunction(" + name +
                             "): function is already registered");
  });
}

void SorelInstance::registerCppInterface(const std::string& name, const CppInterfacePointer& record,
                                         const std::string& description) {
  FunctionInfo info = standardFunctionInfo("instance_getCppInterface");
  info.description = description + " " + info.description;
  registerFunction(
      "instance_getCppInterface" + name, [record](auto&) { return SorelValue(record); }, std::move(info));
}

void SorelInstance::unregisterFunction(std::string_view name) {
  onSimulationThread([&] {
    const auto found = functions_.find(name);
    if (found == functions_.end()) {
      throw SorelInternalError("SorelFunctionDecoder::unregisterFunction(" + std::string(name) +
                               "): No function by that name registered");
    }
    functions_.erase(found);
  });
}

FunctionInfo SorelInstance::functionInfo(std::string_view name) const {
  const auto found = functions_.find(name);
  return found != functions_.end() && found->second.info ? *found->second.info : standardFunctionInfo(name);
}

void SorelInstance::receive(WordSpan words) {
  const Message message(words);
  if (message.kind != MessageKind::Response) return handleRequest(message, words);
  const auto call = pending_.find(message.requestId);
  if (call != pending_.end()) {
    call->second.assign(words.begin(), words.end());
  } else if (!(message.requestId & kMayBeLate) && !wasInterrupted_) {
    sorelLogWarning(
        info_.instName,
        kt::formatText(
            "SorelPendingRequestSet: Received response with request id 0x%016llx but no such request is waiting for a response (numPendingRequests=%zu).\n",
            static_cast<unsigned long long>(message.requestId), pending_.size()));
  }
}

void SorelInstance::handleRequest(const Message& message, WordSpan words) {
  const bool isRequest = message.kind == MessageKind::Request;
  const auto fail = [&](int32_t code, const std::string& text, const std::string& data) {
    if (isRequest) {
      const SorelValue value = data.empty() ? SorelValue() : SorelU64JsonReader(parseJson(data)).readValue();
      send(makeErrorResponse(message.requestId, code, text, value));
    } else {
      const std::string reason = data.empty() ? text : text + " " + data;
      sorelLogError(info_.instName,
                    std::string(message.method) + " returned " + errorCodeText(code) + ": " + reason + "\n");
    }
  };
  try {
    offerOwnFunctions();
    if (describe) std::exchange(describe, nullptr)();
    const auto found = functions_.find(message.method);
    if (found == functions_.end() && !isRequest) {
      return sorelLogError(info_.instName,
                           "SorelFunctionDecoder::sorelHandleRequest(): notification '" +
                               std::string(message.method) +
                               "' not supported by instance instId=" + std::to_string(message.instId) + "\n");
    }
    if (found == functions_.end()) {
      throw SorelErrorException(E_function_not_supported_by_instance,
                                "instance does not support this function");
    }
    const Handler handler = found->second.handler;  // the function may unregister itself
    const SorelIncomingRequest request(message, words);
    static const bool strict = kt::environmentNumber("SOREL_CHECK_UNSUPPORTED_ARGUMENTS") != 0;
    if (strict) refuseUnknownArguments(request);
    const Answer answer = handler(request);
    if (answer && isRequest) respond(message.requestId, *answer);
  } catch (const SorelErrorException& error) {
    fail(error.getCode(), error.getMessage(), error.getData());
  } catch (const std::exception& error) {
    fail(E_internal_error, error.what(), "");
  } catch (...) {
    fail(E_internal_error, "unknown exception", "");
  }
}

void SorelInstance::refuseUnknownArguments(const SorelIncomingRequest& request) const {
  const FunctionInfo info = functionInfo(request.method);
  request.args().forEach([&](std::string_view name, const SorelU64JsonReader&) {
    if (name == "instId" || info.args.contains(name)) return;
    SorelErrorUnknownMember unknown(name);
    unknown.setCode(E_unsupported_argument_name);
    unknown.setMessage("Unsupported argument");
    throw unknown;
  });
}

namespace {
struct FunctionSupportRequest {
  std::string name;
  std::vector<std::string> args;
  static auto fields() {
    return kt::listOf(required("name", &FunctionSupportRequest::name),
                      optional("args", &FunctionSupportRequest::args));
  }
};
}  // namespace

bool SorelInstance::supportsFunctions(const SorelIncomingRequest& request) const {
  for (const auto& [name, args] : request.getArg<std::vector<FunctionSupportRequest>>("functions")) {
    if (!functions_.contains(name)) return false;
    const FunctionInfo info = functionInfo(name);
    for (const std::string& arg : args) {
      if (!info.args.contains(arg)) return false;
    }
  }
  return true;
}

// --- Functions that another instance serves ---

void SorelInstance::registerProxyFunction(const SorelIncomingRequest& request) {
  const auto name = request.getArg<std::string>("name");
  const uint64_t target = request.getArg("targetInstId", request.getCallerInstId());
  if (functions_.contains(name)) {
    throw SorelErrorException(E_function_already_registered,
                              "function was already registered, either as a proxy or a non-proxy function");
  }
  std::map<std::string, FunctionInfo> infos;
  try {
    infos = call<std::map<std::string, FunctionInfo>>(target, "instance_getFunctionInfo", {{"prefix", name}});
  } catch (const SorelErrorException&) {
    throw SorelErrorException(E_unknown_function_name, "error getting function info for proxy function");
  }
  if (!infos.contains(name)) {
    throw SorelErrorException(E_unknown_function_name,
                              "proxy function " + name + " not known in target instance");
  }
  // The target answers the caller itself, because the request's id stays the same.
  const auto forward = [this, target](const SorelIncomingRequest& call) -> Answer {
    send(retargetRequest(call.words, target));
    return std::nullopt;
  };
  registerFunction(name, forward, std::move(infos[name]));
  proxies_.insert(name);
}

void SorelInstance::unregisterProxyFunction(const SorelIncomingRequest& request) {
  const auto name = request.getArg<std::string>("name");
  if (proxies_.erase(name) == 0) {
    throw SorelErrorException(E_unknown_function_name,
                              "function was not previously registered as proxy function");
  }
  unregisterFunction(name);
}

// --- Calls ---

void SorelInstance::send(WordSpan message) const {
  if (connection_) connection_->sorelHandleMessage(message);
}

void SorelInstance::respond(uint64_t requestId, const SorelValue& result) {
  onSimulationThread([&] { send(makeResponse(requestId, result)); });
}

void SorelInstance::notify(uint64_t instId, std::string_view function, const Members& args) {
  onSimulationThread([&] { send(makeRequest(function, instId, args, true)); });
}

/// A call that waits for its answer. An answer that arrives after its destruction is dropped.
class SorelInstance::Call {
 public:
  Call(SorelInstance& caller, uint64_t instId, std::string_view function, const Members& args,
       uint64_t mark = 0)
      : Call(caller, mark) {
    if (!caller.connection_) throw SorelErrorException(E_not_connected, "This instance is not connected.");
    caller.send(makeRequest(function, instId, args, false, id_));
  }
  Call(const Call&) = delete;
  ~Call() { caller_.pending_.erase(id_); }

  Words& response() const { return caller_.pending_.at(id_); }

 private:
  Call(SorelInstance& caller, uint64_t mark)
      : caller_(caller), id_(caller.info_.instId << 32 | ++caller.callCount_ | mark) {
    caller.pending_[id_];
  }

  SorelInstance& caller_;
  const uint64_t id_;
};

std::map<uint64_t, SorelValue> SorelInstance::callAll(std::string_view function,
                                                      const std::map<uint64_t, Members>& calls,
                                                      std::chrono::milliseconds patience) {
  std::map<uint64_t, SorelValue> results;
  onSimulationThread([&] {
    std::map<uint64_t, Call> running;
    for (const auto& [instId, args] : calls) {
      try {
        running.try_emplace(instId, *this, instId, function, args, kMayBeLate);
      } catch (const SorelErrorException&) {  // the instance refused the message
      }
    }
    const auto isAnswered = [](const auto& call) { return !call.second.response().empty(); };
    kt::TaskQueue::instance().serveUntil([&] { return std::ranges::all_of(running, isAnswered); },
                                         std::chrono::steady_clock::now() + patience);
    for (const auto& [instId, call] : running) {
      if (call.response().empty()) continue;
      const Message answer(call.response());
      if (answer.errorCode == E_ok) results[instId] = SorelU64JsonReader(answer.result).readValue();
    }
  });
  return results;
}

Words SorelInstance::callAndWait(uint64_t instId, std::string_view function, const Members& args) {
  Words response;
  onSimulationThread([&] {
    const Call call(*this, instId, function, args);
    if (call.response().empty())
      kt::TaskQueue::instance().serveUntil([&] { return !call.response().empty(); });
    response = std::move(call.response());
    wasInterrupted_ |= response.empty();
  });
  if (response.empty()) throw SorelErrorException(E_operation_interrupted, "The simulation is ending.");
  const Message answer(response);
  if (answer.errorCode == E_ok) return response;
  SorelU64JsonReader error(answer.result);
  const auto text = error.read<std::string>();
  throw SorelErrorException(answer.errorCode, text,
                            error.atEnd() ? "" : printJson(error.rest(), JsonFormat::Compact));
}

// --- Log ---

namespace {
void log(const char* kind, std::string_view source, std::string_view text) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  std::printf("%s: %.*s %.*s", kind, static_cast<int>(source.size()), source.data(),
              static_cast<int>(text.size()), text.data());
  std::fflush(stdout);  // a log file would otherwise show what is wrong with a client only when the run ends
}
}  // namespace

void sorelLogError(std::string_view source, std::string_view text) { log("sorelLogError", source, text); }
void sorelLogWarning(std::string_view source, std::string_view text) { log("sorelLogWarning", source, text); }
void sorelLogInfo(std::string_view source, std::string_view text) { log("sorelLogInfo", source, text); }

}  // namespace sorel
