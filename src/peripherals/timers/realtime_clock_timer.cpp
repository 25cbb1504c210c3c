#include "peripherals/timers/realtime_clock_timer.h"

#include <algorithm>
#include <utility>

using std::chrono::nanoseconds;

namespace {

constexpr uint64_t kSecond = 1'000'000'000;  // in nanoseconds
constexpr uint64_t kDefaultFrequency = 100'000'000;
constexpr uint64_t kLongest = uint64_t{1} << 62;  // some 146 years

uint64_t scale(uint64_t value, uint64_t numerator, uint64_t denominator) {
  const auto scaled = static_cast<unsigned __int128>(value) * numerator / denominator;
  return scaled > ~uint64_t{0} ? ~uint64_t{0} : static_cast<uint64_t>(scaled);
}

}  // namespace

const kt::ComponentType& RealtimeClockTimer::type() {
  using T = RealtimeClockTimer;
  static const kt::ComponentType type{
      .name = "RealtimeClockTimer",
      .description = "Timer on the host's clock",
      .kind = "Other",
      .exposure = kt::Exposure::Traces,
      .ports = {kt::ownPort<kt::Value_64>("set_frequency"),
                kt::ownPort<kt::TimerControl64>("timer_control"),
                {"timer_callback", &T::timer_callback}},
      .wires = {{"set_frequency", &T::setFrequency},
                {"timer_control.set", &T::set},
                {"timer_control.cancel", &T::cancel},
                {"timer_control.isSet", [](const T& timer) { return timer.isSet_; }},
                {"timer_control.remaining", &T::remaining}},
      .make = kt::make<T>};
  return type;
}

void RealtimeClockTimer::onTerminate() {
  cancel();
  stopThread();
}

// ---- The simulation thread

void RealtimeClockTimer::setFrequency(uint64_t hertz) {
  const uint64_t left = remaining();
  frequency_ = hertz;
  if (isSet_) set(left);  // the remaining ticks continue at the new frequency
}

void RealtimeClockTimer::set(uint64_t ticks) {
  if (!frequency_) frequency_ = kDefaultFrequency;
  if (std::exchange(checkedFrequency_, frequency_) != frequency_ && kSecond % frequency_)
    printMessage(kt::MessageLevel::Warning, "accuracy problem - frequency should be a divisor of 10^9");
  ticks_ = ticks;
  start_ = Clock::now();
  isSet_ = true;
  // Rounded up, so that all ticks have passed when the timer expires.
  const uint64_t length = scale(ticks, kSecond, frequency_);
  setDeadline(start_ + nanoseconds(std::min(length, kLongest) + 1));
  if (!thread_.joinable()) thread_ = std::thread([this] { waitForDeadlines(); });
}

void RealtimeClockTimer::cancel() {
  if (!isSet_) return;
  isSet_ = false;
  setDeadline({});
}

uint64_t RealtimeClockTimer::remaining() const {
  if (!isSet_) return 0;
  const uint64_t passed = static_cast<uint64_t>(nanoseconds(Clock::now() - start_).count());
  return ticks_ - std::min(ticks_, scale(passed, frequency_, kSecond));
}

void RealtimeClockTimer::setDeadline(std::optional<Clock::time_point> deadline) {
  {
    const std::lock_guard lock(mutex_);
    deadline_ = deadline;
    deadlineNumber_ = ++countNumber_;
  }
  changed_.notify_one();
}

void RealtimeClockTimer::expired() {
  {
    const std::lock_guard lock(mutex_);
    if (!isSet_ || endedNumber_ != countNumber_) return;
  }
  isSet_ = false;
  if (const uint64_t next = timer_callback.signal()) set(next);
}

// ---- The host's thread

void RealtimeClockTimer::waitForDeadlines() {
  std::unique_lock lock(mutex_);
  while (!quits_) {
    const auto now = Clock::now();
    if (!deadline_) {
      changed_.wait(lock);
    } else if (now < *deadline_) {
      // Some hosts can't wait for centuries at once.
      changed_.wait_until(lock, std::min(*deadline_, now + std::chrono::hours(1)));
    } else {
      deadline_.reset();
      endedNumber_ = deadlineNumber_;
      lock.unlock();
      wake_.raise();
      lock.lock();
    }
  }
}

void RealtimeClockTimer::stopThread() {
  {
    const std::lock_guard lock(mutex_);
    quits_ = true;
  }
  changed_.notify_one();
  if (thread_.joinable()) thread_.join();
  quits_ = false;
}
