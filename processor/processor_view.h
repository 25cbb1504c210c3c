// What debuggers see of the processor: registers, memory as the core sees it and as the bus does,
// breakpoints, steps and a disassembler.
#pragma once

#include <map>

#include "components/view/component_kumo.h"
#include "core.h"
#include "processor_control.h"

namespace pexim {

class Processor;

class ProcessorView final : public kt::ComponentKUMO {
 public:
  explicit ProcessorView(Processor& processor);

  /// Accesses to memory as the core sees it, without side effects. Both return the number of bytes
  /// transferred.
  size_t readMemory(uint32_t address, std::span<uint8_t> data, uint32_t unit);
  size_t writeMemory(uint32_t address, std::span<const uint8_t> data, uint32_t unit);

  /// Reports a breakpoint to debuggers, and stops the simulation, if its condition is fulfilled.
  void reportHit(const Core::Hit& hit);
  void pause();
  /// Lets debuggers show the memory and registers of another program, or of one that was restored or reset.
  void showNewState();

  eslapi::KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override;
  Status KUMOXfaceBypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                         char* response) override;
  Status KUMOExecSingleStep(uint32_t instructionCount, int8_t stepCycle, int8_t stepOver) override;
  Status KUMOGetInstructionCount(uint64_t& instructionCount) override;
  Status KUMOGetCycleCount(uint64_t& cycleCount, bool systemCycles) override;
  using KUMOBase::KUMOGetPC;
  uint64_t KUMOGetPC() override;
  eslapi::KUMODisassembler* KUMOGetDisassembler() override { return &disassembler_; }

 private:
  class Disassembler final : public eslapi::KUMODisassembler {
   public:
    explicit Disassembler(ProcessorView& view) : view_(view) {}
    uint32_t GetType() override { return 1; }
    uint32_t GetModeCount() override { return 1; }
    void GetModeNames(eslapi::KUMODisassemblerCB* callback) override { callback->ReceiveModeName(0, "RV32"); }
    uint32_t GetCurrentMode() override { return 0; }
    eslapi::KUMODisassemblerStatus GetSourceReferenceForAddress(eslapi::KUMODisassemblerCB*,
                                                                const eslapi::KUMOAddress_t&) override {
      return eslapi::KUMO_DISASSEMBLER_STATUS_ERROR;
    }
    eslapi::KUMODisassemblerStatus GetAddressForSourceReference(const char*, uint32_t,
                                                                eslapi::KUMOAddress_t&) override {
      return eslapi::KUMO_DISASSEMBLER_STATUS_ERROR;
    }
    eslapi::KUMODisassemblerStatus GetDisassembly(eslapi::KUMODisassemblerCB* callback,
                                                  const eslapi::KUMOAddress_t& address,
                                                  eslapi::KUMOAddress_t& nextAddr, uint32_t mode,
                                                  uint32_t desiredCount) override;
    eslapi::KUMODisassemblerStatus GetInstructionType(const eslapi::KUMOAddress_t& address,
                                                      uint32_t& type) override;

   private:
    ProcessorView& view_;
  };

  void addRegisters();
  void addMemory();
  void onBreakpointsChanged() override;
  void onModeChange(eslapi::KUMOExecModeNumber_t mode) override;
  Status step(uint64_t count, bool cycles);

  Processor& processor_;
  uint32_t busSpace_ = 0;  // the id of the memory space without the core's own memories
  ProcessorControl control_{processor_};
  Disassembler disassembler_{*this};
  std::map<uint32_t, uint32_t> hits_;  // how often each breakpoint was hit, by its id
};

}  // namespace pexim
