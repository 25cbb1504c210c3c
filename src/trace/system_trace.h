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

  /// Finds the traces through the platform's debug views. Components that are added later don't appear.
  explicit KTTraceManager(const KUMOMap& debugViews);

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    if (auto* self = eslapi::answerAs<KTTraceManager>(this, name, minRevision, actualRevision)) return self;
    return platform_ ? platform_->ObtainInterface(name, minRevision, actualRevision) : nullptr;
  }

  // The components, sorted by name. Null if the index is too large or there is no such name.
  size_t componentCount() const { return traces_.size(); }
  const char* componentName(size_t i) const {
    return i < traces_.size() ? traces_[i].first.c_str() : nullptr;
  }
  ComponentTrace* componentTraceByIndex(size_t i) const {
    return i < traces_.size() ? traces_[i].second : nullptr;
  }
  ComponentTrace* componentTraceByName(std::string_view name) const;

  /// All sources with this name, each with the name of its component.
  std::vector<std::pair<std::string, EventSourceBase*>> sourcesByName(std::string_view name) const;

 private:
  eslapi::KUInterface* platform_ = nullptr;  // its debug view, which this class also gives access to
  std::vector<std::pair<std::string, ComponentTrace*>> traces_;
};

}  // namespace kt
