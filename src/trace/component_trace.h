// The trace sources of one component.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "framework/interfaces.h"
#include "trace/event_source.h"

namespace kt {

/// Offers a component's sources to listeners, sorted by name. The component owns them; destroyed ones leave
/// by themselves. Hidden ones are found only by name, unless QUARNEL_SHOW_HIDDEN_TRACE_SOURCES is set.
class ComponentTrace final : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "ComponentTraceInterface1";
  static constexpr uint32_t revision = 2;

  /// What listeners see of the component.
  struct Target {
    std::string instanceName;
    std::string type;
    std::string version;
  };

  explicit ComponentTrace(Target target = {});
  ~ComponentTrace() override;

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override;

  /// Provides all other interfaces: the component's debug view.
  eslapi::KUInterface* owner = nullptr;

  void registerEventSource(EventSourceBase& source);
  void registerHiddenEventSource(EventSourceBase& source);

  size_t sourceCount() const { return visible_.size(); }
  EventSourceBase& sourceByIndex(size_t i) const { return *visible_[i]; }
  /// Also finds hidden sources; null if there is none with this name.
  EventSourceBase* sourceByName(std::string_view name) const;
  /// The index of a source that isn't hidden, or KTEventClass::kNotFound.
  uint32_t visibleSourceIndex(std::string_view name) const;

  const std::string& targetName() const { return target_.type; }
  const std::string& targetVersion() const { return target_.version; }
  /// The name of the instance, or its type if it has no name.
  std::string displayName() const;

 private:
  friend class EventSourceBase;
  using Sources = std::vector<EventSourceBase*>;
  void add(Sources& sources, EventSourceBase& source);
  void forget(EventSourceBase& source);

  Target target_;
  Sources visible_;  // both sorted by name
  Sources hidden_;
};

}  // namespace kt
