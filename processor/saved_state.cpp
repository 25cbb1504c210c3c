#include "saved_state.h"

#include <algorithm>
#include <istream>
#include <ostream>
#include <span>
#include <string>
#include <vector>

#include "control_registers.h"

namespace pexim {

void SavedState::serialize(Core& core, cp::SerializationInterface& state, const cp::Files& files) {
  state.object("core", [&] {
    std::vector<uint32_t> registers(core.x.begin(), core.x.end());
    state.field("registers", registers);
    if (registers.size() != core.x.size())
      throw cp::Error("The checkpoint has a different number of registers");
    std::ranges::copy(registers, core.x.begin());
    state.field("pc", core.pc);
    state.field("passBreakpointAt", core.passBreakpointAt_, Core::kNoAddress);
    state.field("privileged", core.privileged_);
    for (const ControlRegister& row : ControlRegister::all())
      if (row.value) state.field(row.name, core.*row.value, 0u);  // older checkpoints may lack some
    state.field("nmi", core.nonMaskable_);
    state.field("sleeping", core.sleeping_);
    state.field("reservation", core.reservation_);
  });
  state.object("time", [&] {
    uint64_t cycles = core.cycles();
    state.field("cycles", cycles);
    core.sliceEnd_ = cycles + core.remaining_;
    state.field("idle", core.idleCycles_);
    state.field("owed", core.owed_, int64_t{0});
    state.field("mcycle", core.cycleOffset_);
    state.field("minstret", core.instructionOffset_);
    state.field("mtime", core.timeOffset_);
    state.field("mtimecmp", core.local_.compare);
    state.field("msip", core.local_.software);
  });
  state.object("interrupts", [&] { serialize(core.controller_, state); });
  serialize(std::span(core.localMemory(0, Core::kMemorySize), Core::kMemorySize), "code", state.isSaving(),
            files);
  serialize(std::span(core.localMemory(OwnMemory::kData, Core::kMemorySize), Core::kMemorySize), "data",
            state.isSaving(), files);
  if (state.isSaving()) return;
  core.chooseContext();
  core.invalidate(0, ~0u);
  core.codeIsStale_ = core.leave_ = true;
  core.runEnd_ = core.cycles();  // ends a run that this interrupts: its cycles no longer count
}

void SavedState::serialize(InterruptController& controller, cp::SerializationInterface& state) {
  const auto sources = [&](const char* name, InterruptController::Sources& sources) {
    std::string bits = sources.to_string();
    state.field(name, bits);
    if (bits.size() != sources.size() || bits.find_first_not_of("01") != std::string::npos)
      throw cp::Error(std::string("The checkpoint's ") + name + " interrupts are not a sequence of bits");
    sources = InterruptController::Sources(bits);
  };
  sources("pending", controller.pending_);
  sources("claimed", controller.claimed_);
  sources("enabled", controller.enabled_);
  // The lines themselves keep the state that the devices give them now.
  if (!state.isSaving()) controller.pending_ |= controller.asserted_ & ~controller.claimed_;
  std::vector<uint32_t> priorities(controller.priority_.begin(), controller.priority_.end());
  state.field("priorities", priorities);
  for (size_t i = 0; i < std::min(priorities.size(), controller.priority_.size()); ++i)
    controller.priority_[i] = static_cast<uint8_t>(priorities[i]);
  uint32_t threshold = controller.threshold_;
  state.field("threshold", threshold);
  controller.threshold_ = static_cast<uint8_t>(threshold);
  controller.chooseBest();
}

void SavedState::serialize(std::span<std::byte> memory, const char* name, bool saving,
                           const cp::Files& files) {
  const auto size = static_cast<std::streamsize>(memory.size());
  if (saving) {
    const auto file = files.write(name);
    if (!file->write(reinterpret_cast<const char*>(memory.data()), size).flush())
      throw cp::Error("Couldn't write " + files.path(name));
  } else if (!files.read(name)->read(reinterpret_cast<char*>(memory.data()), size)) {
    throw cp::Error(files.path(name) + " is too short");
  }
}

}  // namespace pexim
