// Breakpoints of an instance that executes software.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "debug/sorel/services/events.h"

namespace sorel {

class SorelInstanceRegisterEvents;

/// A function "eventStream_..." that is called for an event stream at every hit.
struct BreakpointAction {
  std::string action;
  uint64_t esId = kNone;

  static auto fields() {
    return kt::listOf(required("action", &BreakpointAction::action),
                      optional("esId", &BreakpointAction::esId));
  }
};

/// An additional condition that a model offers for breakpoints.
struct BreakpointConditionInfo {
  std::string name;
  std::string type;  // "Boolean", "NumberU64", "NumberS64", "NumberDouble" or "String"
  std::string description;
  std::vector<std::string> bptTypes;  // empty for all

  static auto fields() {
    using R = BreakpointConditionInfo;
    return kt::listOf(required("name", &R::name), required("type", &R::type),
                      required("description", &R::description), optional("bptTypes", &R::bptTypes));
  }
};

/// Where the program is, and when.
struct ProgramPlace {
  uint64_t time = 0;
  uint64_t pc = kNone;
  uint64_t pcSpaceId = 0;
};

/// Whether the text is "r", "w", "rw", or empty, which leaves the choice to the model.
bool isAccessMode(std::string_view rwMode);

struct BreakpointInfo {
  uint64_t bptId = kNone;
  uint64_t instId = 0;              // the client that set it
  std::string type;                 // "code", "data" or "register"
  std::optional<uint64_t> address;  // of code and data
  std::optional<uint64_t> spaceId;
  std::optional<uint64_t> size;   // in bytes; 0 is the exact address
  std::string rwMode;             // "r", "w", "rw" or empty, for data and registers
  std::optional<uint64_t> rscId;  // of a register
  bool dontStop = false;
  bool noCallback = false;
  SorelValueMap conditions;
  BreakpointAction action;

  static auto fields() {
    using R = BreakpointInfo;
    return kt::listOf(
        required("bptId", &R::bptId), required("instId", &R::instId), required("type", &R::type),
        optional("address", &R::address), optional("spaceId", &R::spaceId), optional("size", &R::size),
        optional("rwMode", &R::rwMode), optional("rscId", &R::rscId), optional("dontStop", &R::dontStop),
        optional("noCallback", &R::noCallback), optional("conditions", &R::conditions));
  }
};

class SorelInstanceBreakpoint final : public SorelAddOn {
 public:
  explicit SorelInstanceBreakpoint(SorelInstance& instance);

  void addCondition(BreakpointConditionInfo condition) { conditions_.push_back(std::move(condition)); }

  // Implemented by the model, except for registers that have events. Both return an error code. `set` may
  // fill in an empty rwMode.
  std::function<int32_t(BreakpointInfo&)> set;
  std::function<int32_t(const BreakpointInfo&)> remove;

  /// Reports the hit of a breakpoint. For a data breakpoint, `access` contains ACCESS_ADDR, ACCESS_SIZE,
  /// ACCESS_RW and ACCESS_DATA. Returns false if clients get no event.
  bool notifyBreakpointHit(uint64_t bptId, const ProgramPlace& place, const Members& access = {});
  /// Reports the hit of a register breakpoint. This also stops the simulation, because the model doesn't.
  void notifyRegisterBreakpointHit(uint64_t bptId, const ProgramPlace& place, const char* rwMode,
                                   const SorelValue& data);
  /// Null if there is no such breakpoint.
  const BreakpointInfo* find(uint64_t bptId) const;

 private:
  SorelValue create(const SorelIncomingRequest& request);
  int32_t destroy(uint64_t bptId);
  void checkConditions(const BreakpointInfo& breakpoint) const;
  void runAction(const BreakpointInfo& breakpoint);
  const BreakpointInfo& breakpointOf(uint64_t bptId) const;

  SorelInstanceEvent& events_;
  SorelInstanceRegisterEvents& registerEvents_;
  SorelEventSource& hit_;
  std::vector<BreakpointConditionInfo> conditions_;
  std::vector<std::optional<BreakpointInfo>> breakpoints_;  // by bptId
  std::vector<uint64_t> freeIds_;
};

}  // namespace sorel
