// Events of registers that are read or changed, and the breakpoints on them.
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

/// Reads or updates of some registers. A client that wants a field of it that it doesn't have can't
/// subscribe.
class RegisterEvent final : public SorelEventSource {
 public:
  enum class Kind { Read, Update };
  struct Access {
    uint64_t rscId;
    SorelValue before, after;                  // the same for a read
    bool isDebug = false;                      // a client's, which hits no breakpoint
    std::optional<uint64_t> instruction = {};  // its address, when the program stands elsewhere by now
  };

  RegisterEvent(SorelInstance& instance, Kind kind, std::string name, std::string description);

  const Kind kind;
  Words registers;  // resource ids, until the event is finalized
  /// Hears that somebody watches the registers, or nobody any more.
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

  /// Registers that are added from now on belong to the event, and to the present one of the other kind. An
  /// event that isn't finalized may be begun again.
  RegisterEvent& begin(RegisterEvent::Kind kind, const std::string& name, const std::string& description);
  void add(uint64_t rscId);
  /// Publishes the events, whose fields follow from their registers.
  void finalize();

  /// A breakpoint on a register that has events: an error code. Nothing for all others.
  std::optional<int32_t> setBreakpoint(BreakpointInfo& breakpoint);
  std::optional<int32_t> removeBreakpoint(const BreakpointInfo& breakpoint);

 private:
  using Events = std::array<RegisterEvent*, 2>;  // by kind

  void describe(RegisterEvent& event);
  void watchClients(RegisterEvent& event, SorelInstanceResource::ResourceEntry& resource);

  std::vector<std::unique_ptr<RegisterEvent>> open_;
  Events current_{};
  std::map<uint64_t, Events> watched_;  // by resource id
};

}  // namespace sorel
