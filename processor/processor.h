#pragma once

#include <array>
#include <memory>
#include <string>

#include "bus_access.h"
#include "components/scheduler_access.h"
#include "semihosting.h"

namespace pexim {

class ProcessorView;

/// The component: the core on the board, with its buses, signals, clock and debug view.
class Processor final : public kt::ComponentWithSchedulerAccess,
                        private kt::v1_scheduler::SchedulerRunnable,
                        private kt::v1_scheduler::FrequencyObserver,
                        private tq::BusMasterObserver,
                        private Surroundings,
                        private Host {
 public:
  static const kt::ComponentType& type();
  explicit Processor(const kt::Creation& creation);
  ~Processor() override;

  Core core{*this};
  BusAccess bus;

  void loadApplicationFile(const std::string& file) override;
  /// Reads a program into memory; the core starts there until the next reset. Throws with the reason if it
  /// can't.
  void loadProgram(const std::string& file);

  /// Lets the simulation stop when so much more has been done.
  void stopAfterInstructions(uint64_t count) { stopAtInstruction = core.instructions() + count; }
  void stopAfterCycles(uint64_t count) { stopAtCycle = core.cycles() + count; }
  void cancelStep() { stopAtInstruction = stopAtCycle = ~uint64_t{0}; }

 private:
  void onBuilt() override;
  void onReset(int level) override;
  void onDisconnect() override;
  std::unique_ptr<kt::KUMOBase> makeDebugView() override;
  ProcessorView& view();

  // The thread.
  void threadProc() override;
  bool stopRequest() override;
  void clearStopRequest() override { pauseRequested = false; }
  std::optional<uint64_t> getThreadProperty(kt::v1_scheduler::ThreadProperty property) const override;
  bool canRun() const;
  void sleep();
  void runQuantum();
  void endStep();
  void lockUp();

  // Time.
  void setClock(kt::v1_scheduler::FrequencySource* source);
  void notifyFrequencyChanged(kt::v1_scheduler::FrequencySource&) override { followClock(); }
  void notifyFrequencySourceDestroyed(kt::v1_scheduler::FrequencySource&) override { setClock(nullptr); }
  void followClock();
  void catchUp();
  uint64_t timeOf(uint64_t cycle) const;

  // The board's signals.
  void setInterrupt(uint32_t line, kt::Signal::State state);
  void setNonMaskableInterrupt(kt::Signal::State state);
  void setPowerReset(kt::Signal::State state) { holdInReset(inPowerReset, state); }
  void setSystemReset(kt::Signal::State state) { holdInReset(inSystemReset, state); }
  void holdInReset(bool& hold, kt::Signal::State state);
  void restart();
  void setWait(kt::Signal::State state);
  void setVector(uint32_t address) { vector = address; }
  void invalidateAttribution(uint64_t range);
  kt::PChannel::presp_t changePower(uint32_t mode);
  void wakeUp();

  // What the core asks for.
  void invalidateRange(tq::Range addresses) override;
  Outcome transfer(Access& access) override;
  Window window(const Access& access) override { return bus.window(access); }
  void semihostingCall() override { semihosting.call(); }
  void write(Stream stream, std::string_view text) override;
  size_t read(std::span<char> buffer) override;
  void exit(uint32_t code, const std::string& reason) override;

  tq::Bus idau;
  kt::Value_64 idau_invalidate_region;
  kt::ClockSignal clk_in, stclk;
  std::array<kt::Signal, InterruptController::lines> irq;
  kt::Signal nmi, poreset, sysreset, cpuwait, dbgen, niden, spiden, spniden, lockup, sysresetreq;
  kt::Value initsvtor;
  kt::PChannel prequest;
  kt::InstructionCount ticks;

  bool IWIC, ITGU, DTGU;
  uint32_t master_id, CFGMEMALIAS, ITGUBLKSZ, ITGUMAXBLKS, DTGUBLKSZ, DTGUMAXBLKS;
  uint32_t NUMIRQ, SAU, INITSVTOR, INITNSVTOR, MVE;

  kt::EventSource<int32_t, std::string_view, std::string_view> exitCode;
  Semihosting semihosting{core, *this};

  uint32_t vector = 0;
  bool inPowerReset = false, inSystemReset = false, waiting = false;
  bool asleep = false;
  bool ended = false;  // the program has; only a reset starts another

  std::unique_ptr<kt::v1_scheduler::SchedulerThread> thread;
  std::unique_ptr<kt::v1_scheduler::ThreadSignal> wake;
  std::unique_ptr<kt::v1_scheduler::Timer> alarm;  // the end of a sleep
  kt::v1_scheduler::FrequencySource* clock = nullptr;
  double frequency = 0;
  uint64_t clockTime = 0, clockCycle = 0;  // a scheduler time and the core's cycle at that time
  bool pauseRequested = false;
  uint64_t stopAtInstruction = ~uint64_t{0}, stopAtCycle = ~uint64_t{0};
};

}  // namespace pexim
