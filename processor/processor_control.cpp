#include "processor_control.h"

#include "foundations/text.h"
#include "instruction.h"
#include "processor.h"

namespace pexim {

void ProcessorControl::setObserver(kt::CoreObserver* observer) {
  observer_ = observer;
  observeRegisters(false);
  Console& console = processor_.console();
  console.output = nullptr;
  console.input = nullptr;
  console.hasInput = nullptr;
  processor_.semihostingService = nullptr;
  if (!observer) return;
  console.output = [observer](uint32_t stream, std::string_view text) {
    return observer->output(stream, text);
  };
  console.input = [observer](std::span<char> buffer) { return observer->input(buffer); };
  console.hasInput = [observer] { return observer->hasInput(); };
  processor_.semihostingService = [observer](uint32_t operation, uint32_t parameter) {
    return observer->semihostingCall(operation, parameter);
  };
}

void ProcessorControl::observeRegisters(bool observe) {
  processor_.registerObserver = nullptr;
  if (observe && observer_)
    processor_.registerObserver = [observer = observer_](const kt::CoreRegisterAccess& access) {
      observer->registerAccessed(access);
    };
  processor_.core.stop();
}

kt::CoreControl::DataAccess ProcessorControl::lastHit() {
  const Core::Hit& hit = processor_.lastHit();
  return {hit.address, hit.size, hit.data, hit.kind == Core::Hit::Kind::Write, hit.next};
}

void ProcessorControl::loadProgram(const std::string& path) { processor_.loadProgram(readElf(path), path); }

void ProcessorControl::loadProgram(const std::string& path, std::span<const std::byte> image) {
  processor_.loadProgram(readElf(image, path), path);
}

// Steps.

void ProcessorControl::stopAfter(uint64_t steps, StepUnit unit, Processor::Stepper stepper) {
  constexpr uint64_t never = ~uint64_t{0};
  const uint64_t now = stepCount(unit);
  Processor::StepEnd end;  // earlier steps are replaced, whatever their unit was
  (unit == StepUnit::Cycle ? end.cycle : end.instruction) =
      steps == 0 || steps > never - now ? never : now + steps;
  processor_.setStepEnd(stepper, end);
}

uint64_t ProcessorControl::remainingSteps(StepUnit unit) {
  const Processor::StepEnd& ends = processor_.stepEnd(Processor::Script);
  const uint64_t now = stepCount(unit), end = unit == StepUnit::Cycle ? ends.cycle : ends.instruction;
  return end == ~uint64_t{0} || end < now ? 0 : end - now;
}

uint64_t ProcessorControl::stepCount(StepUnit unit) {
  return unit == StepUnit::Cycle ? processor_.upToDateCore().cycles() : processor_.core.instructions();
}

// Execution.

void ProcessorControl::enableExecution(bool enable) {
  processor_.setHold({.disabled = !enable, .forDebugger = processor_.hold().forDebugger});
}

bool ProcessorControl::isExecutionEnabled() { return !processor_.hold().disabled; }

void ProcessorControl::requestDebuggableState(bool request) {
  processor_.setHold({.disabled = processor_.hold().disabled, .forDebugger = request});
}

bool ProcessorControl::isInDebuggableState() {
  return processor_.hold().forDebugger && processor_.isAtRest();
}

// Interrupts.

uint32_t ProcessorControl::interruptLineCount() { return InterruptController::kLines; }

uint64_t ProcessorControl::highestInterruptPriority() { return InterruptController::kHighestPriority; }

kt::CoreControl::InterruptLine ProcessorControl::interruptLine(uint32_t number) {
  const InterruptController::Line line = processor_.core.interruptLine(number);
  return {line.priority, line.enabled, line.pending, line.asserted};
}

void ProcessorControl::setInterruptLine(uint32_t number, const InterruptLine& line) {
  processor_.changeInterruptLine(number,
                                 {static_cast<uint8_t>(line.priority), line.enabled, line.pending, false});
}

// Memory and code.

bool ProcessorControl::isOnBus(uint64_t address) {
  return address <= 0xffffffff && !processor_.core.localMemory(address, 1) && !Core::hasInterruptsAt(address);
}

kt::CoreControl::CodeLine ProcessorControl::disassemble(uint64_t opcode, uint64_t address) {
  const auto word = static_cast<uint32_t>(opcode);
  const bool isShort = decode(word).length == 2;
  return {isShort ? kt::formatText("%04x", word & 0xffff) : kt::formatText("%08x", word),
          pexim::disassemble(word, address)};
}

}  // namespace pexim
