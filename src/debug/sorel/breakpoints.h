// Breakpoints of an instance that executes software.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "debug/sorel/events.h"

namespace sorel {

/// What happens at a hit besides the event: a function "eventStream_..." is called for a stream.
struct BreakpointAction {
  std::string action;
  uint64_t esId = kNone;

  static auto fields() {
    return std::tuple{required("action", &BreakpointAction::action),
                      optional("esId", &BreakpointAction::esId)};
  }
};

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
  BreakpointAction action;

  static auto fields() {
    using R = BreakpointInfo;
    return std::tuple{required("bptId", &R::bptId),       required("instId", &R::instId),
                      required("type", &R::type),         optional("address", &R::address),
                      optional("spaceId", &R::spaceId),   optional("size", &R::size),
                      optional("rwMode", &R::rwMode),     optional("rscId", &R::rscId),
                      optional("dontStop", &R::dontStop), optional("noCallback", &R::noCallback)};
  }
};

class SorelInstanceBreakpoint final : public SorelAddOn {
 public:
  explicit SorelInstanceBreakpoint(SorelInstance& instance);

  // The model's part. Each answers an error code; the first may settle an empty rwMode.
  std::function<int32_t(BreakpointInfo&)> set;
  std::function<int32_t(const BreakpointInfo&)> remove;

  /// The model has reached a breakpoint. `access` tells more about a data or register breakpoint:
  /// ACCESS_ADDR, ACCESS_SIZE, ACCESS_RW and ACCESS_DATA.
  void notifyBreakpointHit(uint64_t bptId, uint64_t time, uint64_t pc, uint64_t pcSpaceId,
                           const Members& access = {});

 private:
  SorelValue create(const SorelIncomingRequest& request);
  int32_t destroy(uint64_t bptId);
  void runAction(const BreakpointInfo& breakpoint);
  const BreakpointInfo& breakpointOf(uint64_t bptId) const;

  EventSource& hit_;
  std::vector<std::optional<BreakpointInfo>> breakpoints_;  // by bptId
  std::vector<uint64_t> freeIds_;
};

}  // namespace sorel
