// The processor as a component of the board: the core with its buses, signals, clock and debug view.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "bus_access.h"
#include "components/core_control.h"
#include "components/view/turns.h"
#include "console.h"
#include "elf_file.h"
#include "foundations/global_data.h"
#include "performance.h"
#include "semihosting.h"
#include "time/frequency.h"
#include "time/scheduler_access.h"

namespace pexim {

class ProcessorView;

class Processor final : public kt::ComponentWithSchedulerAccess,
                        private kt::v1_scheduler::SchedulerRunnable,
                        private tq::BusMasterObserver,
                        private Surroundings,
                        private Host {
 public:
  static const kt::ComponentType& type();
  explicit Processor(const kt::Creation& creation);
  ~Processor() override;

  Core core{*this, kt::getGlobalData().optLevel ? Core::kHotRuns : uint8_t{0}};
  BusAccess bus;

  Console& console() { return *console_; }

  void loadApplicationFile(const std::string& file) override;
  /// Loads a program into memory and starts the core there. The next reset starts it at the board's address
  /// again. Throws a kt::ProgramError.
  void loadProgram(const Program& program, const std::string& name);

  /// Use this to look at the core or to change it from outside. It brings a sleeping core up to the present
  /// time, and lets it check afterwards whether it still has to sleep.
  Core& upToDateCore();
  /// Whether the program has begun, and goes on with its next instruction as soon as time does.
  bool isUnderWay() const { return core.instructions() != firstInstruction_ && !isExecuting_ && canRun(); }

  /// Reports breakpoints and other events, and ends steps.
  void reportProgress();

  /// The counts at which the simulation stops. Scripts and debuggers step independently of each other.
  struct StepEnd {
    uint64_t instruction = ~uint64_t{0}, cycle = ~uint64_t{0};
    bool operator==(const StepEnd&) const = default;
  };
  enum Stepper { Script, Debugger };
  const StepEnd& stepEnd(Stepper stepper) const { return stepEnds_[stepper]; }
  void setStepEnd(Stepper stepper, const StepEnd& end);

  /// Why the core is held although the board lets it run.
  struct Hold {
    bool disabled = false, forDebugger = false;
  };
  const Hold& hold() const { return hold_; }
  void setHold(const Hold& hold);
  void changeInterruptLine(int number, const InterruptController::Line& line);
  /// The hit that debuggers are being told about, or were told about last.
  const Core::Hit& lastHit() const { return lastHit_; }
  /// Whether the core is between two instructions, and not in a reset.
  bool isAtRest() const { return !isExecuting_ && !inPowerReset_ && !inSystemReset_; }

  /// If set, it is called for each register that instructions read or change.
  std::function<void(const kt::CoreRegisterAccess& access)> registerObserver;
  /// If set, it is asked first to serve semihosting calls. It returns nothing for those that it leaves to the
  /// processor.
  std::function<std::optional<uint32_t>(uint32_t operation, uint32_t parameter)> semihostingService;

 private:
  void onBuilt() override;
  void onReset(int level) override;
  void onDisconnect() override;
  void onTerminate() override { performance_.reset(); }
  std::unique_ptr<kt::KUMOBase> makeDebugView() override;
  ProcessorView& view();
  void serialize(cp::SerializationInterface& state, const cp::Files& files);

  // The thread.
  void threadProc() override;
  bool stopRequest() override;
  void clearStopRequest() override { pauseRequested_ = false; }
  void breakQuantum(uint64_t) override { core.runUntil(quantumEnd()); }
  std::optional<uint64_t> getThreadProperty(kt::v1_scheduler::ThreadProperty property) const override;
  bool canRun() const;
  void tellPowerUnit();
  void sleep();
  void runOrSleep();
  void runQuantum();
  uint64_t quantumEnd() const;
  StepEnd nextStepEnd() const;
  void endSteps();
  void lockUp();
  void describeLockup();
  bool hasProgram() const;

  // Time.
  void setClock(kt::v1_scheduler::FrequencySource* source) { clock_.follow(source); }
  void clockChanged();
  void catchUp();
  uint64_t timeOf(uint64_t cycle) const;
  uint64_t cycleAt(uint64_t time) const;

  // The board's signals.
  void setInterrupt(uint32_t line, kt::Signal::State state);
  void setNonMaskableInterrupt(kt::Signal::State state);
  void setPowerReset(kt::Signal::State state);
  void setSystemReset(kt::Signal::State state) { holdInReset(inSystemReset_, state); }
  void holdInReset(bool& hold, kt::Signal::State state);
  void restart();
  void restartForBoard();
  void setWait(kt::Signal::State state);
  void setVector(uint32_t address) { vector_ = address; }
  void invalidateAttribution(uint64_t range);
  kt::PChannel::presp_t changePower(uint32_t request);
  void wakeUp();

  // Called by the buses and by the core.
  void invalidateRange(tq::Range addresses) override;
  Outcome transfer(Access& access) override { return bus.transfer(access); }
  Outcome performAtomic(Access& access, Operation operation) override {
    return bus.performAtomic(access, operation);
  }
  std::optional<uint32_t> semihostingCall() override { return semihosting_.call(); }
  void write(Stream stream, std::string_view text) override;
  std::optional<size_t> read(std::span<char> buffer) override;
  std::optional<uint32_t> openFile(const std::string& name) override;
  size_t readFile(uint32_t file, std::span<char> buffer) override { return console_->readFile(file, buffer); }
  void closeFile(uint32_t file) override { console_->closeFile(file); }
  std::optional<uint32_t> delegate(uint32_t operation, uint32_t parameter) override;
  void exit(uint32_t code, const std::string& reason) override;

  tq::Bus idau;
  kt::Value_64 idau_invalidate_region;
  kt::ClockSignal clk_in, stclk;
  std::array<kt::Signal, InterruptController::kLines> irq;
  kt::Signal nmi, poreset, sysreset, cpuwait, dbgen, niden, spiden, spniden, lockup, sysresetreq;
  kt::Value initsvtor;
  kt::PChannel prequest;
  kt::InstructionCount ticks;

  bool IWIC, ITGU, DTGU;
  uint32_t master_id, CFGMEMALIAS, ITGUBLKSZ, ITGUMAXBLKS, DTGUBLKSZ, DTGUMAXBLKS;
  uint32_t NUMIRQ, SAU, INITSVTOR, INITNSVTOR, MVE;

  kt::EventSource<int32_t, std::string_view, std::string_view> exitCode_;
  LineSource cacheLine_;
  Semihosting semihosting_{core, *this};
  std::unique_ptr<Console> console_;
  kt::Turns turns_;
  std::unique_ptr<Performance> performance_;  // null outside of a simulation
  uint64_t flushAt_ = 0;                      // the cycle at which an unfinished line is printed

  uint32_t vector_ = 0;
  bool inPowerReset_ = false, inSystemReset_ = false, waiting_ = false;
  uint64_t firstInstruction_ = 0;  // the count at the last reset or program start
  uint32_t activity_ = 0;          // what the power unit was last told
  bool isOff_ = false;             // switched off while it sleeps
  bool programEnded_ = false;      // only a reset starts another
  bool mustQuit_ = false;          // the simulation has to end, too
  bool lostInterrupt_ = false;     // there was one on a line that the core doesn't have

  std::unique_ptr<kt::v1_scheduler::SchedulerThread> thread_;
  std::unique_ptr<kt::v1_scheduler::ThreadSignal> wake_;
  std::unique_ptr<kt::v1_scheduler::Timer> alarm_;        // the end of a sleep
  std::unique_ptr<kt::v1_scheduler::Timer> lockupTimer_;  // the end of the wait for a reset after a lockup
  kt::FollowedClock clock_{[this] { clockChanged(); }};
  double frequency_ = 0;
  uint64_t period_ = 0;                      // in scheduler ticks; 0 unless it is a whole number
  uint64_t clockTime_ = 0, clockCycle_ = 0;  // a scheduler time and the core's cycle at that time
  bool pauseRequested_ = false;
  Hold hold_;
  std::array<StepEnd, 2> stepEnds_;  // by Stepper
  bool stepsEnded_ = false;          // those of instructions, so the simulation pauses
  bool isExecuting_ = false;
  std::vector<kt::CoreRegisterAccess> registerAccesses_;  // that nobody has heard of
  Core::Hit lastHit_{};
};

}  // namespace pexim
