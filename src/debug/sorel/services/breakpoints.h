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

/// What happens at a hit besides the event: a function "eventStream_..." is called for a stream.
struct BreakpointAction {
  std::string action;
  uint64_t esId = kNone;

  static auto fields() {
    return std::tuple{required("action", &BreakpointAction::action),
                      optional("esId", &BreakpointAction::esId)};
  }
};

/// A further condition that a model offers for breakpoints.
struct BreakpointConditionInfo {
  std::string name;
  std::string type;  // "Boolean", "NumberU64", "NumberS64", "NumberDouble" or "String"
  std::string description;
  std::vector<std::string> bptTypes;  // empty for all

  static auto fields() {
    using R = BreakpointConditionInfo;
    return std::tuple{required("name", &R::name), required("type", &R::type),
                      required("description", &R::description), optional("bptTypes", &R::bptTypes)};
  }
};

/// Where the program stands.
struct ProgramPlace {
  uint64_t time = 0;
  uint64_t pc = kNone;
  uint64_t pcSpaceId = 0;
};

/// "r", "w", "rw", or nothing, which leaves it to the model.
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
    return std::tuple{required("bptId", &R::bptId),
                      required("instId", &R::instId),
                      required("type", &R::type),
                      optional("address", &R::address),
                      optional("spaceId", &R::spaceId),
                      optional("size", &R::size),
                      optional("rwMode", &R::rwMode),
                      optional("rscId", &R::rscId),
                      optional("dontStop", &R::dontStop),
                      optional("noCallback", &R::noCallback),
                      optional("conditions", &R::conditions)};
  }
};

class SorelInstanceBreakpoint final : public SorelAddOn {
 public:
  explicit SorelInstanceBreakpoint(SorelInstance& instance);

  void addCondition(BreakpointConditionInfo condition) { conditions_.push_back(std::move(condition)); }

  // The model's part, beside registers that have events. Each answers an error code; the first may settle an
  // empty rwMode.
  std::function<int32_t(BreakpointInfo&)> set;
  std::function<int32_t(const BreakpointInfo&)> remove;

  /// The model has reached a breakpoint. `access` tells more about one for data: ACCESS_ADDR, ACCESS_SIZE,
  /// ACCESS_RW and ACCESS_DATA. False when no event tells of it.
  bool notifyBreakpointHit(uint64_t bptId, const ProgramPlace& place, const Members& access = {});
  /// The same for a register. Nobody else stops the simulation for it.
  void notifyRegisterBreakpointHit(uint64_t bptId, const ProgramPlace& place, const char* rwMode,
                                   const SorelValue& data);
  /// Null when there is none.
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
