#include "peripherals/timers/system_counter.h"

#include <algorithm>

#include "bus/bus_slave.h"
#include "components/checkpoint.h"
#include "time/clock_timer.h"

const kt::ComponentType& MemoryMappedCounterModule::type() {
  using T = MemoryMappedCounterModule;
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "MemoryMappedCounterModule",
        .description = "Memory Mapped Counter Module for Generic Timers",
        .version = "unreleased",
        .parameters =
            {{"non_arch_start_at_default", &T::non_arch_start_at_default, false,
              "Firmware is expected to enable the timer at boot time. However, turning this parameter on is a model-specific way of enabling the counter module out of reset."},
             {"base_frequency",
              &T::base_frequency,
              100000000,
              {0, 0xFFFFFFFF},
              "Reset value for CNTFID0, base frequency in Hz"},
             {"cntcidr0123_C",
              &T::cntcidr0123_C,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for control-frame CIDR registers"},
             {"cntpidr0123_C",
              &T::cntpidr0123_C,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for control-frame PIDR registers 0-3"},
             {"cntpidr4567_C",
              &T::cntpidr4567_C,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for control-frame PIDR registers 4-7"},
             {"cntcidr0123_R",
              &T::cntcidr0123_R,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for read-frame CIDR registers"},
             {"cntpidr0123_R",
              &T::cntpidr0123_R,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for read-frame PIDR registers 0-3"},
             {"cntpidr4567_R",
              &T::cntpidr4567_R,
              0,
              {0, 0xFFFFFFFF},
              "Values to be returned for read-frame PIDR registers 4-7"},
             {"has_counter_scaling", &T::has_counter_scaling, false,
              "Implements ZURNv8.4 generic counter scaling"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_control_s"),
                  kt::ownPort<tq::Bus>("tqbus_read_s"),
                  kt::ownPort<kt::ClockSignal>("clk_in"),
                  {"cntvalueb", &T::cntvalueb},
                  kt::ownPort<kt::Signal>("counter_reset")},
        .children = {{"tqbus_control_s[0]", tq::BusSlave::type(), {{"size", 4096}, {"max_access_width", 8}}},
                     {"tqbus_read_s[0]", tq::BusSlave::type(), {{"size", 4096}, {"max_access_width", 8}}},
                     {"timer", kt::ClockTimer64::type()},
                     {"signalTimer", kt::ClockTimer64::type()}},
        .wires = {{"tqbus_control_s", "tqbus_control_s[0].tqbus_s"},
                  {"tqbus_control_s[0].device", &T::controlFrame_},
                  {"tqbus_read_s", "tqbus_read_s[0].tqbus_s"},
                  {"tqbus_read_s[0].device", &T::readFrame_},
                  {"clk_in", "timer.clk_in"},
                  {"clk_in", "signalTimer.clk_in"},
                  {&T::overflowTimer_, "timer.timer_control"},
                  {"timer.timer_callback", &T::overflow},
                  {&T::wakeUpTimer_, "signalTimer.timer_control"},
                  {"signalTimer.timer_callback", &T::wakeUp},
                  {"counter_reset", &T::resetInput}},
        .registers = {{0x000, "CNTCR", kt::readsWrites(&T::control_, &T::writeControl),
                       "Counter Control Register"},
                      {0x008,
                       "CNTCV_LO",
                       kt::readsWrites(&T::readCount, &T::writeCount),
                       "Count Value register, lower 32 bits",
                       {.bits = 64}},
                      {0x00C, "CNTCV_HI", kt::readsWrites(&T::readCountHigh, &T::writeCountHigh),
                       "Count Value register, higher 32 bits"},
                      {0x010, "CNTSCR", kt::readsWrites(&T::scale_, &T::writeScale),
                       "Counter Scale Register"},
                      {0x01C, "CNTID", kt::reads(&T::has_counter_scaling), "Counter Identification Register"},
                      {0x020, "CNTFID0", &T::frequency_, "Counter Frequency ID"}},
        .unlistedRegisters = {{0x004, "CNTSR", kt::reads(&T::status_), ""},
                              {kReadFrame + 0x000, "CNTCV_LO", kt::reads(&T::readCount), "", {.bits = 64}},
                              {kReadFrame + 0x004, "CNTCV_HI", kt::reads(&T::readCountHigh), ""}},
        .make = kt::make<T>};
    const struct {
      uint32_t offset;
      uint32_t T::*control;
      uint32_t T::*read;
    } identifications[] = {{0xFD0, &T::cntpidr4567_C, &T::cntpidr4567_R},
                           {0xFE0, &T::cntpidr0123_C, &T::cntpidr0123_R},
                           {0xFF0, &T::cntcidr0123_C, &T::cntcidr0123_R}};
    for (const auto& [offset, control, read] : identifications) {
      for (int byte = 0; byte < 4; ++byte) {
        type.unlistedRegisters.push_back({offset + 4 * byte, "", identification(control, byte), ""});
        type.unlistedRegisters.push_back(
            {kReadFrame + offset + 4 * byte, "", identification(read, byte), ""});
      }
    }
    return type;
  }();
  return type;
}

/// Each of the parameters holds four registers, the first one in its highest byte.
kt::RegisterAccess MemoryMappedCounterModule::identification(uint32_t MemoryMappedCounterModule::*word,
                                                             int byte) {
  return kt::reads(
      [=](MemoryMappedCounterModule& counter) { return counter.*word >> (24 - 8 * byte) & 0xFF; });
}

void MemoryMappedCounterModule::onBuilt() {
  keepInCheckpoints([this](auto& state, auto&) { serialize(state); });
  cntvalueb.getCounterValue.addBinding([this] { return count(); });
  cntvalueb.requestSignalUpdate.addBinding([this](uint64_t at) { request(at); });
}

void MemoryMappedCounterModule::serialize(cp::SerializationInterface& state) {
  state.object("registers", [&] {
    state.field("cntcr", control_);
    state.field("cntsr", status_);
    state.field("cntfid0", frequency_);
  });
  state.object("internal", [&] {
    state.field("savedcountvalue", stoppedAt_);
    state.field("lowwatermark", atLeast_);
    findChild("timer")->serializeState("timer", &state);
    findChild("signalTimer")->serializeState("signal_timer", &state);
    std::vector<uint64_t> points(wakeUps_.begin(), wakeUps_.end());
    state.field("signalcbpoints", points);
    wakeUps_ = {points.begin(), points.end()};
  });
}

void MemoryMappedCounterModule::onReset(int) {
  frequency_ = base_frequency;
  writeControl(0);
  status_ = 0;
  stoppedAt_ = atLeast_ = 0;
  if (non_arch_start_at_default) writeControl(Enable | 1 << 8);
}

uint64_t MemoryMappedCounterModule::count() {
  if (!isRunning()) return stoppedAt_;
  uint64_t ticks = kFull - overflowTimer_.remaining();
  if (activeScale_ != kUnscaled)
    ticks = static_cast<uint64_t>(static_cast<unsigned __int128>(ticks) * activeScale_ >> 24);
  return std::max(atLeast_, ticks);
}

void MemoryMappedCounterModule::writeControl(uint32_t value) {
  if (!has_counter_scaling) value &= ~Scale;
  const bool wasRunning = isRunning();
  if (wasRunning && !(value & Enable)) stop();
  control_ = value;
  status_ |= value & 1 << 8;
  activeScale_ = value & Scale ? scale_ : kUnscaled;
  if (value & Enable) {
    if (!cntvalueb.setEnabled.isUnbound()) cntvalueb.setEnabled(true);
    if (!wasRunning) start();
  }
}

void MemoryMappedCounterModule::start() {
  overflowTimer_.set(kFull - stoppedAt_);
  setWakeUp();
}

void MemoryMappedCounterModule::stop() {
  if (!cntvalueb.setEnabled.isUnbound()) cntvalueb.setEnabled(false);
  stoppedAt_ = count();
  overflowTimer_.cancel();
  wakeUpTimer_.cancel();
}

void MemoryMappedCounterModule::writeCount(uint64_t value) {
  if (isRunning()) {
    printMessage(kt::MessageLevel::Warning, "a write to CNTCV_LO when counter is enabled");
    return;
  }
  const bool isWhole = controlFrame_.accessSize() == 8;
  stoppedAt_ = isWhole ? value : (stoppedAt_ & ~uint64_t{0xFFFFFFFF}) | (value & 0xFFFFFFFF);
  atLeast_ = 0;
}

void MemoryMappedCounterModule::writeCountHigh(uint32_t value) {
  if (isRunning()) {
    printMessage(kt::MessageLevel::Warning, "a write to CNTCV_HI when counter is enabled");
    return;
  }
  stoppedAt_ = (stoppedAt_ & 0xFFFFFFFF) | uint64_t{value} << 32;
}

void MemoryMappedCounterModule::writeScale(uint32_t value) {
  if (isRunning()) {
    printMessage(kt::MessageLevel::Warning, "a write to CNTSCR when counter is enabled");
    return;
  }
  scale_ = value;
}

uint64_t MemoryMappedCounterModule::overflow() {
  atLeast_ = 0;
  return kFull;
}

void MemoryMappedCounterModule::request(uint64_t at) {
  if (at <= count()) {
    if (!cntvalueb.signalUpdate.isUnbound()) cntvalueb.signalUpdate();
    return;
  }
  wakeUps_.insert(at);
  setWakeUp();
}

/// The ticks until the next count that somebody waits for, at least one; 0 when nobody does.
uint64_t MemoryMappedCounterModule::untilNext() {
  if (wakeUps_.empty()) return 0;
  const uint64_t now = count(), next = *wakeUps_.begin();
  return next > now ? next - now : 1;
}

void MemoryMappedCounterModule::setWakeUp() {
  if (!isRunning() || waking_) return;
  if (const uint64_t ticks = untilNext()) wakeUpTimer_.set(ticks);
}

uint64_t MemoryMappedCounterModule::wakeUp() {
  if (wakeUps_.empty()) return 0;
  waking_ = true;  // those who are woken ask for their next call
  atLeast_ = std::max(atLeast_, *wakeUps_.begin());
  wakeUps_.erase(wakeUps_.begin(), wakeUps_.upper_bound(count()));
  if (!cntvalueb.signalUpdate.isUnbound()) cntvalueb.signalUpdate();
  waking_ = false;
  return isRunning() ? untilNext() : 0;
}
