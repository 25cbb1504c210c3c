#include "debug/sorel/breakpoints.h"

#include <algorithm>

namespace sorel {

namespace {

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> texts) {
  return std::ranges::find(texts, text) != texts.end();
}

}  // namespace

SorelInstanceBreakpoint::SorelInstanceBreakpoint(SorelInstance& instance)
    : SorelAddOn(instance),
      hit_(instance.get<SorelInstanceEvent>().addEventSource(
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
    if (const int32_t code = destroy(bptId); code != E_ok) fail(code, "Failed to delete the breakpoint");
    return SorelValue();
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
  instance.registerFunction("breakpoint_getAdditionalConditions", [](auto& request) {
    if (!isOneOf(request.getArg("type", std::string()), {"", "code", "data", "register"})) {
      fail(E_unsupported_breakpoint_type, "Cannot get conditions for unrecognised breakpoint type.");
    }
    return SorelValue(std::vector<SorelValue>());  // no model has any
  });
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
  if (!isOneOf(info.rwMode, {"", "r", "w", "rw"})) {
    fail(E_invalid_rwMode, "The rwMode must be one of: r, w, rw or \"\"");
  }
  request.getOptionalArg("dontStop", info.dontStop);
  request.getOptionalArg("noCallback", info.noCallback);
  if (request.getOptionalArg("action", info.action) && !info.action.action.starts_with("eventStream_")) {
    fail(E_unsupported_argument_combination, "The action must be eventStream_*");
  }
  const auto conditions = request.getArg("conditions", SorelValueMap());
  if (!conditions.empty()) {
    SorelErrorException unknown(E_invalid_breakpoint_condition, "Invalid breakpoint condition");
    unknown.setName(conditions.begin()->first);
    throw unknown;
  }

  if (freeIds_.empty()) {
    freeIds_.push_back(breakpoints_.size());
    breakpoints_.emplace_back();
  }
  info.bptId = freeIds_.back();
  if (const int32_t code = set ? set(info) : E_not_implemented; code != E_ok)
    fail(code, "Fail to set the breakpoint");
  freeIds_.pop_back();
  breakpoints_[info.bptId] = info;
  return info.bptId;
}

const BreakpointInfo& SorelInstanceBreakpoint::breakpointOf(uint64_t bptId) const {
  if (bptId >= breakpoints_.size() || !breakpoints_[bptId])
    fail(E_unknown_breakpoint_id, "Unknown breakpoint id");
  return *breakpoints_[bptId];
}

int32_t SorelInstanceBreakpoint::destroy(uint64_t bptId) {
  const int32_t code = remove ? remove(*breakpoints_[bptId]) : E_not_implemented;
  if (code != E_ok) return code;
  breakpoints_[bptId].reset();
  freeIds_.push_back(bptId);
  return E_ok;
}

/// An action that fails once would fail at every hit, so its breakpoint goes.
void SorelInstanceBreakpoint::runAction(const BreakpointInfo& breakpoint) {
  if (breakpoint.action.action.empty()) return;
  Members args{{"esId", breakpoint.action.esId}};
  if (!isOneOf(breakpoint.action.action, {"eventStream_enable", "eventStream_disable"})) {
    args.emplace_back("action", breakpoint.action);
  }
  try {
    instance_.call(instance_.info().instId,
                   args.size() == 1 ? breakpoint.action.action : "eventStream_action", args);
  } catch (const SorelErrorException& error) {
    sorelLogWarning(instance_.info().instName, "breakpoint action '" + breakpoint.action.action +
                                                   "' failed (" + errorCodeText(error.getCode()) +
                                                   "), deleting breakpoint\n");
    if (breakpoints_[breakpoint.bptId] && destroy(breakpoint.bptId) != E_ok) {
      breakpoints_[breakpoint.bptId]->action = {};
    }
  }
}

void SorelInstanceBreakpoint::notifyBreakpointHit(uint64_t bptId, uint64_t time, uint64_t pc,
                                                  uint64_t pcSpaceId, const Members& access) {
  const BreakpointInfo breakpoint = breakpointOf(bptId);
  runAction(breakpoint);
  if (breakpoint.noCallback) return;
  Members fields{{"PC", pc}, {"BPT_ID", bptId}, {"PC_SPACE_ID", pcSpaceId}};
  if (breakpoint.dontStop) fields.emplace_back("DONT_STOP", true);
  fields.insert(fields.end(), access.begin(), access.end());
  hit_.fire(time, pc, fields);
}

}  // namespace sorel
