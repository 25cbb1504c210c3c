#include "debug/sorel/services/events.h"

#include <algorithm>

#include "debug/sorel/services/breakpoints.h"
#include "foundations/tasks.h"

namespace sorel {

// --- One subscription ---

namespace {
EventStreamSettings complete(EventStreamSettings settings, const EventSourceInfo& source) {
  if (!settings.wantedFields) {
    auto& names = settings.wantedFields.emplace();
    for (const EventSourceFieldInfo& field : source.fieldInfos) names.push_back(field.name);
  }
  if (settings.ecFunc.empty()) settings.ecFunc = "ec_" + source.name;
  if (!settings.ecFunc.starts_with("ec_"))
    fail(E_unsupported_argument_value, "ecFunc must always start with 'ec_'");
  return settings;
}
}  // namespace

EventStream::EventStream(SorelInstance& instance, SorelEventSource& source, EventStreamSettings wanted)
    : source(source),
      settings(complete(std::move(wanted), source.info)),
      counterValue(settings.startVal),
      instance_(instance) {}

int32_t EventStream::enable() {
  if (enabled_) return E_ok;
  const int32_t code = source.join(*this);
  enabled_ = code == E_ok;
  return code;
}

int32_t EventStream::disable() {
  if (!enabled_) return E_ok;
  const int32_t code = source.leave(*this);
  enabled_ = code != E_ok;
  return code;
}

int32_t EventStream::setRanges(std::string aspect, Words ranges) {
  if (ranges.size() % 3 != 0) return E_not_supported_for_event_source;
  if (aspect != ":pc") {
    const EventSourceFieldInfo* field = source.findField(aspect);
    if (!field || (field->type != "uint" && field->type != "int" && field->type != "bool")) {
      return E_not_supported_for_event_source;
    }
  }
  aspect_ = std::move(aspect);
  ranges_ = std::move(ranges);
  return E_ok;
}

bool EventStream::isInRange(uint64_t pc, const Members& fields) const {
  uint64_t value = pc;
  if (aspect_ != ":pc") {
    const auto field = std::ranges::find(fields, aspect_, [](const auto& member) { return member.first; });
    if (field == fields.end() || field->second.type() == SorelValue::Type::Array) return true;
    value = field->second.type() == SorelValue::Type::NumberS64 ? static_cast<uint64_t>(field->second.toS64())
                                                                : field->second.toU64();
  } else if (pc == kNone) {
    return true;
  }
  for (size_t i = 0; i < ranges_.size(); i += 3) {
    const uint64_t mask = ranges_[i + 2];
    if ((ranges_[i] & mask) <= (value & mask) && (value & mask) <= (ranges_[i + 1] & mask)) return true;
  }
  return false;
}

/// Counts one event and returns whether it must be reported.
bool EventStream::count() {
  if (++counterValue != 0) return settings.counterMode.nonOverflowTrace;
  if (settings.counterMode.overflowDisableTrace) disable();
  if (settings.counterMode.overflowReload) counterValue = settings.startVal;
  if (settings.counterMode.overflowStopSim) instance_.call(kEngineId, "simulationTime_stop");
  return settings.counterMode.overflowTrace;
}

bool EventStream::deliver(uint64_t time, uint64_t pc, const Members& fields) {
  const auto self = shared_from_this();  // the client may destroy the stream while it handles the event
  try {
    return send(time, pc, fields);
  } catch (const std::exception& error) {       // must not reach the code that fired the event
    if (!kt::TaskQueue::instance().isEnding())  // at the end of the run, failures are expected
      sorelLogWarning(instance_.info().instName, settings.ecFunc + " failed: " + error.what() + "\n");
    return false;
  }
}

bool EventStream::send(uint64_t time, uint64_t pc, const Members& fields) {
  if (!ranges_.empty() && !isInRange(pc, fields)) return false;
  if (settings.isCounter && !count()) return false;
  Members args;
  if (settings.syncEc) args.emplace_back("syncEc", true);
  args.emplace_back("time", time);
  args.emplace_back("fields", fields);
  args.emplace_back("esId", esId);
  args.emplace_back("sInstId", instance_.info().instId);
  if (settings.syncEc) {
    instance_.call(settings.ecInstId, settings.ecFunc, args);
  } else {
    instance_.notify(settings.ecInstId, settings.ecFunc, args);
  }
  return true;
}

// --- Sources ---

const EventSourceFieldInfo* SorelEventSource::findField(std::string_view name) const {
  const auto field = std::ranges::find(info.fieldInfos, name, &EventSourceFieldInfo::name);
  return field == info.fieldInfos.end() ? nullptr : &*field;
}

void SorelEventSource::fire(uint64_t time, uint64_t pc, const Members& fields) {
  const auto streams = streams_;  // a client that handles the event may change the list
  for (const auto& stream : streams) {
    if (stream->isEnabled()) stream->deliver(time, pc, fields);
  }
}

int32_t SorelEventSource::join(EventStream& stream) {
  streams_.push_back(stream.shared_from_this());
  return E_ok;
}

int32_t SorelEventSource::leave(EventStream& stream) {
  std::erase(streams_, stream.shared_from_this());
  return E_ok;
}

// --- Functions ---

SorelInstanceEvent::SorelInstanceEvent(SorelInstance& instance)
    : SorelAddOn(instance),
      stateChanged_(addEventSource(
          {.name = "SOREL_STATE_CHANGED",
           .description =
               "This event is generated whenever the state of this instance is modified while the simulation is not running"})) {
  instance.registerFunction("event_getEventSources", [this](auto&) {
    std::vector<EventSourceInfo> infos;
    for (const auto& source : sources_) {
      if (!source->info.isHidden) infos.push_back(source->info);
    }
    return SorelValue(infos);
  });
  instance.registerFunction("event_getEventSource", [this](auto& request) {
    const SorelEventSource* source = findEventSource(request.template getArg<std::string>("name"));
    if (!source) fail(E_unknown_event_source, "Unknown event source");
    return SorelValue(source->info);
  });
  instance.registerFunction("eventStream_create", [this](auto& request) { return create(request); });
  registerStreamFunction("eventStream_destroy", [this](EventStream& stream, auto&) {
    require(stream.disable(), "Failed to disable event stream");
    destroy(stream.esId);
  });
  registerStreamFunction("eventStream_enable", [](EventStream& stream, auto&) {
    require(stream.enable(), "Failed to enable event stream");
  });
  registerStreamFunction("eventStream_disable", [](EventStream& stream, auto&) {
    require(stream.disable(), "Failed to disable event stream");
  });
  registerStreamFunction("eventStream_getCounter", [](EventStream& stream, auto&) {
    if (!stream.settings.isCounter) fail(E_not_a_counter, "Not a counter");
    return SorelValue(stream.counterValue);
  });
  registerStreamFunction("eventStream_setTraceRanges", [](EventStream& stream, auto& request) {
    require(stream.setRanges(request.template getArg<std::string>("aspect"),
                             request.template getArg<Words>("ranges")),
            "Failed to set ranges for the given aspect");
  });
  registerStreamFunction("eventStream_setOptions", [](EventStream&, auto& request) {
    if (!request.template getArg<SorelValueMap>("options").empty()) {
      fail(E_not_supported_for_event_source, "Error setting options");
    }
  });
  // No source has a state, buffers its events or supports actions.
  const std::pair<const char*, const char*> unsupported[] = {
      {"eventStream_getState", "Failed to get the current state"},
      {"eventStream_flush", "Failed to flush event stream"}};
  for (const auto& [name, message] : unsupported) {
    registerStreamFunction(
        name, [message = message](EventStream&, auto&) { fail(E_not_supported_for_event_source, message); });
  }
  registerStreamFunction("eventStream_action", [](EventStream&, auto& request) {
    request.template getArg<BreakpointAction>("action");
    fail(E_not_supported_for_event_source, "Error executing action");
  });
}

SorelInstanceEvent::~SorelInstanceEvent() {
  for (const auto& stream : streams_) {
    if (stream) stream->disable();
  }
}

template <class Handler>
void SorelInstanceEvent::registerStreamFunction(const char* name, Handler handler) {
  instance_.registerFunction(name, [this, handler](const SorelIncomingRequest& request) {
    const auto esId = request.getArg<uint64_t>("esId");
    const auto stream = esId < streams_.size() ? streams_[esId] : nullptr;
    if (!stream) fail(E_unknown_event_stream_id, "Unknown event stream id");
    return handler(*stream, request);
  });
}

SorelEventSource& SorelInstanceEvent::addEventSource(std::unique_ptr<SorelEventSource> source) {
  if (findEventSource(source->info.name)) throw SorelInternalError("Duplicate event source added");
  source->info.evSrcId = sources_.size();
  return *sources_.emplace_back(std::move(source));
}

SorelEventSource* SorelInstanceEvent::findEventSource(std::string_view name) const {
  for (const auto& source : sources_) {
    if (source->info.name == name) return source.get();
  }
  return nullptr;
}

void SorelInstanceEvent::notifyStateChanged() {
  if (!stateChanged_.hasStreams()) return;
  const auto time = instance_.call<SimulationTimeObject>(kEngineId, "simulationTime_get");
  if (!time.running) stateChanged_.fire(time.ticks, kNone, {});
}

SorelValue SorelInstanceEvent::create(const SorelIncomingRequest& request) {
  const auto settings = request.getArgs<EventStreamSettings>();
  if (settings.evSrcId >= sources_.size()) fail(E_unknown_event_source_id, "Unknown event source id");
  SorelEventSource& source = *sources_[settings.evSrcId];
  const auto stream = std::make_shared<EventStream>(instance_, source, settings);
  require(source.prepare(*stream), "Failed to create the event stream");
  if (!settings.options.empty()) fail(E_not_supported_for_event_source, "Error setting options.");
  if (!watch(settings.ecInstId))
    fail(E_unknown_callback_instance_id, "There is no instance with the id ecInstId");

  if (freeIds_.empty()) {
    freeIds_.push_back(streams_.size());
    streams_.emplace_back();
  }
  stream->esId = freeIds_.back();
  freeIds_.pop_back();
  streams_[stream->esId] = stream;
  if (!settings.isDisabled) {
    if (const int32_t code = stream->enable(); code != E_ok) {
      destroy(stream->esId);
      fail(code, "Failed to enable event stream");
    }
  }
  return stream->esId;
}

/// Makes the streams of a receiver end when it is unregistered. Returns false if there is no such instance.
bool SorelInstanceEvent::watch(uint64_t receiver) {
  if (receivers_.contains(receiver)) return true;
  const std::weak_ptr<SorelInstanceEvent*> self = self_;
  const bool exists = instance_.connection()->whenRemoved(receiver, [self, receiver] {
    const auto events = self.lock();
    if (events) (*events)->forget(receiver);
  });
  if (exists) receivers_.insert(receiver);
  return exists;
}

void SorelInstanceEvent::forget(uint64_t receiver) {
  receivers_.erase(receiver);
  for (size_t esId = 0; esId < streams_.size(); ++esId) {
    const auto stream = streams_[esId];
    if (!stream || stream->settings.ecInstId != receiver) continue;
    stream->disable();
    destroy(esId);
  }
}

void SorelInstanceEvent::destroy(uint64_t esId) {
  streams_[esId].reset();
  freeIds_.push_back(esId);
}

}  // namespace sorel
