#include "register_watch.h"

#include <array>

#include "control_registers.h"
#include "instruction.h"

namespace pexim {
namespace {

using Accesses = std::vector<kt::CoreRegisterAccess>;

uint32_t numberOf(const ControlRegister& control) {
  return static_cast<uint32_t>(kFirstControl + (&control - ControlRegister::all().data()));
}

uint32_t valueOf(const Core& core, uint32_t number) {
  if (number < kProgramCounter) return core.x[number - kFirstGeneral];
  const ControlRegister& control = ControlRegister::all()[number - kFirstControl];
  return control.rules.read ? control.rules.read(core) : core.*control.value;
}

/// Calls `action`, and records what a trap in it has changed for the handler. Returns false if there was
/// none.
template <class Action>
bool watchForTrap(Core& core, Accesses& accesses, Action action) {
  // mstatus, mepc, mcause and mtval
  static const std::array changed{ControlRegister::find(0x300), ControlRegister::find(0x341),
                                  ControlRegister::find(0x342), ControlRegister::find(0x343)};
  std::array<uint32_t, 4> before;
  for (size_t i = 0; i < before.size(); ++i) before[i] = core.*changed[i]->value;
  const uint32_t traps = core.traps(), at = core.pc;
  action();
  if (core.traps() == traps) return false;
  for (size_t i = 0; i < before.size(); ++i)
    accesses.push_back({numberOf(*changed[i]), true, before[i], core.*changed[i]->value, at});
  return true;
}

/// The registers that the next instruction reads and changes. Their new values are still missing.
Accesses registersOfNextInstruction(Core& core) {
  Accesses accesses;
  accesses.reserve(5);
  const auto note = [&](uint32_t number, bool isUpdate) {
    const uint32_t value = valueOf(core, number);
    accesses.push_back({number, isUpdate, value, value, core.pc});
  };
  const uint32_t word = core.nextInstruction();
  const Instruction instruction = decode(word);
  NamedRegisters named = namedRegisters(word);
  if (instruction.operation == Operation::ebreak) named = {{10, 11}, 10};  // if it calls the host
  for (const uint8_t number : named.read)
    if (number) note(kFirstGeneral + number, false);
  const ControlRegister* control = nullptr;
  if (named.readsControl || named.writesControl) control = ControlRegister::find(instruction.immediate);
  if (control && control->isShown()) {
    if (named.readsControl) note(numberOf(*control), false);
    if (named.writesControl) note(numberOf(*control), true);
  }
  if (instruction.operation == Operation::mret) note(numberOf(*ControlRegister::find(0x300)), true);
  if (named.written) note(kFirstGeneral + named.written, true);
  return accesses;
}

}  // namespace

void takeInterruptAndWatch(Core& core, Accesses& accesses) {
  watchForTrap(core, accesses, [&] { core.takeInterrupt(); });
}

Stop stepAndWatch(Core& core, Accesses& accesses) {
  Stop stop = Stop::Budget;
  const bool interrupted = watchForTrap(core, accesses, [&] { stop = core.prepareNext(); });
  if (interrupted || stop != Stop::Budget) return stop;

  Accesses named = registersOfNextInstruction(core);
  const uint64_t instructions = core.instructions();
  const auto isDiverted = core.watchForDiversion();
  const bool trapped = watchForTrap(core, accesses, [&] { stop = core.runNext(); });
  if (!trapped && !isDiverted() && !core.isLockedUp() && core.instructions() != instructions) {
    for (kt::CoreRegisterAccess& access : named)
      if (access.isUpdate) access.after = valueOf(core, access.number);
    accesses.insert(accesses.end(), named.begin(), named.end());
  }
  return stop;
}

}  // namespace pexim
