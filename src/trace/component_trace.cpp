#include "trace/component_trace.h"

#include <algorithm>

#include "foundations/numbers.h"

namespace kt {
namespace {

constexpr auto byName = [](const EventSourceBase* source) { return std::string_view(source->sourceName()); };

}  // namespace

ComponentTrace::ComponentTrace(Target target) : target_(std::move(target)) {}

ComponentTrace::~ComponentTrace() {
  for (Sources* sources : {&visible_, &hidden_}) {
    for (EventSourceBase* source : *sources) source->owner_ = nullptr;
  }
}

eslapi::KUInterface* ComponentTrace::ObtainInterface(const char* wanted, uint32_t minRevision,
                                                     uint32_t* actualRevision) {
  if (wanted && std::string_view(wanted) == name && minRevision <= revision) {
    if (actualRevision) *actualRevision = revision;
    return this;
  }
  return owner ? owner->ObtainInterface(wanted, minRevision, actualRevision) : nullptr;
}

void ComponentTrace::registerEventSource(EventSourceBase& source) { add(visible_, source); }

void ComponentTrace::registerHiddenEventSource(EventSourceBase& source) {
  add(environmentNumber("QUARNEL_SHOW_HIDDEN_TRACE_SOURCES") ? visible_ : hidden_, source);
}

void ComponentTrace::add(Sources& sources, EventSourceBase& source) {
  if (source.owner_) source.owner_->forget(source);
  sources.insert(std::ranges::upper_bound(sources, byName(&source), {}, byName), &source);
  source.owner_ = this;
}

void ComponentTrace::forget(EventSourceBase& source) {
  std::erase(visible_, &source);
  std::erase(hidden_, &source);
}

EventSourceBase* ComponentTrace::sourceByName(std::string_view name) const {
  for (const Sources* sources : {&visible_, &hidden_}) {
    const auto found = std::ranges::lower_bound(*sources, name, {}, byName);
    if (found != sources->end() && (*found)->sourceName() == name) return *found;
  }
  return nullptr;
}

uint32_t ComponentTrace::visibleSourceIndex(std::string_view name) const {
  const auto found = std::ranges::lower_bound(visible_, name, {}, byName);
  const bool exists = found != visible_.end() && (*found)->sourceName() == name;
  return exists ? found - visible_.begin() : KTEventClass::kNotFound;
}

std::string ComponentTrace::displayName() const {
  return target_.instanceName.empty() ? "<UNKNOWN " + target_.type + ">" : target_.instanceName;
}

}  // namespace kt
