#include "peripherals/timers/system_counter.h"

#include <algorithm>
#include <utility>

#include "bus/bus_slave.h"
#include "components/checkpoint.h"
#include "peripherals/timers/realtime_clock_timer.h"
#include "time/clock_timer.h"

using T = MemoryMappedCounterModule;

const kt::ComponentType& T::type() {
  const kt::Limits word{0, 0xFFFFFFFF};
  static const kt::ComponentType type = [&] {
    kt::ComponentType type{
        .name = "MemoryMappedCounterModule",
        .description = "Memory Mapped Counter Module for Generic Timers",
        .version = "unreleased",
        .debugVersion = "11.14.24",
        .isReported = true,
        .firstParameterId = 0,
        .parameters =
            {{"non_arch_start_at_default", &T::non_arch_start_at_default, false,
              "Firmware is expected to enable the timer at boot time. However, turning this parameter on is a model-specific way of enabling the counter module out of reset."},
             {"base_frequency", &T::base_frequency, 100000000, word,
              "Reset value for CNTFID0, base frequency in Hz"},
             {"use_real_time", &T::use_real_time, false,
              "Update the Generic Timer counter at a real-time base frequency instead of simulator time"},
             {"non_arch_fixed_frequency", &T::non_arch_fixed_frequency, 0, word,
              "If set, ignore CNTFID0 and instead use this frequency in Hz"},
             {"cntcidr0123_C", &T::cntcidr0123_C, 0, word,
              "Values to be returned for control-frame CIDR registers"},
             {"cntpidr0123_C", &T::cntpidr0123_C, 0, word,
              "Values to be returned for control-frame PIDR registers 0-3"},
             {"cntpidr4567_C", &T::cntpidr4567_C, 0, word,
              "Values to be returned for control-frame PIDR registers 4-7"},
             {"cntcidr0123_R", &T::cntcidr0123_R, 0, word,
              "Values to be returned for read-frame CIDR registers"},
             {"cntpidr0123_R", &T::cntpidr0123_R, 0, word,
              "Values to be returned for read-frame PIDR registers 0-3"},
             {"cntpidr4567_R", &T::cntpidr4567_R, 0, word,
              "Values to be returned for read-frame PIDR registers 4-7"},
             {"readonly_is_WI", &T::readonly_is_WI, false,
              "Ignore (rather than failing) on writes to read-frame"},
             {"diagnostics",
              [](T& t) -> uint32_t& { return t.diagnostics_.level; },
              0,
              {0, 4},
              "Diagnostics"},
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
                     {"signalTimer", kt::ClockTimer64::type()},
                     {"eventTimer", kt::ClockTimer64::type()},
                     {"timer_realtime", RealtimeClockTimer::type()},
                     {"signalTimer_realtime", RealtimeClockTimer::type()},
                     {"eventTimer_realtime", RealtimeClockTimer::type()}},
        .wires = {{"tqbus_control_s", "tqbus_control_s[0].tqbus_s"},
                  {"tqbus_control_s[0].device", &T::controlFrame_},
                  {"tqbus_read_s", "tqbus_read_s[0].tqbus_s"},
                  {"tqbus_read_s[0].device", &T::readFrame_},
                  {"clk_in", "timer.clk_in"},
                  {"clk_in", "signalTimer.clk_in"},
                  {"clk_in", "eventTimer.clk_in"},
                  {&T::realTimeRate_, "timer_realtime.set_frequency"},
                  {&T::realTimeRate_, "eventTimer_realtime.set_frequency"},
                  {&T::realTimeRate_, "signalTimer_realtime.set_frequency"},
                  {"cntvalueb.getCounterValue", &T::count},
                  {"cntvalueb.requestSignalUpdate", [](T& t, uint64_t at) { t.request(t.signal_, at); }},
                  {"cntvalueb.requestEventUpdate", [](T& t, uint64_t at) { t.request(t.event_, at); }},
                  {"counter_reset", &T::resetInput}},
        .registers = registers(),
        .unlistedRegisters = {{0x004, "CNTSR", kt::reads(&T::status_)}},
        .make = kt::make<T>};
    for (const std::string clock : {"", "_realtime"}) {
      type.wires.push_back({"timer" + clock + ".timer_callback", &T::overflow});
      type.wires.push_back(
          {"signalTimer" + clock + ".timer_callback", [](T& t) { return t.expired(t.signal_); }});
      type.wires.push_back(
          {"eventTimer" + clock + ".timer_callback", [](T& t) { return t.expired(t.event_); }});
    }
    return type;
  }();
  return type;
}

std::vector<kt::Register> T::registers() {
  const std::string low = "Count Value register, lower 32 bits",
                    high = "Count Value register, higher 32 bits";
  const auto countHigh = [](T& t) { return t.count() >> 32; };
  std::vector<kt::Register> rows;
  auto addFrame = [&](uint32_t start, const char* group, std::vector<kt::Register> frame,
                      std::initializer_list<uint32_t T::*> identifications) {
    for (kt::Register& row : frame) {
      row.offset += start;
      row.group = group;
      rows.push_back(std::move(row));
    }
    // Each of the parameters holds four registers, the first one in its highest byte.
    uint32_t number = 0;
    for (uint32_t T::*const word : identifications) {
      for (int shift = 24; shift >= 0; shift -= 8, ++number) {
        rows.push_back({start + 0xFD0 + 4 * number,
                        "CounterID" + std::to_string(number),
                        kt::reads([=](T& t) { return t.*word >> shift & 0xFF; }),
                        "Counter ID registers " + std::to_string(number),
                        {.debuggersMayWrite = false, .group = group}});
      }
    }
  };
  addFrame(0, "CNTControlBase",
           {{0x000, "CNTCR", kt::readsWrites(&T::control_, &T::writeControl), "Counter Control Register"},
            {0x008, "CNTCV_LO", kt::readsWrites(&T::count, &T::writeCount), low},
            {0x00C, "CNTCV_HI", kt::readsWrites(countHigh, &T::writeCountHigh), high},
            {0x010, "CNTSCR", kt::readsWrites(&T::scale_, &T::writeScale), "Counter Scale Register"},
            {0x01C,
             "CNTID",
             kt::reads(&T::has_counter_scaling),
             "Counter Identification Register",
             {.debuggersMayWrite = false}},
            {0x020, "CNTFID0", kt::readsWrites(&T::frequency_, &T::writeFrequency), "Counter Frequency ID"}},
           {&T::cntpidr4567_C, &T::cntpidr0123_C, &T::cntcidr0123_C});
  addFrame(kReadFrame, "CNTReadBase",
           {{0x000,
             "CNTCV_LO",
             kt::reads([](T& t) { return static_cast<uint32_t>(t.count()); }),
             low,
             {.debuggersMayWrite = false}},
            {0x004, "CNTCV_HI", kt::reads(countHigh), high, {.debuggersMayWrite = false}}},
           {&T::cntpidr4567_R, &T::cntpidr0123_R, &T::cntcidr0123_R});
  return rows;
}

void T::onBuilt() {
  trace.registerEventSource(unknownBehaviour_);
  keepInCheckpoints([this](auto& state, auto&) { serialize(state); });
  const std::string clock = use_real_time ? "_realtime" : "";
  overflowTimer_.connectTo(*lookupPort("timer" + clock + ".timer_control"));
  signal_.timer.connectTo(*lookupPort("signalTimer" + clock + ".timer_control"));
  event_.timer.connectTo(*lookupPort("eventTimer" + clock + ".timer_control"));
}

void T::serialize(cp::SerializationInterface& state) {
  auto point = [&state](const char* name, WakeUp& wakeUp) {
    std::vector<uint64_t> counts(1, wakeUp.count);
    state.field(name, counts, {});
    wakeUp.count = counts.empty() ? kFull : std::ranges::min(counts);
  };
  // The count is saved, too: whoever restores it may use the other clock, whose timers have no state here.
  const uint64_t before = count();
  uint64_t now = before;
  state.object("registers", [&] {
    state.field("cntcr", control_);
    state.field("cntsr", status_);
    state.field("cntfid0", frequency_);
    state.field("cntscr", scale_, 0u);
  });
  state.object("internal", [&] {
    state.field("savedcountvalue", now);
    state.field("lowwatermark", lowestCount_);
    state.field("activescale", activeScale_, kUnscaled);
    state.field("scaledfrom", scaledFrom_, uint64_t{0});
    if (state.isSaving() || !use_real_time) {
      findChild("timer")->serializeState("timer", &state);
      findChild("signalTimer")->serializeState("signal_timer", &state);
      if (!state.lacks("event_timer")) findChild("eventTimer")->serializeState("event_timer", &state);
    }
    point("signalcbpoints", signal_);
    point("eventcbpoints", event_);
  });
  if (state.isSaving()) return;
  stoppedAt_ = now;
  writeFrequency(frequency_);
  if (use_real_time) {  // its timers have no state here, and are still set for the old count
    overflowTimer_.cancel();
    signal_.timer.cancel();
    event_.timer.cancel();
  }
  if (isRunning() && !overflowTimer_.isSet()) start();
  setTimer(signal_);
  setTimer(event_);
  if (!cntvalueb.countMoved.isUnbound()) cntvalueb.countMoved(count() - before);
}

void T::onReset(int) {
  status_ = 0;
  writeFrequency(base_frequency);
  writeControl(0);
  stoppedAt_ = lowestCount_ = 0;
  if (non_arch_start_at_default) writeControl(Enable | BaseFrequency);
}

// ---- Accesses

tq::Tx_Result T::checkControlAccess(const tq::RegisterRequest& access) const {
  const bool isWide = !access.isRead && access.size == 8;
  return isWide && access.address != 0x008 ? tq::Tx_Result::SLVERR : tq::Tx_Result::None;
}

tq::Tx_Result T::checkReadAccess(const tq::RegisterRequest& access) const {
  if (access.isRead) return tq::Tx_Result::None;
  return readonly_is_WI ? tq::Tx_Result::OK : tq::Tx_Result::SLVERR;
}

bool T::refusesWhileRunning(std::string_view reason) {
  if (isRunning()) unknownBehaviour_.fire(reason);
  return isRunning();
}

void T::writeControl(uint32_t value) {
  if (!has_counter_scaling) value &= ~Scale;
  if (value & Scale && isRunning()) unknownBehaviour_.fire("changing CNTCR.SCEN while CNTCR.EN is set");
  const uint32_t scale = value & Scale ? scale_ : kUnscaled;
  const bool runs = value & Enable, keepsRunning = runs && isRunning() && scale == activeScale_;
  if (!cntvalueb.setEnabled.isUnbound()) cntvalueb.setEnabled(runs);
  if (!keepsRunning) stop();  // the old scale applies until now
  control_ = value;
  status_ |= value & BaseFrequency;
  activeScale_ = scale;
  if (runs && !keepsRunning) start();
}

T::Status T::writeCount(uint64_t value) {
  const bool isWhole = controlFrame_.accessSize() == 8;
  if (refusesWhileRunning(isWhole ? "a write to CNTCV when counter is enabled"
                                  : "a write to CNTCV_LO when counter is enabled")) {
    return eslapi::KUMO_STATUS_GeneralError;
  }
  stoppedAt_ = isWhole ? value : (stoppedAt_ & ~uint64_t{0xFFFFFFFF}) | (value & 0xFFFFFFFF);
  lowestCount_ = 0;
  return eslapi::KUMO_STATUS_OK;
}

T::Status T::writeCountHigh(uint32_t value) {
  if (refusesWhileRunning("a write to CNTCV_HI when counter is enabled"))
    return eslapi::KUMO_STATUS_GeneralError;
  stoppedAt_ = (stoppedAt_ & 0xFFFFFFFF) | uint64_t{value} << 32;
  lowestCount_ = 0;
  return eslapi::KUMO_STATUS_OK;
}

T::Status T::writeScale(uint32_t value) {
  if (refusesWhileRunning("a write to CNTSCR when counter is enabled"))
    return eslapi::KUMO_STATUS_GeneralError;
  scale_ = value;
  return eslapi::KUMO_STATUS_OK;
}

void T::writeFrequency(uint32_t value) {
  frequency_ = value;
  realTimeRate_.setValue(non_arch_fixed_frequency ? non_arch_fixed_frequency : value);
}

// ---- The count

uint64_t T::count() {
  if (!isRunning()) return stoppedAt_;
  uint64_t now = kFull - overflowTimer_.remaining();
  if (activeScale_ != kUnscaled) {
    const auto passed = static_cast<unsigned __int128>(now - scaledFrom_);
    now = scaledFrom_ + static_cast<uint64_t>(passed * activeScale_ >> 24);
  }
  return std::max(lowestCount_, now);
}

void T::start() {
  scaledFrom_ = stoppedAt_;
  overflowTimer_.set(kFull - stoppedAt_);
  setTimer(signal_);
  setTimer(event_);
}

void T::stop() {
  stoppedAt_ = count();
  overflowTimer_.cancel();
  signal_.timer.cancel();
  event_.timer.cancel();
}

uint64_t T::overflow() {
  lowestCount_ = scaledFrom_ = 0;
  return kFull;
}

// ---- Calls at a count

void T::request(WakeUp& wakeUp, uint64_t at) {
  const uint64_t now = count();
  if (&wakeUp == &signal_) {
    diagnostics_.say(1, "cntvalueb_requestSignalUpdate(at=0x%lx),PhysicalCount 0x%lx\n", at, now);
  }
  if (at <= now) return call(wakeUp);
  if (at >= wakeUp.count) return;
  wakeUp.count = at;
  setTimer(wakeUp);
}

void T::setTimer(WakeUp& wakeUp) {
  if (!isRunning() || wakeUp.count == kFull || activeScale_ == 0) return;
  const uint64_t now = count(), left = wakeUp.count - std::min(now, wakeUp.count);
  const auto ticks = (static_cast<unsigned __int128>(left) * kUnscaled + activeScale_ - 1) / activeScale_;
  wakeUp.timer.set(static_cast<uint64_t>(std::clamp<unsigned __int128>(ticks, 1, kFull)));
}

uint64_t T::expired(WakeUp& wakeUp) {
  if (wakeUp.count == kFull) return 0;
  lowestCount_ = std::max(lowestCount_, std::exchange(wakeUp.count, kFull));
  call(wakeUp);
  return 0;  // whoever was called has requested the next call
}

void T::call(const WakeUp& wakeUp) {
  auto& function = cntvalueb.*wakeUp.call;
  if (!function.isUnbound()) function();
}
