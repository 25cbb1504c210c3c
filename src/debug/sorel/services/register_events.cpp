#include "debug/sorel/services/register_events.h"

#include <algorithm>
#include <utility>

#include "debug/sorel/services/resources.h"

namespace sorel {

namespace {

using Kind = RegisterEvent::Kind;

std::vector<EventSourceFieldInfo> fieldsOf(Kind kind) {
  std::vector<EventSourceFieldInfo> fields = {
      {"REGISTER", "uint", 8, "The Sorel rscId of the register accessed."}};
  if (kind == Kind::Read) {
    fields.push_back({"DEBUG", "bool", 1, "True if the read originated from a debug access."});
    fields.push_back({"VALUE", "", 0, "The value that was read."});
  } else {
    fields.push_back({"DEBUG", "bool", 1, "True if the update originated from a debug access."});
    fields.push_back({"OLD_VALUE", "", 0, "The value that would have been read before the access was made."});
    fields.push_back({"NEW_VALUE", "", 0, "The value that would be read after the access was made."});
  }
  return fields;
}

/// The type and the size of a field that holds the register's value.
std::pair<std::string, uint64_t> valueOf(const ResourceInfo& info) {
  constexpr uint64_t kSizes[] = {0, 1, 2, 4, 4, 8, 8, 8, 8};  // by the number of whole bytes
  if (info.bitWidth >= 72) return {"uint[]", 0};
  const uint64_t size = kSizes[info.bitWidth / 8];
  if (info.type.empty() || info.type == "numeric" || info.type == "noValue") return {"uint", size};
  if (info.type == "numericSigned") return {"int", size};
  if (info.type == "numericFp") return {"float", size};
  if (info.type == "string") return {"string", size};
  throw SorelInternalError("Invalid resource type");
}

/// The value that a resource's own function reads.
SorelValue readValue(const SorelInstanceResource::ResourceEntry& resource) {
  ResourceReadResult result;
  if (!resource.read || resource.read(resource.info, result) != E_ok) return {};
  if (!result.strings.empty()) return result.strings[0];
  if (result.data.empty()) return {};
  return resource.info.wordCount() > 1 ? SorelValue(result.data) : SorelValue(result.data[0]);
}

}  // namespace

// --- The breakpoints of some registers ---

void RegisterBreakpointList::add(const BreakpointInfo& breakpoint) {
  if (!breakpoint.rscId) throw SorelInternalError("Tried to set a register breakpoint with an invalid rscId");
  if (!isAccessMode(breakpoint.rwMode)) throw SorelInternalError("Invalid register breakpoint");
  breakpoints_.push_back(breakpoint);
}

void RegisterBreakpointList::remove(uint64_t bptId) {
  const auto found = std::ranges::find(breakpoints_, bptId, &BreakpointInfo::bptId);
  if (found != breakpoints_.end()) breakpoints_.erase(found);
}

// --- One event ---

RegisterEvent::RegisterEvent(SorelInstance& instance, Kind kind, std::string name, std::string description)
    : SorelEventSource(
          {.name = std::move(name), .description = std::move(description), .fieldInfos = fieldsOf(kind)}),
      kind(kind),
      instance_(instance),
      uses_(info.fieldInfos.size()) {}

int32_t RegisterEvent::join(EventStream& stream) {
  const auto isKnown = [this](const std::string& name) { return findField(name) != nullptr; };
  if (!std::ranges::all_of(stream.fields(), isKnown)) return E_error_enabling_event_stream;
  countUses(stream, 1);
  const int32_t code = SorelEventSource::join(stream);
  if (onWatched) onWatched();
  return code;
}

int32_t RegisterEvent::leave(EventStream& stream) {
  countUses(stream, -1);
  const int32_t code = SorelEventSource::leave(stream);
  if (onWatched) onWatched();
  return code;
}

/// A stream with an empty list of fields gets all of them.
void RegisterEvent::countUses(const EventStream& stream, int change) {
  const auto& names = stream.fields();
  for (size_t field = 0; field < uses_.size(); ++field)
    if (names.empty() || std::ranges::find(names, info.fieldInfos[field].name) != names.end())
      uses_[field] += change;
}

void RegisterEvent::addBreakpoint(const BreakpointInfo& breakpoint) {
  breakpoints_.add(breakpoint);
  if (onWatched) onWatched();
}

void RegisterEvent::removeBreakpoint(uint64_t bptId) {
  breakpoints_.remove(bptId);
  if (onWatched) onWatched();
}

void RegisterEvent::access(const Access& access, const ProgramPlace& place) {
  if (hasStreams()) {
    const SorelValue* const values[] = {&access.before, &access.after};
    Members fields;
    const auto add = [&](size_t field, const SorelValue& value) {
      if (isWanted(field)) fields.emplace_back(info.fieldInfos[field].name, value);
    };
    add(0, access.rscId);
    add(1, access.isDebug);
    for (size_t field = 2; field < uses_.size(); ++field) add(field, *values[field - 2]);
    fire(place.time, access.instruction.value_or(place.pc), fields);
  }
  if (access.isDebug) return;
  const auto watching = breakpoints_.all();  // a client that handles a hit may change the list
  for (const BreakpointInfo& breakpoint : watching) {
    if (breakpoint.rscId != access.rscId) continue;
    const bool isArray = access.after.type() == SorelValue::Type::Array;
    instance_.get<SorelInstanceBreakpoint>().notifyRegisterBreakpointHit(
        breakpoint.bptId, place, kind == Kind::Read ? "r" : "w",
        isArray ? access.after : SorelValue(std::vector{access.after}));
  }
}

// --- All events of an instance ---

RegisterEvent& SorelInstanceRegisterEvents::begin(Kind kind, const std::string& name,
                                                  const std::string& description) {
  const auto known = std::ranges::find_if(
      open_, [&](const auto& event) { return event->kind == kind && event->info.name == name; });
  RegisterEvent& event =
      known != open_.end()
          ? **known
          : *open_.emplace_back(std::make_unique<RegisterEvent>(instance_, kind, name, description));
  if (!description.empty()) event.info.description = description;
  return *(current_[static_cast<size_t>(kind)] = &event);
}

void SorelInstanceRegisterEvents::add(uint64_t rscId) {
  for (RegisterEvent* event : current_)
    if (event) event->registers.push_back(rscId);
}

void SorelInstanceRegisterEvents::finalize() {
  current_ = {};
  // Updates first: they copy the register's `read`, which must not report anything yet.
  std::ranges::stable_sort(open_, std::greater(), [](const auto& event) { return event->kind; });
  while (!open_.empty()) {
    describe(*open_.front());
    instance_.get<SorelInstanceEvent>().addEventSource(std::move(open_.front()));
    open_.erase(open_.begin());
  }
}

void SorelInstanceRegisterEvents::describe(RegisterEvent& event) {
  if (event.registers.empty()) throw SorelInternalError("Register event has 0 associated registers.");
  auto& resources = instance_.get<SorelInstanceResource>();
  auto& fields = event.info.fieldInfos;
  std::string type;
  uint64_t size = 0;
  for (const uint64_t rscId : event.registers) {
    auto* resource = resources.getResource(rscId);
    if (!resource) throw SorelInternalError("Register event is associated with invalid resource");
    const ResourceInfo& info = resource->info;
    fields[0].enums.push_back({rscId, info.name, info.description});

    const auto [itsType, itsSize] = valueOf(info);
    const auto isWhole = [](const std::string& type) { return type == "uint" || type == "int"; };
    if (type.empty() || itsType == "uint[]")
      type = itsType;
    else if (type != itsType && !(type == "uint[]" && isWhole(itsType)))
      throw SorelInternalError("Register event has mismatched resource types");
    size = type == "uint[]" ? 0 : std::max(size, itsSize);
    watched_[rscId][static_cast<size_t>(event.kind)] = &event;
    watchClients(event, *resource);
  }
  for (size_t field = 2; field < fields.size(); ++field) {
    fields[field].type = type;
    fields[field].sizeInBytes = size;
  }
}

/// Also reports what clients do to a register.
void SorelInstanceRegisterEvents::watchClients(RegisterEvent& event,
                                               SorelInstanceResource::ResourceEntry& resource) {
  const auto report = [this, &event](uint64_t rscId, const SorelValue& before, const SorelValue& after) {
    const auto time = instance_.call<SimulationTimeObject>(kEngineId, "simulationTime_get").ticks;
    event.access({rscId, before, after, true}, {.time = time});
  };
  const SorelInstanceResource::ResourceEntry own = resource;
  if (event.kind == Kind::Read) {
    resource.read = [own, report, &event](const ResourceInfo& info, ResourceReadResult& result) {
      const int32_t code = own.read ? own.read(info, result) : E_not_implemented;
      if (code != E_ok || !event.hasStreams()) return code;
      const SorelValue value = readValue(own);
      report(info.rscId, value, value);
      return code;
    };
  } else {
    resource.write = [own, report, &event](const ResourceInfo& info, const ResourceWriteValue& value) {
      const SorelValue before = event.hasStreams() ? readValue(own) : SorelValue();
      const int32_t code = own.write ? own.write(info, value) : E_not_implemented;
      if (code == E_ok && event.hasStreams()) report(info.rscId, before, readValue(own));
      return code;
    };
  }
}

// --- Breakpoints ---

std::optional<int32_t> SorelInstanceRegisterEvents::setBreakpoint(BreakpointInfo& breakpoint) {
  const auto found = breakpoint.rscId ? watched_.find(*breakpoint.rscId) : watched_.end();
  if (found == watched_.end()) return std::nullopt;
  const auto [read, update] = found->second;
  RegisterEvent* const onRead = breakpoint.rwMode != "w" ? read : nullptr;
  RegisterEvent* const onUpdate = breakpoint.rwMode != "r" ? update : nullptr;
  if (!onRead && !onUpdate) return E_error_setting_breakpoint;
  breakpoint.rwMode = !onUpdate ? "r" : !onRead ? "w" : "rw";
  for (RegisterEvent* event : {onRead, onUpdate})
    if (event) event->addBreakpoint(breakpoint);
  return E_ok;
}

std::optional<int32_t> SorelInstanceRegisterEvents::removeBreakpoint(const BreakpointInfo& breakpoint) {
  const auto found = breakpoint.rscId ? watched_.find(*breakpoint.rscId) : watched_.end();
  if (found == watched_.end()) return std::nullopt;
  for (RegisterEvent* event : found->second)
    if (event) event->removeBreakpoint(breakpoint.bptId);
  return E_ok;
}

}  // namespace sorel
