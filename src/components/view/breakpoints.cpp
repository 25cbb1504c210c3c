#include "components/view/breakpoints.h"

#include <algorithm>

#include "foundations/text.h"

namespace kt {

using namespace eslapi;

namespace {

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

KUMOReturn_t Breakpoints::getList(uint32_t start, uint32_t desired, uint32_t* actual,
                                  KUMOBptDescription_t* out) const {
  if (!actual) {
    return error_.fail(KUMO_STATUS_IllegalArgument,
                       "KUMOBptGetList(): pointer 'actualNumOfBpts' must not be zero.");
  }
  if (!out) {
    return error_.fail(KUMO_STATUS_IllegalArgument,
                       "KUMOBptGetList(): pointer 'breakpoints' must not be zero.");
  }
  return copyPage(all_, start, desired, actual, out);
}

KUMOReturn_t Breakpoints::get(uint32_t id, KUMOBptRequest_t* out) const {
  if (!out) return KUMO_STATUS_IllegalArgument;
  const KUMOBptDescription_t* found = find(id);
  if (!found) return KUMO_STATUS_ArgNotSupported;
  *out = found->bptInfo;
  return KUMO_STATUS_OK;
}

KUMOReturn_t Breakpoints::set(const Targets& targets, KUMOBptRequest_t* request, uint32_t* id) {
  if (!request || !id) {
    return error_.fail(KUMO_STATUS_IllegalArgument,
                       "KUMOBptSet(): Both pointer arguments 'request' and 'breakpoint_id' must not be 0.\n");
  }
  *id = 0;
  if (const Status status = check(targets, *request); status != KUMO_STATUS_OK) return status;
  if (!request->useFormalCondition) {
    request->useFormalCondition = true;
    request->formalCondition.conditionOperator = KUMO_BPT_COND_UNCONDITIONAL;
  }
  *id = add(*request);
  return KUMO_STATUS_OK;
}

KUMOReturn_t Breakpoints::check(const Targets& targets, const KUMOBptRequest_t& request) {
  const auto names = namesOf(request.type);
  const std::string kind(request.type < names.size() ? names[request.type] : "");
  const uint8_t trigger = request.triggerType;
  if (watches(request) && !trigger) {
    return error_.fail(
        KUMO_STATUS_IllegalArgument,
        "KUMOBptSet(): No trigger type bit set in 'triggerType' for breakpoint of type '" + kind + "'.");
  }
  if (watches(request) && trigger > 7) {
    return error_.fail(
        KUMO_STATUS_IllegalArgument,
        "KUMOBptSet(): Unsupported trigger type bit set in 'triggerType' for breakpoint of type '" + kind +
            "'.");
  }
  if (request.type >= KUMO_BPT_USER_DEFINED) {
    return error_.fail(
        KUMO_STATUS_ArgNotSupported,
        "KUMOBptSet(): There was an attempt to use an unknown user defined breakpoint type in this model.");
  }
  if (kind.empty()) {
    return error_.fail(
        KUMO_STATUS_IllegalArgument,
        formatText("KUMOBptSet(): Unknown and unsupported breakpoint type '%u'.", request.type));
  }
  if (request.type == KUMO_BPT_EXCEPTION) {
    return error_.fail(KUMO_STATUS_ArgNotSupported,
                       "KUMOBptSet(): Breakpoint type 'eslapi::KUMO_BPT_EXCEPTION' is not supported.");
  }
  if (!(targets.handledTypes >> request.type & 1)) {
    return error_.fail(KUMO_STATUS_ArgNotSupported,
                       "KUMOBptSet(): Breakpoints of type '" + kind + "' are not supported in this model.");
  }
  const auto condition = request.formalCondition.conditionOperator;
  const bool isForThread = condition == KUMO_BPT_COND_THREAD && !watches(request);
  if (condition > KUMO_BPT_COND_LESS_THAN_OR_EQUALS_SIGNED && !isForThread) {
    return error_.fail(
        KUMO_STATUS_ArgNotSupported,
        "KUMOBptSet(): Unsupported condition operator set in 'formalCondition.conditionOperator'.");
  }
  if (request.type != KUMO_BPT_REGISTER) {
    const KUMOAddress_t& address = request.address.location;
    if (address.spaceId >= targets.memory.size()) {
      return error_.fail(KUMO_STATUS_GeneralError,
                         "KUMOBptSet(): Cannot find memory space requested by breakpoint.");
    }
    const DebugMemoryBlock* block = targets.memory.findBlock(address);
    const uint64_t range = request.type == KUMO_BPT_PROGRAM_RANGE ? request.sizeOfAddressRange : 0;
    if (!block || range > block->size - (address.addr - block->start)) {
      return error_.fail(KUMO_STATUS_GeneralError, "KUMOBptSet(): Breakpoint for invalid address requested.");
    }
  }
  if (!request.useFormalCondition && !request.conditions.empty()) {
    return error_.fail(KUMO_STATUS_ArgNotSupported,
                       "KUMOBptSet(): Free form breakpoint conditions are not supported.");
  }
  return watches(request) ? checkWatched(targets, request) : KUMO_STATUS_OK;
}

KUMOReturn_t Breakpoints::checkWatched(const Targets& targets, const KUMOBptRequest_t& request) {
  const bool isRegister = request.type == KUMO_BPT_REGISTER;
  if (isRegister && request.regNumber >= targets.registers.size()) {
    return error_.fail(
        KUMO_STATUS_GeneralError,
        formatText(
            "KUMOBptSet(): No register with index %u found when querying registers for register breakpoint.",
            request.regNumber));
  }
  const uint32_t watchable = isRegister ? targets.registers[request.regNumber].watchable
                                        : targets.memory[request.address.location.spaceId].watchable;
  const uint32_t accesses = KUMO_BPT_TRIGGER_ON_READ | KUMO_BPT_TRIGGER_ON_WRITE;
  return request.triggerType & accesses & ~watchable ? KUMO_STATUS_ArgNotSupported : KUMO_STATUS_OK;
}

const KUMOBptDescription_t* Breakpoints::find(uint32_t id) const {
  const auto found = std::ranges::find(all_, id, &KUMOBptDescription_t::bptNumber);
  return found == all_.end() ? nullptr : &*found;
}

uint32_t Breakpoints::add(const KUMOBptRequest_t& request) {
  do {
    ++lastId_;
  } while (lastId_ == 0 || lastId_ == kNone || find(lastId_));
  const KUMOBptDescription_t breakpoint{lastId_, request};
  all_.insert(std::ranges::upper_bound(all_, rank(breakpoint), {}, rank), breakpoint);
  return lastId_;
}

KUMOReturn_t Breakpoints::clear(uint32_t id) {
  const auto removed = std::erase_if(all_, [&](const KUMOBptDescription_t& breakpoint) {
    return id == kNone ? breakpoint.bptInfo.temporary != 0 : breakpoint.bptNumber == id;
  });
  return removed ? KUMO_STATUS_OK : KUMO_STATUS_GeneralError;
}

KUMOReturn_t Breakpoints::configure(uint32_t id, KUMOBptConfigure_t configuration) {
  const auto found = std::ranges::find(all_, id, &KUMOBptDescription_t::bptNumber);
  if (found == all_.end()) {
    return error_.fail(KUMO_STATUS_GeneralError,
                       formatText("KUMOBptConfigure(): No breakpoint with id=%u found.", id));
  }
  found->bptInfo.enabled = configuration == KUMO_BPT_Enable;
  return KUMO_STATUS_OK;
}

bool Breakpoints::beginStep(uint64_t address) {
  if (step_ != kNone) return false;
  KUMOBptRequest_t request{.enabled = 1, .type = KUMO_BPT_INST_STEP, .temporary = 1};
  request.address.location.addr = address;
  step_ = add(request);
  return true;
}

void Breakpoints::cancelStep() {
  std::erase_if(all_, [&](const KUMOBptDescription_t& breakpoint) { return breakpoint.bptNumber == step_; });
  step_ = kNone;
}

}  // namespace kt
