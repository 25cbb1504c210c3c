// Where trace plug-ins start: the traces of all components of the platform, by name.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "framework/ports.h"
#include "trace/component_trace.h"

namespace kt {

class KTTraceManager final : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "SystemTraceInterface1";
  static constexpr uint32_t revision = 0;

  /// The platform's debug views lead to the traces. Components that come later don't appear.
  explicit KTTraceManager(const KUMOMap& debugViews);

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    if (auto* self = eslapi::answerAs<KTTraceManager>(this, name, minRevision, actualRevision)) return self;
    const bool isDebugView = name && std::string_view(name) == "eslapi.KUMO2";
    return isDebugView && platform_ ? platform_->ObtainInterface(name, minRevision, actualRevision) : nullptr;
  }

  // In the order of their names. Null beyond the end, and for a name that there isn't.
  size_t componentCount() const { return traces_.size(); }
  const char* componentName(size_t i) const {
    return i < traces_.size() ? traces_[i].first.c_str() : nullptr;
  }
  ComponentTrace* componentTraceByIndex(size_t i) const {
    return i < traces_.size() ? traces_[i].second : nullptr;
  }
  ComponentTrace* componentTraceByName(std::string_view name) const;

  /// Every component's source of that name, with the component's name.
  std::vector<std::pair<std::string, EventSourceBase*>> sourcesByName(std::string_view name) const;

 private:
  eslapi::KUInterface* platform_ = nullptr;  // its debug view, to which the traces lead as well
  std::vector<std::pair<std::string, ComponentTrace*>> traces_;
};

}  // namespace kt
