// Events that report when registers are read or changed, and breakpoints on these registers.
//
//   auto& events = instance.get<SorelInstanceRegisterEvents>();
//   RegisterEvent& changes = events.begin(RegisterEvent::Kind::Update, "CHANGED", "A timer has changed.");
//   resources.addRegister("COUNT", 32, "Ticks left.");  // belongs to the event
//   events.finalize();
//   if (changes.isWatched()) changes.access({id, before, after}, {time, pc});
#pragma once

#include <array>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "debug/sorel/services/breakpoints.h"
#include "debug/sorel/services/resources.h"

namespace sorel {

/// The breakpoints that watch registers for one kind of access.
class RegisterBreakpointList {
 public:
  void add(const BreakpointInfo& breakpoint);
  void remove(uint64_t bptId);
  const std::vector<BreakpointInfo>& all() const { return breakpoints_; }

 private:
  std::vector<BreakpointInfo> breakpoints_;
};

/// Reports reads or updates of some registers. Clients can't subscribe to fields that it doesn't have.
class RegisterEvent final : public SorelEventSource {
 public:
  enum class Kind { Read, Update };
  struct Access {
    uint64_t rscId;
    SorelValue before, after;                  // equal if it was a read
    bool isDebug = false;                      // made by a client; these hit no breakpoint
    std::optional<uint64_t> instruction = {};  // its address, if the program counter has moved on
  };

  RegisterEvent(SorelInstance& instance, Kind kind, std::string name, std::string description);

  const Kind kind;
  Words registers;  // resource ids; complete when the event is finalized
  /// Called whenever the clients or breakpoints that watch the registers have changed.
  std::function<void()> onWatched;

  bool isWatched() const { return hasStreams() || !breakpoints_.all().empty(); }
  void access(const Access& access, const ProgramPlace& place);
  void addBreakpoint(const BreakpointInfo& breakpoint);
  void removeBreakpoint(uint64_t bptId);

  int32_t join(EventStream& stream) override;
  int32_t leave(EventStream& stream) override;

 private:
  void countUses(const EventStream& stream, int change);
  bool isWanted(size_t field) const { return uses_[field] > 0; }

  SorelInstance& instance_;
  std::vector<int> uses_;  // how many streams want each field
  RegisterBreakpointList breakpoints_;
};

class SorelInstanceRegisterEvents final : public SorelAddOn {
 public:
  using SorelAddOn::SorelAddOn;

  /// Registers that are added from now on belong to this event, and to the current one of the other kind. To
  /// continue an event that isn't finalized yet, call this again with its name.
  RegisterEvent& begin(RegisterEvent::Kind kind, const std::string& name, const std::string& description);
  void add(uint64_t rscId);
  /// Publishes the events. The types of their fields depend on their registers.
  void finalize();

  /// Returns an error code, or nothing if the breakpoint isn't on a register that has events.
  std::optional<int32_t> setBreakpoint(BreakpointInfo& breakpoint);
  std::optional<int32_t> removeBreakpoint(const BreakpointInfo& breakpoint);

 private:
  using Events = std::array<RegisterEvent*, 2>;  // by kind

  void describe(RegisterEvent& event);
  void watchClients(RegisterEvent& event, SorelInstanceResource::ResourceEntry& resource);

  std::vector<std::unique_ptr<RegisterEvent>> open_;  // not finalized yet
  Events current_{};
  std::map<uint64_t, Events> watched_;  // by resource id
};

}  // namespace sorel
