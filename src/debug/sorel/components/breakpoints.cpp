#include "debug/sorel/components/parts.h"

#include <algorithm>
#include <map>

#include "components/core_control.h"
#include "components/view/client.h"
#include "debug/sorel/services/breakpoints.h"
#include "debug/sorel/services/resources.h"

namespace sorel {

using namespace eslapi;

namespace {

// Conditions that the core can check before it stops.
constexpr const char *kIgnoreCount = "ignoreCount", *kValue = "value";

/// Sets a component's own breakpoints for clients, and reports the hits.
class TargetBreakpoints final : public KUMOCallbackObj {
 public:
  TargetBreakpoints(KUMO& target, const Scheduler& scheduler, SorelInstance& instance)
      : target_(target),
        scheduler_(scheduler),
        resources_(instance.get<SorelInstanceResource>()),
        service_(instance.get<SorelInstanceBreakpoint>()),
        spaces_(readMemorySpaces(target)) {
    target_.KUMOXfaceAddCallback(this, only({KUMO_CB_ModeChange}).data());
  }
  ~TargetBreakpoints() override { target_.KUMOXfaceRemoveCallback(this); }

  int32_t set(BreakpointInfo& info) {
    KUMOBptRequest_t request;
    request.enabled = 1;
    request.continueExecution = info.dontStop;
    if (info.rscId) {
      const auto* resource = resources_.getResource(*info.rscId);
      if (!resource || !resource->info.registerInfo) return E_unknown_resource_id;
      request.regNumber = static_cast<uint32_t>(resource->info.subRscId);
    } else {
      if (*info.spaceId >= spaces_.size()) return E_unknown_memory_space_id;
      request.address.location = {spaces_[*info.spaceId].memSpaceId, *info.address};
      request.sizeOfAddressRange = *info.size;
    }
    for (const auto& [name, value] : info.conditions) {
      auto& condition = request.formalCondition;
      if (name == kIgnoreCount) {
        condition.ignoreCount = static_cast<uint32_t>(std::min<uint64_t>(value.toU64(), UINT32_MAX));
      } else {
        condition.conditionOperator = KUMO_BPT_COND_EQUALS;
        condition.comparisonValue = value.toU64();
      }
    }
    if (info.type == "code") {
      request.type = *info.size > 1 ? KUMO_BPT_PROGRAM_RANGE : KUMO_BPT_PROGRAM;
    } else {
      request.type = info.rscId ? KUMO_BPT_REGISTER : KUMO_BPT_MEMORY;
      if (info.rwMode.empty()) info.rwMode = "rw";
      if (info.rwMode != "w") request.triggerType |= KUMO_BPT_TRIGGER_ON_READ;
      if (info.rwMode != "r") request.triggerType |= KUMO_BPT_TRIGGER_ON_WRITE;
    }
    uint32_t number = 0;
    if (target_.KUMOBptSet(&request, &number)) return E_error_setting_breakpoint;
    ids_[number] = info.bptId;
    return E_ok;
  }

  int32_t remove(const BreakpointInfo& info) {
    const auto id = std::ranges::find(ids_, info.bptId, [](const auto& entry) { return entry.second; });
    if (id == ids_.end()) return E_error_deleting_breakpoint;
    target_.KUMOBptClear(id->first);  // fails only if a debugger has already cleared it
    ids_.erase(id);
    return E_ok;
  }

  void modeChange(uint32_t mode, uint32_t number) override {
    const auto id = ids_.find(number);
    if (mode != KUMO_EXECMODE_Bpt || id == ids_.end()) return;
    Members access;
    ProgramPlace place = placeOf(target_, scheduler_, spaces_);
    const BreakpointInfo* breakpoint = service_.find(id->second);
    if (core_ && breakpoint && breakpoint->type == "data") {
      const auto hit = core_->lastHit();
      access = Members{{"ACCESS_ADDR", hit.address},
                       {"ACCESS_SIZE", hit.size},
                       {"ACCESS_RW", hit.isWrite ? "w" : "r"},
                       {"ACCESS_DATA", Words{hit.data}}};
      place.pc = hit.next;
    }
    service_.notifyBreakpointHit(id->second, place, access);
  }

 private:
  KUMO& target_;
  kt::CoreControl* const core_ = obtain<kt::CoreControl>(&target_);
  const Scheduler& scheduler_;
  SorelInstanceResource& resources_;
  SorelInstanceBreakpoint& service_;
  const std::vector<KUMOMemSpaceDesc_t> spaces_;
  std::map<uint32_t, uint64_t> ids_;  // breakpoint ids, by the component's own numbers
};

}  // namespace

ProgramPlace placeOf(KUMO& target, const Scheduler& scheduler, std::span<const KUMOMemSpaceDesc_t> spaces) {
  const auto program = std::ranges::find_if(spaces, &KUMOMemSpaceDesc_t::isProgramMemory);
  return {kt::timeOfCaller(scheduler), target.KUMOGetPC(), static_cast<uint64_t>(program - spaces.begin())};
}

void publishBreakpoints(KUMO& target, const Scheduler& scheduler, SorelInstance& instance) {
  KUMOTargetFeatures_t features;
  if (target.KUMOXfaceGetFeatures(&features) || features.handledBreakpoints == 0) return;
  const auto breakpoints = std::make_shared<TargetBreakpoints>(target, scheduler, instance);
  auto& service = instance.get<SorelInstanceBreakpoint>();
  service.set = [breakpoints](BreakpointInfo& info) { return breakpoints->set(info); };
  service.remove = [breakpoints](const BreakpointInfo& info) { return breakpoints->remove(info); };
  if (!obtain<kt::CoreControl>(&target)) return;
  service.addCondition(
      {kIgnoreCount, "NumberU64", "How many hits are ignored before one counts.", {"code", "data"}});
  service.addCondition(
      {kValue, "NumberU64", "The value that the access must have read or written.", {"data"}});
}

}  // namespace sorel
