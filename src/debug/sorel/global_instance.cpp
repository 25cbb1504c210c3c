#include "debug/sorel/global_instance.h"

#include <algorithm>
#include <cstdio>

#include "debug/sorel/json_text.h"
#include "debug/sorel/plugin_library.h"
#include "debug/sorel/transport/service_client.h"
#include "debug/sorel/transport/tcp_server.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"
#include "foundations/text.h"
#include "foundations/version.h"

namespace sorel {

namespace {

constexpr const char* kName = "framework.GlobalInstance";
constexpr const char* kEngineName = "framework.SimulationEngine";  // always has the same id
constexpr std::chrono::seconds kPatience{1};  // for the answers of all instances together
constexpr size_t kUnusedIds = 1000;  // ids that stay unused: answers to their last owners may still arrive
constexpr int kDeepest = 30;         // nested calls: endless ones would overflow the stack

uint16_t portOf(const SorelIncomingRequest& request, const char* argument, const char* complaint) {
  const auto port = request.getArg<uint64_t>(argument);
  if (port > UINT16_MAX) fail(E_data_size_error, complaint);
  return static_cast<uint16_t>(port);
}

}  // namespace

SorelGlobalInstance::SorelGlobalInstance()
    : logLevel_(kt::environmentNumber("SOREL_GLOBAL_INSTANCE_LOG_MESSAGES")) {
  instance_ = std::make_unique<SorelInstance>(this, kName);
  instances_.resize(2);
  instance_->properties["version"] = kt::kProductVersion;
  instance_->properties["componentName"] = "SorelGlobalInstance";
  instance_->properties["pid"] = uint64_t(getpid());

  auto& events = instance_->get<SorelInstanceEvent>();
  registryChanged_ = &events.addEventSource(
      {.name = "SOREL_INSTANCE_REGISTRY_CHANGED",
       .description = "This event is generated whenever the list of registered instances changed.",
       .fieldInfos = {
           {"EVENT", "string", 0, "Event which happened. Must be one of \"added\" or \"removed\"."},
           {"INST_ID", "uint", 8, "Instance id of the instance which was just added/removed."},
           {"INST_NAME", "string", 1, "Instance name of the instance which was just added/removed."}}});
  shutdownEnter_ = &events.addEventSource(
      {.name = "SOREL_SHUTDOWN_ENTER",
       .description =
           "This event is generated when the Sorel system is about to be shut down. This represents the last opportunity for instances to make calls to other remaining instances."});
  shutdownLeave_ = &events.addEventSource(
      {.name = "SOREL_SHUTDOWN_LEAVE",
       .description =
           "This event is generated when the Sorel system shut down is complete in the sense that from now on no instance should talk to any other instance. Instances can consider themselves unregistered from the instance registry upon receiving this event."});
  registerFunctions();
}

void SorelGlobalInstance::announceShutdown() {
  const uint64_t time = simulationTime();
  for (SorelEventSource** event : {&shutdownEnter_, &shutdownLeave_})
    if (SorelEventSource* source = std::exchange(*event, nullptr)) source->fire(time, kNone, {});
}

SorelGlobalInstance::~SorelGlobalInstance() {
  announceShutdown();
  tcpServer_.reset();
  serviceClient_.reset();
  kt::TaskQueue::instance().withdraw(static_cast<SorelConnectionInterface*>(this));
  registryChanged_ = nullptr;
  instance_.reset();
}

// --- Messages ---

void SorelGlobalInstance::sorelHandleMessage(WordSpan message) {
  if (logLevel_ != 0) logMessage(message);
  const uint64_t instId = receiverOf(message);
  if (isRegistered(instId)) {
    // Each client is counted separately: many may call at a time, but endless calls return to the same ones.
    const auto kind = kindOf(message);
    int& nesting = nesting_[kind == MessageKind::Request ? callerOf(message[1]) : instId];
    if (nesting >= kDeepest && kind != MessageKind::Response)
      fail(E_internal_error, "The calls lead to each other endlessly.");
    const auto target = channels_[instances_[instId].channelId].interface;  // it may be removed meanwhile
    const std::unique_ptr<int, void (*)(int*)> guard(&++nesting, [](int* count) { --*count; });
    return target->sorelHandleMessage(message);
  }
  sorelLogError(kName, "SorelGlobalInstance::sorelHandleMessage(): unknown instance id " +
                           std::to_string(instId) + "\n");
  const uint64_t requestId = message[1];
  if (kindOf(message) == MessageKind::Request && isRegistered(callerOf(requestId))) {
    sorelHandleMessage(makeErrorResponse(
        requestId, E_unknown_instance_id,
        "unknown instance id in sorelHandleMessage(), instance id not registered in instance registry"));
  }
}

uint64_t SorelGlobalInstance::registerChannel(std::shared_ptr<SorelInterface> channel,
                                              std::string pluginPath) {
  if (freeChannelIds_.empty()) {
    freeChannelIds_.push_back(channels_.size());
    channels_.emplace_back();
  }
  const uint64_t id = freeChannelIds_.back();
  freeChannelIds_.pop_back();
  channels_[id] = {std::move(channel), std::move(pluginPath)};
  return id;
}

void SorelGlobalInstance::unregisterChannel(uint64_t channelId) {
  if (channelId >= channels_.size() || !channels_[channelId].interface)
    fail(E_index_out_of_range, "Invalid channelId");
  while (!channels_[channelId].instIds.empty()) unregisterInstance(channels_[channelId].instIds.front());
  channels_[channelId] = {};
  freeChannelIds_.push_back(channelId);
}

// --- Instances ---

InstanceInfo SorelGlobalInstance::registerInstance(std::string name, uint64_t channelId, bool uniquify) {
  if (instIds_.contains(name)) {
    if (!uniquify) {
      fail(E_instance_already_registered, "instance \"" + name + "\" already registered and uniquify=false");
    }
    uint64_t number = 1;
    while (instIds_.contains(name + "_" + std::to_string(number))) ++number;
    name += "_" + std::to_string(number);
  }
  uint64_t instId = kEngineId;
  if (name != kEngineName) {
    if (freeInstIds_.size() > kUnusedIds) {
      instId = freeInstIds_.front();
      freeInstIds_.pop_front();
    } else {
      instId = instances_.size();
      instances_.emplace_back();
    }
  }
  instances_[instId] = {name, channelId, std::exchange(channels_[channelId].pluginPath, {}), {}};
  channels_[channelId].instIds.push_back(instId);
  instIds_[name] = instId;
  if (logLevel_ != 0) {
    std::printf("SorelGlobalInstance: registered new instance '%s' with instId=%llu\n", name.c_str(),
                static_cast<unsigned long long>(instId));
  }
  fireRegistryChanged("added", instId, name);
  return {instId, name};
}

void SorelGlobalInstance::unregisterInstance(uint64_t instId) {
  if (logLevel_ != 0) {
    std::printf("SorelGlobalInstance:unregisterInstanceAndGenerateEvent entered with aInstId=%llu\n",
                static_cast<unsigned long long>(instId));
  }
  const InstanceEntry entry = std::exchange(instances_[instId], {});
  instIds_.erase(entry.instName);
  std::erase(channels_[entry.channelId].instIds, instId);
  if (instId > kEngineId) freeInstIds_.push_back(instId);
  for (const auto& tell : entry.onRemoved) tell();
  fireRegistryChanged("removed", instId, entry.instName);
  if (logLevel_ != 0) std::puts("SorelGlobalInstance:unregisterInstanceAndGenerateEvent exit");
}

bool SorelGlobalInstance::whenRemoved(uint64_t instId, std::function<void()> tell) {
  if (!isRegistered(instId)) return false;
  instances_[instId].onRemoved.push_back(std::move(tell));
  return true;
}

uint64_t SorelGlobalInstance::simulationTime() {
  if (!isRegistered(kEngineId)) return 0;
  try {
    return instance_->call<SimulationTimeObject>(kEngineId, "simulationTime_get").ticks;
  } catch (const SorelErrorException&) {
    return 0;
  }
}

void SorelGlobalInstance::fireRegistryChanged(const char* event, uint64_t instId, const std::string& name) {
  if (!registryChanged_ || !registryChanged_->hasStreams()) return;
  registryChanged_->fire(simulationTime(), kNone,
                         {{"EVENT", event}, {"INST_ID", instId}, {"INST_NAME", name}});
}

template <class Selection>
std::vector<InstanceInfo> SorelGlobalInstance::listInstances(Selection selection) const {
  std::vector<InstanceInfo> infos;
  for (uint64_t instId = 0; instId < instances_.size(); ++instId) {
    if (isRegistered(instId) && selection(instances_[instId]))
      infos.push_back({instId, instances_[instId].instName});
  }
  return infos;
}

// --- Functions ---

void SorelGlobalInstance::registerFunctions() {
  SorelInstance& global = *instance_;
  global.registerFunction("instanceRegistry_registerInstance",
                          [this](auto& request) { return registerInstance(request); });
  global.registerFunction("instanceRegistry_unregisterInstance",
                          [this](auto& request) { return unregisterInstance(request); });
  global.registerFunction("instanceRegistry_getList", [this](auto& request) {
    const std::string prefix = request.getArg("prefix", std::string());
    return SorelValue(
        listInstances([&](auto& entry) { return kt::isSameOrChildName(entry.instName, prefix); }));
  });
  global.registerFunction("instanceRegistry_getInstanceInfoByInstId", [this](auto& request) {
    const auto instId = request.template getArg<uint64_t>("aInstId");
    if (!isRegistered(instId)) {
      fail(E_unknown_instance_id, "instance with this id is not registered in the instance registry");
    }
    return SorelValue(InstanceInfo{instId, instances_[instId].instName});
  });
  global.registerFunction("instanceRegistry_getInstanceInfoByName", [this](auto& request) {
    const auto name = request.template getArg<std::string>("instName");
    const auto found = instIds_.find(name);
    if (found == instIds_.end()) {
      fail(E_unknown_instance_name, "instance with this name is not registered in the instance registry");
    }
    return SorelValue(InstanceInfo{found->second, name});
  });
  global.registerFunction("perInstanceExecution_setStateAll",
                          [this](auto& request) { setStateAll(request); });
  global.registerFunction("perInstanceExecution_getStateAll",
                          [this](auto&) { return SorelValue(getStateAll()); });

  global.registerFunction("tcpServer_start", [this](auto& request) { return startServer(request); });
  global.registerFunction("tcpServer_stop", [this](auto& request) -> SorelInstance::Answer {
    if (!tcpServer_) fail(E_server_not_running, "Cannot stop Sorel server. Sorel server is not running");
    if (request.requestId != 0) instance_->respond(request.requestId, {});  // while the caller is connected
    tcpServer_->stopSoon();
    tcpServer_.reset();
    return std::nullopt;
  });
  global.registerFunction("tcpServer_getPort", [this](auto&) {
    if (!tcpServer_) fail(E_server_not_running, "Failed to get server port. Sorel server is not running");
    return SorelValue(tcpServer_->getPort());
  });
  global.registerFunction("plugin_load", [this](auto& request) { return loadPlugin(request); });
  global.registerFunction("service_connect", [this](auto& request) {
    if (!serviceClient_) serviceClient_ = std::make_unique<SorelServiceClient>(*this);
    serviceClient_->connectService(request.template getArg<std::string>("hostname"),
                                   portOf(request, "port", "Port is too large"));
  });
  global.registerFunction("service_disconnect", [this](auto& request) {
    const auto hostname = request.template getArg<std::string>("hostname");
    const uint16_t port = portOf(request, "port", "Port is too large");
    if (!serviceClient_) fail(E_internal_error, "Cannot disconnect Sorel Client.Sorel client not created");
    serviceClient_->disconnectService(hostname, port);
  });
}

/// The caller has no id yet, so the answer is sent directly through its channel.
SorelInstance::Answer SorelGlobalInstance::registerInstance(const SorelIncomingRequest& request) {
  const auto channelId = request.getArg<uint64_t>("channelId");
  if (channelId >= channels_.size() || !channels_[channelId].interface) {
    fail(E_unsupported_argument_value, "channelId is not a valid channel");
  }
  const auto channel = channels_[channelId].interface;
  Words response;
  try {
    const auto name = request.getArg<std::string>("instName");
    const bool uniquify = request.getArg("uniquify", false);
    response = makeResponse(request.requestId, registerInstance(name, channelId, uniquify));
  } catch (const SorelErrorException& error) {
    response = makeErrorResponse(request.requestId, error.getCode(), error.getMessage());
  }
  if (logLevel_ != 0) logMessage(response);
  if (kindOf(request.words) == MessageKind::Request) channel->sorelHandleMessage(response);
  return std::nullopt;
}

SorelInstance::Answer SorelGlobalInstance::unregisterInstance(const SorelIncomingRequest& request) {
  const auto instId = request.getArg<uint64_t>("aInstId");
  if (instId == 0 || !isRegistered(instId)) {
    fail(E_unknown_instance_id, "instance with this id is not registered in the instance registry");
  }
  if (channelOf(instId) != channelOf(request.getCallerInstId()))
    fail(E_unsupported_argument_value, "Only the client that has registered an instance can unregister it.");
  const auto channel = channels_[channelOf(instId)].interface;
  unregisterInstance(instId);
  if (request.getCallerInstId() != instId) return SorelValue();
  channel->sorelHandleMessage(makeResponse(request.requestId, {}));
  return std::nullopt;
}

SorelValue SorelGlobalInstance::startServer(const SorelIncomingRequest& request) {
  if (tcpServer_) {
    fail(E_server_already_running, "Failed to start Sorel server. Sorel server is already running");
  }
  constexpr const char* kTooLarge = "maxPort and/or minPort is too large";
  const uint16_t maxPort = portOf(request, "maxPort", kTooLarge),
                 minPort = portOf(request, "minPort", kTooLarge);
  tcpServer_ = std::make_unique<SorelTcpServer>(*this, minPort, maxPort);
  return tcpServer_->getPort();
}

SorelValue SorelGlobalInstance::loadPlugin(const SorelIncomingRequest& request) {
  const auto path = request.getArg<std::string>("path");
  if (plugins_.contains(path))
    fail(E_plugin_already_loaded, "Plugin \"" + path + "\" has already been loaded");
  plugins_[path] = std::make_unique<SorelPlugin>(*this, path);
  return listInstances([&](auto& entry) { return entry.pluginPath == path; });
}

SorelValueMap SorelGlobalInstance::getStateAll() {
  std::map<uint64_t, Members> calls;
  for (const InstanceInfo& info : listInstances([](auto&) { return true; })) calls[info.instId];
  Words sets[2];
  for (const auto& [instId, state] : instance_->callAll("perInstanceExecution_getState", calls, kPatience)) {
    try {
      sets[SorelU64JsonReader(state.words()).openObject().get<bool>("enable")].push_back(instId);
    } catch (const SorelErrorException&) {  // it returned something else
    }
  }
  return {{"enabledSet", sets[true]}, {"disabledSet", sets[false]}};
}

void SorelGlobalInstance::setStateAll(const SorelIncomingRequest& request) {
  const auto chosen = request.getArg<Words>("instanceSet");
  const auto enable = request.getArg<bool>("enable");
  if (!std::ranges::all_of(chosen, [this](uint64_t instId) { return isRegistered(instId); })) {
    fail(E_unknown_instance_id, "Found an unknown instance id in instanceSet");
  }
  std::map<uint64_t, Members> calls;
  for (const InstanceInfo& info : listInstances([](auto&) { return true; })) {
    const bool isChosen = std::ranges::find(chosen, info.instId) != chosen.end();
    calls[info.instId] = {{"enable", isChosen == enable}};
  }
  instance_->callAll("perInstanceExecution_setState", calls, kPatience);
}

// --- Message log ---

std::string SorelGlobalInstance::instanceName(uint64_t instId) const {
  return isRegistered(instId) ? instances_[instId].instName
                              : "(unknown instId " + std::to_string(instId) + ")";
}

std::string SorelGlobalInstance::formatMessage(WordSpan words) const {
  const Message message(words);
  const auto json = [](WordSpan words) { return printJson(words, JsonFormat::Log); };
  const std::string number = std::to_string(static_cast<uint32_t>(message.requestId));
  if (message.kind == MessageKind::Response) {
    std::string text = "RES:" + number + ": " + instanceName(message.instId) + " <- ";
    if (message.errorCode == E_ok) return text + "result=" + json(message.result);
    SorelU64JsonReader error(message.result);
    text +=
        "error.code=" + std::to_string(message.errorCode) + ", error.message=" + error.read<std::string>();
    return error.atEnd() ? text : text + json(error.rest());
  }
  std::string text = "NOT:";  // notifications don't name their sender
  if (message.kind == MessageKind::Request) {
    text = "REQ:" + number + ":";
    if (message.method != "instanceRegistry_registerInstance")
      text += " " + instanceName(callerOf(message.requestId));
  }
  const std::string params = json(message.params);
  return text + " -> " + instanceName(message.instId) + " " + std::string(message.method) + "(" +
         params.substr(1, params.size() - 2) + ")";
}

void SorelGlobalInstance::logMessage(WordSpan message) const {
  std::string text;
  if (logLevel_ <= 2) {
    text = "SorelGI:" + (logLevel_ == 1 ? formatMessage(message) : printJson(message, JsonFormat::Log));
  } else {
    text = "SorelGlobalInstance::sorelHandleMessage: SorelMessage: " + printJson(message, JsonFormat::Dump);
    if (logLevel_ == 4) {
      text += "\nsize=" + std::to_string(message.size()) + ", data=";
      for (const uint64_t word : message)
        text += kt::formatText("0x%llx, ", static_cast<unsigned long long>(word));
      text.resize(text.size() - 2);
    }
  }
  std::printf("%s\n", text.c_str());
}

}  // namespace sorel
