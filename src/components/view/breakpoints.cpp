#include <algorithm>

#include "components/view/kumo_base.h"
#include "framework/text.h"

namespace kt {

using namespace eslapi;

namespace {

/// Lists show program breakpoints first, then those on registers, then those on memory.
int rank(const KUMOBptDescription_t& breakpoint) {
  switch (breakpoint.bptInfo.type) {
    case KUMO_BPT_REGISTER:
      return 1;
    case KUMO_BPT_MEMORY:
      return 2;
    default:
      return 0;
  }
}

bool watches(const KUMOBptRequest_t& request) {
  return request.type == KUMO_BPT_MEMORY || request.type == KUMO_BPT_REGISTER;
}

}  // namespace

KUMOReturn_t KUMOBase::KUMOBptGetList(uint32_t startIndex, uint32_t desiredNumOfBpts,
                                      uint32_t* actualNumOfBpts, KUMOBptDescription_t* breakpoints) {
  return onSimulationThread([&] {
    if (!actualNumOfBpts) {
      return fail(KUMO_STATUS_IllegalArgument,
                  "KUMOBptGetList(): pointer 'actualNumOfBpts' must not be zero.");
    }
    if (!breakpoints) {
      return fail(KUMO_STATUS_IllegalArgument, "KUMOBptGetList(): pointer 'breakpoints' must not be zero.");
    }
    return copyPage(breakpoints_, startIndex, desiredNumOfBpts, actualNumOfBpts, breakpoints);
  });
}

KUMOReturn_t KUMOBase::KUMOBptRead(uint32_t breakpointId, KUMOBptRequest_t* requestOut) {
  if (!requestOut) return KUMO_STATUS_IllegalArgument;
  return onSimulationThread([&] {
    const KUMOBptDescription_t* found = findBreakpoint(breakpointId);
    if (!found) return KUMO_STATUS_ArgNotSupported;
    *requestOut = found->bptInfo;
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOBptSet(KUMOBptRequest_t* request, uint32_t* breakpoint) {
  return onSimulationThread([&] {
    if (!request || !breakpoint) {
      return fail(KUMO_STATUS_IllegalArgument,
                  "KUMOBptSet(): Both pointer arguments 'request' and 'breakpoint_id' must not be 0.\n");
    }
    *breakpoint = 0;
    if (const Status status = checkBreakpoint(*request); status != KUMO_STATUS_OK) return status;
    if (!request->useFormalCondition) {
      request->useFormalCondition = true;
      request->formalCondition.conditionOperator = KUMO_BPT_COND_UNCONDITIONAL;
    }
    *breakpoint = addBreakpoint(*request);
    breakpointsChanged();
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::checkBreakpoint(const KUMOBptRequest_t& request) {
  const auto names = namesOf(request.type);
  const std::string kind(request.type < names.size() ? names[request.type] : "");
  const uint8_t trigger = request.triggerType;
  if (watches(request) && !trigger) {
    return fail(
        KUMO_STATUS_IllegalArgument,
        "KUMOBptSet(): No trigger type bit set in 'triggerType' for breakpoint of type '" + kind + "'.");
  }
  if (watches(request) && trigger > 7) {
    return fail(KUMO_STATUS_IllegalArgument,
                "KUMOBptSet(): Unsupported trigger type bit set in 'triggerType' for breakpoint of type '" +
                    kind + "'.");
  }
  if (request.type >= KUMO_BPT_USER_DEFINED) {
    return fail(
        KUMO_STATUS_ArgNotSupported,
        "KUMOBptSet(): There was an attempt to use an unknown user defined breakpoint type in this model.");
  }
  if (kind.empty()) {
    return fail(KUMO_STATUS_IllegalArgument,
                formatText("KUMOBptSet(): Unknown and unsupported breakpoint type '%u'.", request.type));
  }
  if (request.type == KUMO_BPT_EXCEPTION) {
    return fail(KUMO_STATUS_ArgNotSupported,
                "KUMOBptSet(): Breakpoint type 'eslapi::KUMO_BPT_EXCEPTION' is not supported.");
  }
  if (!(features.handledBreakpoints >> request.type & 1)) {
    return fail(KUMO_STATUS_ArgNotSupported,
                "KUMOBptSet(): Breakpoints of type '" + kind + "' are not supported in this model.");
  }
  if (request.formalCondition.conditionOperator > KUMO_BPT_COND_LESS_THAN_OR_EQUALS_SIGNED) {
    return fail(KUMO_STATUS_ArgNotSupported,
                "KUMOBptSet(): Unsupported condition operator set in 'formalCondition.conditionOperator'.");
  }
  if (request.type != KUMO_BPT_REGISTER) {
    const KUMOAddress_t& address = request.address.location;
    if (address.spaceId >= spaces_.size()) {
      return fail(KUMO_STATUS_GeneralError,
                  "KUMOBptSet(): Cannot find memory space requested by breakpoint.");
    }
    const DebugMemoryBlock* block = findMemoryBlock(address);
    const uint64_t range = request.type == KUMO_BPT_PROGRAM_RANGE ? request.sizeOfAddressRange : 0;
    if (!block || range > block->size - (address.addr - block->start)) {
      return fail(KUMO_STATUS_GeneralError, "KUMOBptSet(): Breakpoint for invalid address requested.");
    }
  }
  if (!request.useFormalCondition && !request.conditions.empty()) {
    return fail(KUMO_STATUS_ArgNotSupported,
                "KUMOBptSet(): Free form breakpoint conditions are not supported.");
  }
  return watches(request) ? checkWatched(request) : KUMO_STATUS_OK;
}

KUMOReturn_t KUMOBase::checkWatched(const KUMOBptRequest_t& request) {
  if (request.type == KUMO_BPT_REGISTER && request.regNumber >= registers_.size()) {
    return fail(
        KUMO_STATUS_GeneralError,
        formatText(
            "KUMOBptSet(): No register with index %u found when querying registers for register breakpoint.",
            request.regNumber));
  }
  const uint32_t watchable = request.type == KUMO_BPT_REGISTER
                                 ? registers_[request.regNumber].declaration.watchable
                                 : spaces_[request.address.location.spaceId].watchable;
  const uint32_t accesses = KUMO_BPT_TRIGGER_ON_READ | KUMO_BPT_TRIGGER_ON_WRITE;
  return request.triggerType & accesses & ~watchable ? KUMO_STATUS_ArgNotSupported : KUMO_STATUS_OK;
}

KUMOBptDescription_t* KUMOBase::findBreakpoint(uint32_t id) {
  const auto found = std::ranges::find(breakpoints_, id, &KUMOBptDescription_t::bptNumber);
  return found == breakpoints_.end() ? nullptr : &*found;
}

uint32_t KUMOBase::addBreakpoint(const KUMOBptRequest_t& request) {
  do {
    ++lastBreakpointId_;
  } while (lastBreakpointId_ == 0 || lastBreakpointId_ == kNone || findBreakpoint(lastBreakpointId_));
  const KUMOBptDescription_t breakpoint{lastBreakpointId_, request};
  breakpoints_.insert(std::ranges::upper_bound(breakpoints_, rank(breakpoint), {}, rank), breakpoint);
  return lastBreakpointId_;
}

KUMOReturn_t KUMOBase::KUMOBptClear(uint32_t breakpointId) {
  return onSimulationThread([&] {
    const auto removed = std::erase_if(breakpoints_, [&](const KUMOBptDescription_t& breakpoint) {
      return breakpointId == kNone ? breakpoint.bptInfo.temporary != 0 : breakpoint.bptNumber == breakpointId;
    });
    if (!removed) return KUMO_STATUS_GeneralError;
    breakpointsChanged();
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOBptConfigure(uint32_t breakpointId, KUMOBptConfigure_t configuration) {
  return onSimulationThread([&] {
    KUMOBptDescription_t* found = findBreakpoint(breakpointId);
    if (!found) {
      return fail(KUMO_STATUS_GeneralError,
                  formatText("KUMOBptConfigure(): No breakpoint with id=%u found.", breakpointId));
    }
    found->bptInfo.enabled = configuration == KUMO_BPT_Enable;
    breakpointsChanged();
    return KUMO_STATUS_OK;
  });
}

void KUMOBase::breakpointsChanged() {
  onBreakpointsChanged();
  callbacks.refresh(RefreshBreakpoints);
}

void KUMOBase::notifyBreakpointHit(uint32_t id) {
  if (id != stepBreakpointId_) callbacks.modeChange(KUMO_EXECMODE_Bpt, id);
}

KUMOReturn_t KUMOBase::KUMOExecSingleStep(uint32_t instructionCount, int8_t stepCycle, int8_t stepOver) {
  return onSimulationThread([&] {
    if (stepOver) return KUMO_STATUS_ArgNotSupported;
    if (mode() == KUMO_EXECMODE_Run) return KUMO_STATUS_TargetBusy;
    if (stepCycle) {
      if (executionControl.stepCycle.isUnbound()) return KUMO_STATUS_CmdNotSupported;
      return executionControl.stepCycle(instructionCount);
    }
    return instructionCount > 1 ? KUMO_STATUS_ArgNotSupported : stepInstruction();
  });
}

KUMOReturn_t KUMOBase::stepInstruction() {
  if (stepBreakpointId_ != kNone) return KUMO_STATUS_TargetBusy;
  KUMOBptRequest_t request{.enabled = 1, .type = KUMO_BPT_INST_STEP, .temporary = 1};
  request.address.location.addr = KUMOGetPC();
  stepBreakpointId_ = addBreakpoint(request);
  const Status status = run();
  if (status != KUMO_STATUS_OK) {
    std::erase_if(breakpoints_,
                  [&](const auto& breakpoint) { return breakpoint.bptNumber == stepBreakpointId_; });
    stepBreakpointId_ = kNone;
  }
  return status;
}

}  // namespace kt
