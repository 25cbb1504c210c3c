#include "trace/system_trace.h"

#include <algorithm>

namespace kt {

KTTraceManager::KTTraceManager(const KUMOMap& debugViews) {
  if (!debugViews.empty()) platform_ = debugViews.begin()->second;  // its name is the prefix of all others
  for (const auto& [name, view] : debugViews)
    if (auto* trace = eslapi::obtain<ComponentTrace>(view)) traces_.emplace_back(name, trace);
  // The way back from the platform's debug view to the traces
  if (auto* registry = eslapi::obtain<eslapi::KUInterfaceRegistry>(platform_)) registerAs(*registry, this);
}

ComponentTrace* KTTraceManager::componentTraceByName(std::string_view name) const {
  auto found = std::ranges::lower_bound(traces_, name, {}, &std::pair<std::string, ComponentTrace*>::first);
  return found != traces_.end() && found->first == name ? found->second : nullptr;
}

std::vector<std::pair<std::string, EventSourceBase*>> KTTraceManager::sourcesByName(
    std::string_view name) const {
  std::vector<std::pair<std::string, EventSourceBase*>> found;
  for (const auto& [component, trace] : traces_)
    if (EventSourceBase* source = trace->sourceByName(name)) found.emplace_back(component, source);
  return found;
}

}  // namespace kt
