#include "runtime/debug_targets.h"

#include <algorithm>

#include "foundations/glob.h"
#include "foundations/text.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

constexpr Trace trace("SimulationEngine");

/// Debuggers see instance names without the platform's name, because there is only one platform.
std::string_view withoutPlatform(std::string_view instance) {
  return instance.substr(instance.find('.') + 1);  // the whole name if there is no dot
}

}  // namespace

void DebugTargets::addPlatform(const std::string& platformName,
                               const std::vector<kt::DescribedInstance>& instances) {
  targets_.reserve(instances.size());
  for (const kt::DescribedInstance& instance : instances) {
    const kt::ComponentType& type = *instance.type;
    append({.instanceName = kt::childName(platformName, instance.path),
            .targetName = type.name,
            .componentType = type.kind,
            .version = type.version,
            .description = type.description,
            .numberOfParameters = uint32_t(instance.parameters.size()),
            .executesSoftware = type.executesSoftware},
           nullptr);
    targets_.back().isOfPlatform = true;
  }
}

void DebugTargets::append(Info info, eslapi::KUMO* debugView) {
  info.id = targets_.empty() ? 0 : targets_.back().info.id + 1;
  trace("registerTarget(%p): instanceName='%s', id=%u, targetName='%s', componentType='%s'",
        static_cast<void*>(debugView), info.instanceName.c_str(), info.id, info.targetName.c_str(),
        info.componentType.c_str());
  targets_.push_back({std::move(info), debugView, debugView});
}

bool DebugTargets::add(Info info, eslapi::KUMO& debugView) {
  const auto isTaken = [&info](const Target& target) {
    return target.info.instanceName == info.instanceName;
  };
  if (std::ranges::any_of(targets_, isTaken)) {
    getReportHandler().warning(info.instanceName.c_str(), "target already registered");
    return false;
  }
  append(std::move(info), &debugView);
  return true;
}

void DebugTargets::registerTarget(Info info, eslapi::KUMO& debugView) {
  if (add(std::move(info), debugView)) targets_.back().isExternal = true;
}

void DebugTargets::unregisterTarget(const std::string& instance) {
  trace("unregisterTarget('%s')", instance.c_str());
  const auto found = std::ranges::find_if(
      targets_, [&](const Target& target) { return target.info.instanceName == instance; });
  if (found == targets_.end()) return;
  if (beforeRemoval) beforeRemoval(*found);
  targets_.erase(found);
}

void DebugTargets::attach(const kt::KUMOMap& debugViews) {
  for (Target& target : targets_) {
    auto found = debugViews.find(target.info.instanceName);
    if (found != debugViews.end()) target.debugView = eslapi::obtain<eslapi::KUMO>(found->second);
    if (!target.debugView) trace("init(): skipping '%s'", target.info.instanceName.c_str());
  }
  std::erase_if(targets_, [](const Target& target) { return !target.debugView; });
  for (uint32_t id = 0; id < targets_.size(); ++id) {
    Target& target = targets_[id];
    target.info.id = id;
    target.ownView = target.debugView;
    if (makeWrapper) target.wrapper = makeWrapper(target.info.instanceName, *target.ownView);
    if (target.wrapper) target.debugView = target.wrapper.get();
  }
}

void DebugTargets::removeWrappers() {
  for (Target& target : targets_) {
    target.debugView = target.ownView;
    target.wrapper.reset();
  }
}

eslapi::KUMOTargetInfo_t DebugTargets::record(const Info& info) const {
  return {.id = info.id,
          .targetName = info.targetName,
          .instanceName = info.instanceName,
          .version = info.version,
          .description = info.description,
          .componentType = info.componentType,
          .numberOfParameters = info.numberOfParameters,
          .executesSoftware = info.executesSoftware,
          .systemName = "Wrought Tool:" + simulationName_};
}

const DebugTargets::Target* DebugTargets::find(std::string_view instance) const {
  auto found = std::ranges::find_if(targets_, [&](const Target& target) {
    const std::string& name = target.info.instanceName;
    return target.debugView && (name == instance || withoutPlatform(name) == instance);
  });
  return found == targets_.end() ? nullptr : &*found;
}

const DebugTargets::Target* DebugTargets::findExternal(const std::string& pattern) const {
  auto found = std::ranges::find_if(targets_, [&](const Target& target) {
    return target.isExternal &&
           (target.info.instanceName == pattern || kt::GlobStyleMatch(pattern, target.info.instanceName));
  });
  return found == targets_.end() ? nullptr : &*found;
}

const DebugTargets::Target* DebugTargets::find(const eslapi::KUMO* ownView) const {
  auto found = std::ranges::find(targets_, ownView, &Target::ownView);
  return found == targets_.end() ? nullptr : &*found;
}

template <class Condition>
std::vector<const DebugTargets::Target*> DebugTargets::select(Condition condition) const {
  std::vector<const Target*> selected;
  for (const Target& target : targets_)
    if (target.debugView && condition(target)) selected.push_back(&target);
  return selected;
}

std::vector<const DebugTargets::Target*> DebugTargets::processors() const {
  return select([](const Target& target) { return target.info.executesSoftware; });
}

std::vector<const DebugTargets::Target*> DebugTargets::printingTargets() const {
  return select([](const Target& target) { return target.info.executesSoftware || !target.isOfPlatform; });
}

bool DebugTargets::hasDebuggers() const {
  std::lock_guard lock(mutex_);
  return debuggers_ > 0;
}

bool DebugTargets::notify(const std::function<void(eslapi::KUMOSimulationCallback&)>& call) {
  std::unique_lock lock(mutex_);
  const auto callbacks = callbacks_;
  lock.unlock();
  for (auto* callback : callbacks) call(*callback);
  return !callbacks.empty();
}

void DebugTargets::removeCallbacks() {
  std::lock_guard lock(mutex_);
  callbacks_.clear();
}

eslapi::KUInterface* DebugTargets::ObtainInterface(const char* name, uint32_t minRevision,
                                                   uint32_t* actualRevision) {
  trace("ObtainInterface()");
  return registry.ObtainInterface(name, minRevision, actualRevision);
}

void DebugTargets::Release(bool shutdown) {
  trace("Release(shutdown=%s)", boolText(shutdown));
  {
    std::lock_guard lock(mutex_);
    if (debuggers_ > 0) --debuggers_;
    if (debuggers_ == 0 && shutdownOnRelease) shutdown = true;
  }
  if (shutdown) shutdown_();
}

void DebugTargets::AddCallbackObject(eslapi::KUMOSimulationCallback* callback) {
  trace("AddCallbackObject(callbackObj=%p)", static_cast<void*>(callback));
  std::lock_guard lock(mutex_);
  if (callback) callbacks_.push_back(callback);
}

void DebugTargets::RemoveCallbackObject(eslapi::KUMOSimulationCallback* callback) {
  trace("RemoveCallbackObject(callbackObj=%p)", static_cast<void*>(callback));
  std::lock_guard lock(mutex_);
  std::erase(callbacks_, callback);
}

eslapi::KUMOReturn_t DebugTargets::GetTargetInfos(uint32_t startIndex, uint32_t desiredNumberOfTargetInfos,
                                                  eslapi::KUMOTargetInfo_t* targetInfos,
                                                  uint32_t* actualNumberOfTargetInfos) {
  trace("GetTargetInfos(desiredNumberOfTargetInfos=%u)", desiredNumberOfTargetInfos);
  if (!targetInfos || !actualNumberOfTargetInfos) return eslapi::KUMO_STATUS_IllegalArgument;
  uint32_t& count = *actualNumberOfTargetInfos = 0;
  for (size_t i = startIndex; i < targets_.size() && count < desiredNumberOfTargetInfos; ++i) {
    auto& info = targetInfos[count++] = record(targets_[i].info);
    info.instanceName = std::string(withoutPlatform(info.instanceName));
    trace(
        "GetTargetInfos(%p): instanceName='%s', id=%u, targetName='%s', executesSoftware=%s, componentType='%s'",
        static_cast<void*>(targetInfos), info.instanceName.c_str(), info.id, info.targetName.c_str(),
        boolText(info.executesSoftware), info.componentType.c_str());
  }
  return eslapi::KUMO_STATUS_OK;
}

eslapi::KUMO* DebugTargets::GetTarget(uint32_t id) {
  trace("GetTarget(id=%u)", id);
  const auto found = std::ranges::find(targets_, id, [](const Target& target) { return target.info.id; });
  return found == targets_.end() ? nullptr : found->debugView;
}

void DebugTargets::Release() {
  trace("Release()");
  std::lock_guard lock(mutex_);
  callbacks_.clear();
  debuggers_ = 0;
}

eslapi::KUMOReturn_t DebugTargets::GetSimulationFactories(uint32_t, uint32_t,
                                                          uint32_t* actualNumberOfFactories,
                                                          eslapi::KUMOSimulationFactory** factories) {
  trace("GetSimulationFactories()");
  return actualNumberOfFactories && factories ? eslapi::KUMO_STATUS_CmdNotSupported
                                              : eslapi::KUMO_STATUS_IllegalArgument;
}

eslapi::KUMOReturn_t DebugTargets::GetSimulationInfos(uint32_t startIndex,
                                                      uint32_t desiredNumberOfSimulations,
                                                      eslapi::KUMOSimulationInfo_t* simulationInfos,
                                                      uint32_t* actualNumberOfSimulations) {
  trace("GetSimulationInfos()");
  if (!simulationInfos || !actualNumberOfSimulations || desiredNumberOfSimulations == 0)
    return eslapi::KUMO_STATUS_IllegalArgument;
  *actualNumberOfSimulations = startIndex == 0 ? 1 : 0;
  if (startIndex == 0) *simulationInfos = {0, simulationName_, simulationName_};
  return eslapi::KUMO_STATUS_OK;
}

eslapi::KUMOSimulation* DebugTargets::SelectSimulation(uint32_t simulationId, eslapi::KUMOErrorCallback*,
                                                       eslapi::KUMOSimulationCallback* callback) {
  trace("SelectSimulation(simulationId=%u)", simulationId);
  if (simulationId != 0) return nullptr;
  AddCallbackObject(callback);
  std::lock_guard lock(mutex_);
  ++debuggers_;
  return this;
}

}  // namespace scx
