#include "processor.h"

#include <algorithm>
#include <utility>

#include "components/checkpoint.h"
#include "foundations/tasks.h"
#include "processor_view.h"
#include "register_watch.h"
#include "saved_state.h"

namespace pexim {

using kt::Signal;
using kt::v1_scheduler::ThreadProperty;

namespace {

constexpr uint64_t kNever = ~uint64_t{0};
constexpr double kLockupWait = 1;        // seconds in which a reset can follow a lockup
constexpr double kLongestPause = 0.005;  // seconds after which an unfinished line is shown

// Power modes. The core tells its power unit which of them it needs, with a bit for each.
constexpr uint32_t kOff = 0, kOn = 8;  // higher ones are kinds of warm reset

const char* causeText(uint32_t cause) {
  switch (cause) {
    case 1:
      return "an instruction access fault";
    case 2:
      return "an illegal instruction";
    case 3:
      return "a breakpoint instruction";
    case 4:
      return "a misaligned load";
    case 5:
      return "a load access fault";
    case 6:
      return "a misaligned store";
    case 7:
      return "a store access fault";
    case 8:
    case 11:
      return "an environment call";
    default:
      return "an interrupt";
  }
}

}  // namespace

const kt::ComponentType& Processor::type() {
  using P = Processor;
  constexpr const char* unused = "Accepted for compatibility; this model has no such unit";
  static const kt::ComponentType type{
      .name = "ZURNPeximK7RQ",
      .description = "ZURN Pexim-K7, an RV32IMAC processor",
      .kind = "Core",
      .loadfileExtension = "elf",
      .executesSoftware = true,
      .parameters =
          {{"master_id", &P::master_id, kt::Hex{0}, {0, 0xffffffff}, "Master ID of the bus accesses"},
           {"IWIC", &P::IWIC, true, unused},
           {"CFGMEMALIAS", &P::CFGMEMALIAS, 0, {0, 16}, unused},
           {"ITGU", &P::ITGU, false, unused},
           {"ITGUBLKSZ", &P::ITGUBLKSZ, 3, {0, 15}, unused},
           {"ITGUMAXBLKS", &P::ITGUMAXBLKS, 0, {0, 9}, unused},
           {"DTGU", &P::DTGU, false, unused},
           {"DTGUBLKSZ", &P::DTGUBLKSZ, 3, {0, 15}, unused},
           {"DTGUMAXBLKS", &P::DTGUMAXBLKS, 0, {0, 9}, unused},
           {"NUMIRQ", &P::NUMIRQ, 96, {1, 480}, "Number of user interrupts"},
           {"SAU", &P::SAU, 8, {0, 8}, unused},
           {"INITSVTOR",
            &P::INITSVTOR,
            kt::Hex{0x10000000},
            {0, 0xffffff80},
            "Where the core starts at reset"},
           {"INITNSVTOR", &P::INITNSVTOR, kt::Hex{0}, {0, 0xffffff80}, unused},
           {"MVE", &P::MVE, 2, {0, 3}, unused}},
      .ports = {{"clk_in", &P::clk_in},
                {"stclk", &P::stclk},
                kt::ownPort<tq::Bus>("tqbus_m"),
                kt::ownPort<tq::Bus>("qltp_m"),
                {"idau", &P::idau},
                {"idau_invalidate_region", &P::idau_invalidate_region},
                {"irq", &P::irq},
                {"nmi", &P::nmi},
                {"poreset", &P::poreset},
                {"sysreset", &P::sysreset},
                {"cpuwait", &P::cpuwait},
                {"initsvtor", &P::initsvtor},
                {"dbgen", &P::dbgen},
                {"niden", &P::niden},
                {"spiden", &P::spiden},
                {"spniden", &P::spniden},
                {"lockup", &P::lockup},
                {"sysresetreq", &P::sysresetreq},
                {"prequest", &P::prequest},
                {"ticks", &P::ticks}},
      .children = {{"tqbus_master", tq::BusMaster::type()}, {"qltp_master", tq::BusMaster::type()}},
      .wires = {{"tqbus_master.tqbus_m", "tqbus_m"},
                {"qltp_master.tqbus_m", "qltp_m"},
                {"idau_invalidate_region", &P::invalidateAttribution},
                {"clk_in.setClock", &P::setClock},
                {"irq[*]", &P::setInterrupt},
                {"nmi", &P::setNonMaskableInterrupt},
                {"poreset", &P::setPowerReset},
                {"sysreset", &P::setSystemReset},
                {"cpuwait", &P::setWait},
                {"initsvtor", &P::setVector},
                {"prequest", &P::changePower},
                {"ticks", [](const P& processor) { return processor.core.instructions(); }},
                {"ticks", [](const P& processor) -> uint32_t { return processor.canRun(); }}},
      .make = kt::make<Processor>};
  return type;
}

Processor::Processor(const kt::Creation& creation)
    : ComponentWithSchedulerAccess(creation),
      exitCode_("ArchMsg.Error.exit_code", "The program has ended",
                {{"EXITCODE", "What the program returned"},
                 {"KIND", "How it ended", 64},
                 {"REASON", "The same in words", 128}}),
      cacheLine_("CACHE_LINE", "A line was loaded into a cache that a prefetcher watches",
                 {{"ADDRESS", "What was accessed"},
                  {"CACHE", "Which cache", {{0, "Instructions"}, {1, "Data"}}},
                  {"REASON", "Why it was loaded", {{0, "Miss"}, {1, "Prefetch"}}}}) {}

Processor::~Processor() = default;

void Processor::onBuilt() {
  trace.registerEventSource(exitCode_);
  trace.registerEventSource(cacheLine_);
  console_ = std::make_unique<Console>(view().callbacks);
  turns_.showOutput(*this, [this] { console_->flush(); });
  keepInCheckpoints([this](auto& state, auto& files) { serialize(state, files); });
  auto& main = dynamic_cast<tq::BusMaster&>(*findChild("tqbus_master"));
  auto& expansion = dynamic_cast<tq::BusMaster&>(*findChild("qltp_master"));
  main.addObserver(*this);
  expansion.addObserver(*this);
  bus.connect(main, expansion, idau, master_id);

  auto* simulation = getContext() ? getContext()->getGlobalInterface() : nullptr;
  if (auto* components = eslapi::obtain<kt::ComponentRegistry>(simulation))
    performance_ =
        std::make_unique<Performance>(RefinedCore{core, getHierarchicalName(), cacheLine_}, *components);

  vector_ = INITSVTOR;
  wake_ = scheduler_.createThreadSignal(getHierarchicalName() + ".wake");
  alarm_ = scheduler_.createTimer(getHierarchicalName() + ".alarm", [this]() -> uint64_t {
    wake_->notify();
    return 0;
  });
  lockupTimer_ = scheduler_.createTimer(getHierarchicalName() + ".lockup", [this]() -> uint64_t {
    describeLockup();
    programEnded_ = mustQuit_ = true;
    wake_->notify();
    return 0;
  });
  thread_ = scheduler_.createThread(getHierarchicalName(), *this);
  thread_->start();
}

std::unique_ptr<kt::KUMOBase> Processor::makeDebugView() { return std::make_unique<ProcessorView>(*this); }

ProcessorView& Processor::view() { return static_cast<ProcessorView&>(debugView()); }

void Processor::serialize(cp::SerializationInterface& state, const cp::Files& files) {
  const bool wasOff = isOff_;
  if (state.isSaving())
    catchUp();
  else
    restart();  // this also ends a lockup
  const uint64_t cycles = core.cycles(), instructions = core.instructions();
  SavedState::serialize(core, state, files);
  // For the core, no time has passed since it was saved. Counts that others wait for move with those of the
  // core: the ends of steps, and when to print text without a line end.
  clockCycle_ += core.cycles() - cycles;
  for (StepEnd& end : stepEnds_) {
    if (end.cycle != kNever) end.cycle += core.cycles() - cycles;
    if (end.instruction != kNever) end.instruction += core.instructions() - instructions;
  }
  flushAt_ += core.cycles() - cycles;
  semihosting_.serialize(state);
  state.field("firstInstruction", firstInstruction_, uint64_t{0});  // older checkpoints lack it
  state.field("inPowerReset", inPowerReset_);
  state.field("inSystemReset", inSystemReset_);
  state.field("ended", programEnded_);
  state.field("commandLine", semihosting_.commandLine);
  if (state.isSaving()) return;
  if (programEnded_) throw cp::Error("The program had already ended when this checkpoint was saved");
  isOff_ = wasOff && core.asleep();                    // the checkpoint doesn't have the power unit's state
  if (std::exchange(inPowerReset_, false)) restart();  // the power unit may be new, and the core on
  view().showNewState();
  const bool isStart = scheduler_.getCurrentTime() == 0;  // later, devices may continue as they are
  if (isStart && core.hasEnabledInterrupts())
    printMessage(
        kt::MessageLevel::Warning,
        "The program had already set up devices when this checkpoint was saved. They start from reset, so it may wait for them forever. Save the checkpoint earlier.");
}

void Processor::onReset(int level) {
  if (level == 0) vector_ = INITSVTOR;  // a cold reset; others keep what the board has set
  restart();
}

void Processor::onDisconnect() {
  console_->flush();
  if (lockupTimer_->isSet()) describeLockup();
  setClock(nullptr);
}

// Programs.

void Processor::loadApplicationFile(const std::string& file) { loadProgram(readElf(file), file); }

void Processor::loadProgram(const Program& program, const std::string& name) {
  const auto require = [&](uint64_t address, bool isThere) {
    if (!isThere)
      throw kt::ProgramError(
          kt::ProgramError::Kind::Faulty,
          kt::formatText("'%s' needs memory at 0x%08lx, where the board has none", name.c_str(), address));
  };
  // A program that doesn't fit must change nothing.
  for (const Program::Segment& segment : program.segments) {
    const uint64_t end = segment.address + uint64_t{segment.data.size()};
    uint8_t byte;
    for (uint64_t at = segment.address; at < end; at = tq::Range::page(at).last + 1)
      require(at, view().readMemory(static_cast<uint32_t>(at), {&byte, 1}, 1));
  }
  for (const Program::Segment& segment : program.segments) {
    const auto* data = reinterpret_cast<const uint8_t*>(segment.data.data());
    const size_t size = segment.data.size(), written = view().writeMemory(segment.address, {data, size}, 8);
    require(segment.address + written, written == size);
  }
  restart();
  core.jump(program.entry);
  semihosting_.commandLine = name;
  view().showNewState();
}

void Processor::write(Stream stream, std::string_view text) {
  if (!console_->holdsText()) flushAt_ = core.cycles() + static_cast<uint64_t>(frequency_ * kLongestPause);
  console_->write(stream, text);
}

std::optional<size_t> Processor::read(std::span<char> buffer) {
  // If somebody holds the core, even for a moment, it stops waiting for the user, and asks again when it
  // continues.
  const auto isObsolete = [this, wasHeld = false, isDiverted = core.watchForDiversion()]() mutable {
    wasHeld |= !canRun();
    return wasHeld || isDiverted();
  };
  const auto count = console_->read(buffer, isObsolete);
  if (!count) core.stop();
  return count;
}

std::optional<uint32_t> Processor::openFile(const std::string& name) {
  const uint32_t file = console_->openFile(name);
  return file == eslapi::kNone ? std::nullopt : std::optional(file);
}

std::optional<uint32_t> Processor::delegate(uint32_t operation, uint32_t parameter) {
  if (!semihostingService) return {};
  const kt::TaskQueue::AnswerWait wait(core.watchForDiversion());
  return semihostingService(operation, parameter);
}

void Processor::exit(uint32_t code, const std::string& reason) {
  const auto isObsolete = core.watchForDiversion();
  console_->flush();
  if (isObsolete()) return;
  programEnded_ = mustQuit_ = true;
  core.stop();
  exitCode_.fire(static_cast<int32_t>(code), "exit", reason);
}

// The thread. The core runs ahead of simulated time, at most to the next event, and then waits for it.

void Processor::threadProc() {
  while (true) {
    try {
      runOrSleep();
    } catch (const std::exception& error) {
      printMessage(kt::MessageLevel::Error,
                   "The program can't continue, because a device or a plug-in has failed: %s", error.what());
      isExecuting_ = false;
      programEnded_ = mustQuit_ = true;
    }
  }
}

void Processor::runOrSleep() {
  // Other threads that are due now may start something that the core mustn't run past.
  scheduler_.wait(0);
  if (std::exchange(mustQuit_, false)) quit();
  if (pauseRequested_) {
    // Whoever steps into an interrupt sees its handler from the first instruction on.
    if (stepsEnded_ && canRun()) takeInterruptAndWatch(core, registerAccesses_);
    scheduler_.stopAcknowledge(*this);
  }
  stepsEnded_ = false;
  catchUp();
  tellPowerUnit();
  if (canRun())
    runQuantum();
  else
    sleep();
}

bool Processor::canRun() const {
  return frequency_ > 0 && !inPowerReset_ && !inSystemReset_ && !waiting_ && !programEnded_ &&
         !hold_.disabled && !hold_.forDebugger && !core.isLockedUp() && !core.asleep();
}

/// While the core sleeps, the power unit may switch it off. Interrupts wake it even then, and the unit may
/// answer with one.
void Processor::tellPowerUnit() {
  const auto needed = [this] { return 1u << (core.asleep() ? kOff : kOn); };
  while (activity_ != needed()) prequest.pactive(activity_ = needed());
}

void Processor::sleep() {
  console_->flush();
  // Whoever took the text may have stopped the simulation or woken the core, and that isn't signalled again.
  if (pauseRequested_ || canRun()) return;
  constexpr uint64_t longest = uint64_t{1} << 40;  // then the core checks whether it still has to sleep
  const uint64_t cycles =
      std::min({core.asleep() ? core.cyclesToTimer() : kNever, nextStepEnd().cycle - core.cycles(), longest});
  if (frequency_ > 0)  // timers count from the core's own time, which may be part of a cycle ahead
    alarm_->set(std::max<uint64_t>(1, timeOf(core.cycles() + cycles) - kt::timeOfCaller(scheduler_)));
  scheduler_.wait(*wake_);
  alarm_->cancel();
  catchUp();
  endSteps();
}

/// The cycle at which the core has to let others run: the first one that isn't before the next event.
uint64_t Processor::quantumEnd() const {
  constexpr uint64_t most = 32;  // quanta that the core runs at once if nothing else is due
  const uint64_t alone = std::min(scheduler_.getTimeToNextEvent(), most * scheduler_.getGlobalQuantum());
  constexpr uint64_t least = 1;  // for a quantum of 0
  const uint64_t end = scheduler_.getCurrentTime() + std::max({scheduler_.getNextSyncPoint(), alone, least});
  const uint64_t cycle = cycleAt(end);
  return timeOf(cycle) < end ? cycle + 1 : cycle;
}

void Processor::runQuantum() {
  const uint64_t budget = quantumEnd() - core.cycles();
  const StepEnd end = nextStepEnd();
  const uint64_t left = std::min(end.cycle - core.cycles(), end.instruction - core.instructions());
  const bool steps = left <= Core::kLongestBlock || (core.hasCosts() && end.instruction != kNever);
  isExecuting_ = true;
  const Stop stop = registerObserver ? stepAndWatch(core, registerAccesses_)
                    : steps          ? core.step()
                                     : core.run(std::min(budget, left - Core::kLongestBlock));
  isExecuting_ = false;
  if (console_->holdsText() && core.cycles() >= flushAt_) console_->flush();
  const uint64_t now = scheduler_.getCurrentTime(), reached = timeOf(core.cycles());
  // Others must also run if the core was stopped before its next instruction.
  if (reached > now || stop == Stop::Requested) scheduler_.wait(reached - std::min(now, reached));
  reportProgress();
  if (stop == Stop::Lockup && core.isLockedUp()) lockUp();
}

/// Others hear what the program has done when simulated time has caught up with it. If the simulation stops
/// just then, this is called before the core's thread runs again.
void Processor::reportProgress() {
  for (const kt::CoreRegisterAccess& access : std::exchange(registerAccesses_, {}))
    if (registerObserver) registerObserver(access);
  for (const Core::Hit& hit : core.takeHits()) view().reportHit(lastHit_ = hit);
  endSteps();
}

Core& Processor::upToDateCore() {
  catchUp();
  wakeUp();
  return core;
}

/// Wakes a sleeping core, too, because it may have to end its sleep earlier.
void Processor::setStepEnd(Stepper stepper, const StepEnd& end) {
  if (std::exchange(stepEnds_[stepper], end) == end) return;
  core.stop();
  wakeUp();
}

Processor::StepEnd Processor::nextStepEnd() const {
  const auto& [script, debugger] = stepEnds_;
  return {std::min(script.instruction, debugger.instruction), std::min(script.cycle, debugger.cycle)};
}

/// Stops the simulation where somebody's steps end.
void Processor::endSteps() {
  const StepEnd next = nextStepEnd();
  if (core.cycles() < next.cycle && core.instructions() < next.instruction) return;
  for (StepEnd& end : stepEnds_) {
    if (core.cycles() >= end.cycle) end.cycle = kNever;
    if (core.instructions() >= end.instruction) end.instruction = kNever;
  }
  stepsEnded_ = core.instructions() >= next.instruction;
  view().pause();
}

bool Processor::stopRequest() {
  pauseRequested_ = true;
  core.stop();
  return true;
}

std::optional<uint64_t> Processor::getThreadProperty(ThreadProperty property) const {
  switch (property) {
    case ThreadProperty::LocalTime: {
      const uint64_t reached = timeOf(core.cycles());
      return reached - std::min(reached, scheduler_.getCurrentTime());
    }
    case ThreadProperty::StackSize:
      return 1 << 20;
    default:
      return {};
  }
}

/// The board may reset the core, either at once or through a watchdog. Otherwise, the run ends.
void Processor::lockUp() {
  lockup.drive(true);
  if (core.isLockedUp()) lockupTimer_->set(hasProgram() ? kt::secondsToTicks(kLockupWait, scheduler_) : 0);
}

void Processor::describeLockup() {
  const Core::Trap &first = core.firstTrap(), &last = core.lastTrap();
  if (!hasProgram()) {
    printMessage(kt::MessageLevel::Error, "There is no program at 0x%08x, where the processor starts.",
                 vector_);
    return;
  }
  printMessage(
      kt::MessageLevel::Error,
      "The processor is locked up: its trap handler at 0x%08x keeps failing with %s, value 0x%08x. It was called because of %s at 0x%08x, value 0x%08x.%s",
      last.pc, causeText(last.cause), last.value, causeText(first.cause), first.pc, first.value,
      last.cause == 7 ? " Perhaps the program has run out of stack." : "");
}

/// False if the core has found nothing but zeros where it starts.
bool Processor::hasProgram() const { return core.firstTrap().pc != vector_ || core.firstTrap().value != 0; }

// Time.

void Processor::clockChanged() {
  catchUp();
  clockTime_ = kt::timeOfCaller(scheduler_);
  clockCycle_ = core.cycles();
  frequency_ = clock_.frequency();
  const uint64_t period = kt::cyclesToTicks(1, frequency_, scheduler_), many = uint64_t{1} << 40;
  period_ = kt::cyclesToTicks(many, frequency_, scheduler_) == many * period ? period : 0;
  if (frequency_ > 0) semihosting_.clockFrequency = static_cast<uint64_t>(frequency_);
  wakeUp();
}

/// Counts the cycles that have passed while the core didn't run.
void Processor::catchUp() {
  if (!(frequency_ > 0)) return;
  const uint64_t cycle = cycleAt(scheduler_.getCurrentTime());
  if (cycle > core.cycles()) core.idle(cycle - core.cycles());
}

// Every write to a device calls both of these, so they avoid the general conversions if they can.

uint64_t Processor::timeOf(uint64_t cycle) const {
  const uint64_t cycles = cycle - clockCycle_;
  return clockTime_ + (period_ ? cycles * period_ : kt::cyclesToTicks(cycles, frequency_, scheduler_));
}

/// The cycle that is nearest to a time.
uint64_t Processor::cycleAt(uint64_t time) const {
  const uint64_t ticks = time - clockTime_;
  return clockCycle_ +
         (period_ ? (ticks + period_ / 2) / period_ : kt::ticksToCycles(ticks, frequency_, scheduler_));
}

void Processor::wakeUp() {
  if (wake_ && !isExecuting_) wake_->notify();
}

// The board's signals.

void Processor::setInterrupt(uint32_t line, Signal::State state) {
  const bool isActive = state == Signal::State::Set;
  if (line >= NUMIRQ) {
    if (isActive && !std::exchange(lostInterrupt_, true))
      printMessage(kt::MessageLevel::Warning, "interrupt line %u has no effect: NUMIRQ is %u", line, NUMIRQ);
    return;
  }
  core.setInterrupt(line, isActive);
  wakeUp();
}

void Processor::changeInterruptLine(int number, const InterruptController::Line& line) {
  core.changeInterruptLine(number, line);
  wakeUp();
}

void Processor::setNonMaskableInterrupt(Signal::State state) {
  core.setNonMaskableInterrupt(state == Signal::State::Set);
  wakeUp();
}

/// The power unit holds a core in this reset while it is switched off. When its power returns, the core
/// starts again.
void Processor::setPowerReset(Signal::State state) {
  if (!isOff_) return holdInReset(inPowerReset_, state);
  inPowerReset_ = state == Signal::State::Set;
  if (!inPowerReset_) restartForBoard();
}

/// A reset starts with a level or a pulse, and holds the core as long as the level lasts.
void Processor::holdInReset(bool& hold, Signal::State state) {
  hold = state == Signal::State::Set;
  if (hold) {
    restartForBoard();
    core.stop();
  }
  wakeUp();
}

/// While the program is stopped, a debugger or a script can cause this with a write to a device. Debuggers
/// then have to read the registers again.
void Processor::restartForBoard() {
  restart();
  view().showNewState();
}

void Processor::restart() {
  catchUp();  // or the sleep before the reset would count after it
  core.reset(vector_);
  firstInstruction_ = core.instructions();
  programEnded_ = mustQuit_ = isOff_ = false;
  activity_ = 0;  // the power unit may have forgotten it
  if (lockupTimer_) lockupTimer_->cancel();
  lockup.drive(false);
  sysresetreq.drive(false);
  wakeUp();
}

void Processor::setWait(Signal::State state) {
  waiting_ = state == Signal::State::Set;
  core.stop();
  wakeUp();
}

void Processor::setHold(const Hold& hold) {
  hold_ = hold;
  core.stop();
  wakeUp();
}

void Processor::invalidateAttribution(uint64_t range) {
  const auto first = static_cast<uint32_t>(range >> 32), last = static_cast<uint32_t>(range);
  bus.forgetAttribution(first, last);
  core.invalidateBus(first, last);
}

kt::PChannel::presp_t Processor::changePower(uint32_t request) {
  const uint32_t mode = request & 0xF;
  if (mode < kOn && !core.asleep()) return kt::PChannel::presp_t::Deny;
  if (mode == kOff) isOff_ = true;
  return kt::PChannel::presp_t::Accept;
}

// Called by the buses.

void Processor::invalidateRange(tq::Range addresses) {
  if (addresses.first > 0xffffffff) return;
  bus.forgetPagesWithoutAtomics();
  core.invalidateBus(addresses.first, std::min<uint64_t>(addresses.last, 0xffffffff));
}

}  // namespace pexim
