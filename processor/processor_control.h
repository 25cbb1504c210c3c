// What scripts can do with the processor beyond its debug view.
#pragma once

#include "components/core_control.h"
#include "processor.h"

namespace pexim {

class ProcessorControl final : public kt::CoreControl {
 public:
  explicit ProcessorControl(Processor& processor) : processor_(processor) {}

  eslapi::KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return eslapi::answerAs<kt::CoreControl>(this, ifName, minRev, actualRev);
  }
  void setObserver(kt::CoreObserver* observer) override;

  void observeRegisters(bool observe) override;
  DataAccess lastHit() override;

  void loadProgram(const std::string& path) override;
  void loadProgram(const std::string& path, std::span<const std::byte> image) override;

  void stopAfter(uint64_t steps, StepUnit unit) override { stopAfter(steps, unit, Processor::Script); }
  void stopAfter(uint64_t steps, StepUnit unit, Processor::Stepper stepper);
  uint64_t remainingSteps(StepUnit unit) override;
  uint64_t stepCount(StepUnit unit) override;

  void enableExecution(bool enable) override;
  bool isExecutionEnabled() override;
  void requestDebuggableState(bool request) override;
  bool isInDebuggableState() override;

  uint32_t interruptLineCount() override;
  uint64_t highestInterruptPriority() override;
  InterruptLine interruptLine(uint32_t number) override;
  void setInterruptLine(uint32_t number, const InterruptLine& line) override;

  bool isOnBus(uint64_t address) override;
  CodeLine disassemble(uint64_t opcode, uint64_t address) override;

 private:
  Processor& processor_;
  kt::CoreObserver* observer_ = nullptr;
};

}  // namespace pexim
