#include "debug/sorel/services/breakpoints.h"

#include <algorithm>

#include "debug/sorel/json_text.h"
#include "debug/sorel/services/register_events.h"

namespace sorel {

namespace {

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> texts) {
  return std::ranges::find(texts, text) != texts.end();
}

[[noreturn]] void refuseCondition(const char* complaint, std::string_view name, const char* member = nullptr,
                                  std::string_view expected = {}) {
  std::string data = "{\"name\":" + jsonQuote(name);
  if (member) data += ",\"" + std::string(member) + "\":" + jsonQuote(expected);
  throw SorelErrorException(E_invalid_breakpoint_condition, complaint, data + "}");
}

}  // namespace

bool isAccessMode(std::string_view rwMode) { return isOneOf(rwMode, {"", "r", "w", "rw"}); }

SorelInstanceBreakpoint::SorelInstanceBreakpoint(SorelInstance& instance)
    : SorelAddOn(instance),
      events_(instance.get<SorelInstanceEvent>()),
      registerEvents_(instance.get<SorelInstanceRegisterEvents>()),
      hit_(events_.addEventSource(
          {.name = "SOREL_BREAKPOINT_HIT",
           .description = "This event is generated whenever a breakpoint is hit.",
           .fieldInfos = {
               {"BPT_ID", "uint", 8, "Breakpoint id of the breakpoint which was hit."},
               {"PC", "uint", 8, "PC value when the breakpoint was hit."},
               {"PC_SPACE_ID", "uint", 8, "Memory space id of the PC value when the breakpoint was hit."},
               {"ACCESS_ADDR", "uint", 8, "Address of the access which hit a data breakpoint."},
               {"ACCESS_SIZE", "uint", 8, "Size in bytes of the access which hit a data breakpoint."},
               {"ACCESS_RW", "string", 0,
                "Either \"r\" or \"w\": rwMode of the access which hit a data or register breakpoints."},
               {"ACCESS_DATA", "uint", 8,
                "Array of NumberU64. Transferred read-data or write-data of the access which hit a data breakpoint."},
               {"TYPE", "string", 0, "Breakpoint type. Is one of: code, data or register."},
               {"DONT_STOP", "bool", 1,
                "If true: The simulation time did not stop because of this breakpoint hit."}}})) {
  instance.registerFunction("breakpoint_set", [this](auto& request) { return create(request); });
  instance.registerFunction("breakpoint_delete", [this](auto& request) {
    const auto bptId = request.template getArg<uint64_t>("bptId");
    breakpointOf(bptId);
    require(destroy(bptId), "Failed to delete the breakpoint");
  });
  instance.registerFunction("breakpoint_getList", [this](auto& request) {
    std::vector<BreakpointInfo> infos;
    uint64_t bptId = 0;
    if (request.getOptionalArg("bptId", bptId)) {
      infos.push_back(breakpointOf(bptId));
    } else {
      for (const auto& breakpoint : breakpoints_) {
        if (breakpoint) infos.push_back(*breakpoint);
      }
    }
    return SorelValue(infos);
  });
  instance.registerFunction("breakpoint_getAdditionalConditions", [this](auto& request) {
    const std::string type = request.getArg("type", std::string());
    if (!isOneOf(type, {"", "code", "data", "register"})) {
      fail(E_unsupported_breakpoint_type, "Cannot get conditions for unrecognised breakpoint type.");
    }
    std::vector<BreakpointConditionInfo> infos;
    for (const BreakpointConditionInfo& condition : conditions_) {
      if (type.empty() || std::ranges::find(condition.bptTypes, type) != condition.bptTypes.end())
        infos.push_back(condition);
    }
    return SorelValue(infos);
  });
}

void SorelInstanceBreakpoint::checkConditions(const BreakpointInfo& breakpoint) const {
  for (const auto& [name, value] : breakpoint.conditions) {
    const auto known = std::ranges::find(conditions_, name, &BreakpointConditionInfo::name);
    if (known == conditions_.end()) refuseCondition("Invalid breakpoint condition", name);
    if (value.typeName() != known->type)
      refuseCondition("Breakpoint condition has invalid type", name, "expectedType", known->type);
    if (!known->bptTypes.empty() &&
        std::ranges::find(known->bptTypes, breakpoint.type) == known->bptTypes.end())
      refuseCondition("Breakpoint condition is not valid for this breakpoint type", name, "bptType",
                      breakpoint.type);
  }
}

SorelValue SorelInstanceBreakpoint::create(const SorelIncomingRequest& request) {
  BreakpointInfo info{.instId = request.getCallerInstId(), .type = request.getArg<std::string>("type")};
  if (isOneOf(info.type, {"code", "data"})) {
    info.address = request.getArg<uint64_t>("address");
    info.spaceId = request.getArg<uint64_t>("spaceId");
    info.size = request.getArg("size", uint64_t{0});
  } else if (info.type == "register") {
    info.rscId = request.getArg<uint64_t>("rscId");
  } else {
    fail(E_unsupported_breakpoint_type, "Breakpoint type must be one of: code, data or register");
  }
  if (info.type != "code") info.rwMode = request.getArg("rwMode", std::string());
  if (!isAccessMode(info.rwMode)) {
    fail(E_invalid_rwMode, "The rwMode must be one of: r, w, rw or \"\"");
  }
  request.getOptionalArg("dontStop", info.dontStop);
  request.getOptionalArg("noCallback", info.noCallback);
  if (request.getOptionalArg("action", info.action) && !info.action.action.starts_with("eventStream_")) {
    fail(E_unsupported_argument_combination, "The action must be eventStream_*");
  }
  request.getOptionalArg("conditions", info.conditions);
  checkConditions(info);

  if (freeIds_.empty()) {
    freeIds_.push_back(breakpoints_.size());
    breakpoints_.emplace_back();
  }
  info.bptId = freeIds_.back();
  const auto code = registerEvents_.setBreakpoint(info);
  require(code ? *code : set ? set(info) : E_not_implemented, "Fail to set the breakpoint");
  freeIds_.pop_back();
  breakpoints_[info.bptId] = info;
  return info.bptId;
}

const BreakpointInfo* SorelInstanceBreakpoint::find(uint64_t bptId) const {
  return bptId < breakpoints_.size() && breakpoints_[bptId] ? &*breakpoints_[bptId] : nullptr;
}

const BreakpointInfo& SorelInstanceBreakpoint::breakpointOf(uint64_t bptId) const {
  const BreakpointInfo* breakpoint = find(bptId);
  if (!breakpoint) fail(E_unknown_breakpoint_id, "Unknown breakpoint id");
  return *breakpoint;
}

int32_t SorelInstanceBreakpoint::destroy(uint64_t bptId) {
  const BreakpointInfo& breakpoint = *breakpoints_[bptId];
  auto code = registerEvents_.removeBreakpoint(breakpoint);
  if (!code) code = remove ? remove(breakpoint) : E_not_implemented;
  if (*code != E_ok) return *code;
  breakpoints_[bptId].reset();
  freeIds_.push_back(bptId);
  return E_ok;
}

/// An action that fails once would fail at every hit, so its breakpoint is deleted.
void SorelInstanceBreakpoint::runAction(const BreakpointInfo& breakpoint) {
  if (breakpoint.action.action.empty()) return;
  Members args{{"esId", breakpoint.action.esId}};
  if (!isOneOf(breakpoint.action.action, {"eventStream_enable", "eventStream_disable"})) {
    args.emplace_back("action", breakpoint.action);
  }
  const auto warn = [&](const std::string& text) {
    sorelLogWarning(instance_.info().instName, "SorelInstanceBreakpoint::beginBreakpointHit(): " + text);
  };
  try {
    instance_.call(instance_.info().instId,
                   args.size() == 1 ? breakpoint.action.action : "eventStream_action", args);
  } catch (const SorelErrorException& error) {
    warn("breakpoint action '" + breakpoint.action.action + "' failed (" + errorCodeText(error.getCode()) +
         "), deleting breakpoint\n");
    if (!find(breakpoint.bptId)) return;
    if (const int32_t code = destroy(breakpoint.bptId); code != E_ok) {
      warn("deleting breakpoint failed (" + errorCodeText(code) + "), disabling action\n");
      breakpoints_[breakpoint.bptId]->action = {};
    }
  }
}

bool SorelInstanceBreakpoint::notifyBreakpointHit(uint64_t bptId, const ProgramPlace& place,
                                                  const Members& access) {
  if (!find(bptId)) {
    sorelLogError(instance_.info().instName,
                  "SorelInstanceBreakpoint::beginBreakpointHit(): unknown breakpoint id " +
                      std::to_string(bptId) + "\n");
    return false;
  }
  const BreakpointInfo breakpoint = *find(bptId);
  runAction(breakpoint);
  if (breakpoint.noCallback) return false;
  Members fields{{"PC", place.pc}, {"BPT_ID", bptId}, {"PC_SPACE_ID", place.pcSpaceId}};
  if (breakpoint.dontStop) fields.emplace_back("DONT_STOP", true);
  fields.insert(fields.end(), access.begin(), access.end());
  hit_.fire(place.time, place.pc, fields);
  return true;
}

void SorelInstanceBreakpoint::notifyRegisterBreakpointHit(uint64_t bptId, const ProgramPlace& place,
                                                          const char* rwMode, const SorelValue& data) {
  const bool stops = find(bptId) && !find(bptId)->dontStop;
  if (!notifyBreakpointHit(bptId, place, {{"ACCESS_RW", rwMode}, {"ACCESS_DATA", data}}) || !stops) return;
  try {
    instance_.call(kEngineId, "simulationTime_stop");
    events_.notifyStateChanged();
  } catch (const SorelErrorException& error) {  // must not reach the program that used the register
    sorelLogWarning(instance_.info().instName,
                    std::string("A breakpoint couldn't stop the simulation: ") + error.what() + "\n");
  }
}

}  // namespace sorel
