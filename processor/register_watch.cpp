#include "register_watch.h"

#include "control_registers.h"
#include "instruction.h"

namespace pexim {
namespace {

uint32_t valueOf(const Core& core, uint32_t number) {
  if (number < kProgramCounter) return core.x[number - kFirstGeneral];
  uint32_t value = 0;
  core.readControlRegister(ControlRegister::all()[number - kFirstControl].number, value);
  return value;
}

}  // namespace

Stop stepAndWatch(Core& core, std::vector<kt::CoreRegisterAccess>& accesses) {
  if (const Stop stop = core.settle(); stop != Stop::Budget) return stop;
  const uint32_t at = core.pc, word = core.nextInstruction();
  const uint64_t instructions = core.instructions();

  const auto note = [&](uint32_t number, bool isUpdate) {
    accesses.push_back({number, isUpdate, valueOf(core, number), 0});
  };
  const NamedRegisters named = namedRegisters(word);
  for (const uint8_t number : named.read)
    if (number) note(kFirstGeneral + number, false);
  const ControlRegister* control = nullptr;
  if (named.readsControl || named.writesControl) control = ControlRegister::find(decode(word).immediate);
  if (control && control->isShown()) {
    const auto number = static_cast<uint32_t>(kFirstControl + (control - ControlRegister::all().data()));
    if (named.readsControl) note(number, false);
    if (named.writesControl) note(number, true);
  }
  if (named.written) note(kFirstGeneral + named.written, true);

  const Stop stop = core.step();
  const Core::Trap& last = core.lastTrap();  // which may be an interrupt that came at this address
  const bool trapped = last.pc == at && !(last.cause >> 31), ran = core.instructions() != instructions;
  if (trapped || !ran) accesses.clear();
  for (kt::CoreRegisterAccess& access : accesses)
    access.after = access.isUpdate ? valueOf(core, access.number) : access.before;
  return stop;
}

}  // namespace pexim
