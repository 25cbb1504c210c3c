// Events of an instance, and the streams through which clients receive them.
//
//   SorelEventSource& stalled = instance.get<SorelInstanceEvent>().addEventSource(
//       {.name = "STALLED", .fieldInfos = {{"CYCLES", "uint", 8, "How long it took."}}});
//   if (stalled.hasStreams()) stalled.fire(time, kNone, {{"CYCLES", cycles}});
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "debug/sorel/instance.h"

namespace sorel {

struct EventSourceFieldInfo {
  std::string name;
  std::string type;
  uint64_t sizeInBytes = 0;
  std::string description;
  std::vector<EnumElementInfo> enums;

  static auto fields() {
    using R = EventSourceFieldInfo;
    return kt::listOf(required("name", &R::name), required("type", &R::type),
                      required("size", &R::sizeInBytes), optional("description", &R::description),
                      optional("enums", &R::enums));
  }
};

struct EventSourceInfo {
  std::string name;
  std::string description;
  std::string format;
  std::vector<EventSourceFieldInfo> fieldInfos;
  bool counter = false;
  uint64_t evSrcId = kNone;
  bool isHidden = false;
  std::map<std::string, ValueInfo> options;

  static auto fields() {
    using R = EventSourceInfo;
    return kt::listOf(required("name", &R::name), required("fields", &R::fieldInfos),
                      required("evSrcId", &R::evSrcId), optional("description", &R::description),
                      optional("format", &R::format), optional("counter", &R::counter),
                      optional("options", &R::options));
  }
};

struct EventCounterMode {
  bool overflowReload = false;
  bool overflowDisableTrace = false;
  bool overflowStopSim = false;
  bool overflowTrace = false;
  bool nonOverflowTrace = false;

  static auto fields() {
    using R = EventCounterMode;
    return kt::listOf(optional("overflowReload", &R::overflowReload),
                      optional("overflowDisableTrace", &R::overflowDisableTrace),
                      optional("overflowStopSim", &R::overflowStopSim),
                      optional("overflowTrace", &R::overflowTrace),
                      optional("nonOverflowTrace", &R::nonOverflowTrace));
  }
};

class SorelEventSource;

/// What a client asks for when it subscribes.
struct EventStreamSettings {
  uint64_t evSrcId = 0;
  uint64_t ecInstId = 0;                                 // the instance that receives the events
  std::optional<std::vector<std::string>> wantedFields;  // all if this is missing
  std::string ecFunc;                                    // the function that is called there
  bool syncEc = false;     // the simulation waits for the client's answer to each event
  bool isCounter = false;  // events are counted instead of sent
  uint64_t startVal = 0;
  EventCounterMode counterMode;
  bool isDisabled = false;  // until the client enables the stream
  SorelValueMap options;

  static auto fields() {
    using R = EventStreamSettings;
    return kt::listOf(required("evSrcId", &R::evSrcId), required("ecInstId", &R::ecInstId),
                      optional("fields", &R::wantedFields), optional("ecFunc", &R::ecFunc),
                      optional("syncEc", &R::syncEc), optional("counter", &R::isCounter),
                      optional("startVal", &R::startVal), optional("counterMode", &R::counterMode),
                      optional("disable", &R::isDisabled), optional("options", &R::options));
  }
};

/// One client's subscription to one source.
class EventStream : public std::enable_shared_from_this<EventStream> {
 public:
  EventStream(SorelInstance& instance, SorelEventSource& source, EventStreamSettings settings);

  SorelEventSource& source;
  const EventStreamSettings settings;
  uint64_t esId = 0;
  uint64_t counterValue;

  /// The names of the fields that the client wants.
  const std::vector<std::string>& fields() const { return *settings.wantedFields; }

  bool isEnabled() const { return enabled_; }
  int32_t enable();
  int32_t disable();
  /// Only sends events whose program counter (":pc") or field is in one of the (start, end, mask) ranges.
  int32_t setRanges(std::string aspect, Words ranges);
  /// Returns false if the event wasn't sent, or the client failed to handle it.
  bool deliver(uint64_t time, uint64_t pc, const Members& fields);

 private:
  bool isInRange(uint64_t pc, const Members& fields) const;
  bool count();
  bool send(uint64_t time, uint64_t pc, const Members& fields);

  SorelInstance& instance_;
  bool enabled_ = false;
  std::string aspect_;
  Words ranges_;
};

/// The result of "simulationTime_get".
struct SimulationTimeObject {
  uint64_t ticks = kNone;
  uint64_t tickHz = kNone;
  bool running = false;

  static auto fields() {
    using R = SimulationTimeObject;
    return kt::listOf(required("ticks", &R::ticks), required("tickHz", &R::tickHz),
                      required("running", &R::running));
  }
};

/// A source of events, which are passed to fire(). Derived classes can connect streams to a producer instead.
class SorelEventSource {
 public:
  explicit SorelEventSource(EventSourceInfo info) : info(std::move(info)) {}
  virtual ~SorelEventSource() = default;

  EventSourceInfo info;
  const EventSourceFieldInfo* findField(std::string_view name) const;

  bool hasStreams() const { return !streams_.empty(); }
  /// `pc` is kNone if there is no program counter.
  void fire(uint64_t time, uint64_t pc, const Members& fields);

  /// Called when a stream is created, enabled and disabled. Each returns an error code.
  virtual int32_t prepare(EventStream&) { return E_ok; }
  virtual int32_t join(EventStream& stream);
  virtual int32_t leave(EventStream& stream);

 protected:
  std::vector<std::shared_ptr<EventStream>> streams_;  // the enabled ones
};

/// The functions with which clients discover events and subscribe to them.
class SorelInstanceEvent final : public SorelAddOn {
 public:
  explicit SorelInstanceEvent(SorelInstance& instance);
  ~SorelInstanceEvent() override;

  SorelEventSource& addEventSource(EventSourceInfo info) {
    return addEventSource(std::make_unique<SorelEventSource>(std::move(info)));
  }
  SorelEventSource& addEventSource(std::unique_ptr<SorelEventSource> source);
  SorelEventSource* findEventSource(std::string_view name) const;

  /// Call this when a client has changed registers, memory or the like. While the simulation is stopped,
  /// clients get an event, so that they can update what they show.
  void notifyStateChanged();

 private:
  template <class Handler>
  void registerStreamFunction(const char* name, Handler handler);
  SorelValue create(const SorelIncomingRequest& request);
  void destroy(uint64_t esId);
  bool watch(uint64_t receiver);
  void forget(uint64_t receiver);

  std::vector<std::unique_ptr<SorelEventSource>> sources_;
  SorelEventSource& stateChanged_;
  std::vector<std::shared_ptr<EventStream>> streams_;  // by esId; null when destroyed
  std::vector<uint64_t> freeIds_;
  std::set<uint64_t> receivers_;  // instances whose removal is being watched
  const std::shared_ptr<SorelInstanceEvent*> self_ = std::make_shared<SorelInstanceEvent*>(this);
};

}  // namespace sorel
