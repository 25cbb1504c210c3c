// What a component sees of simulated time: threads, thread signals, timers, and the frequencies that clocks
// carry. src/runtime/ supplies the scheduler. Except for stopRequest(), only the simulation thread may use
// it; other host threads use foundations/tasks.h.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "framework/interfaces.h"

namespace kt::v1_scheduler {

class FrequencySource;

/// Gets told when the frequency of a source changes.
class FrequencyObserver {
 public:
  virtual ~FrequencyObserver() = default;
  virtual void notifyFrequencyChanged(FrequencySource& source) = 0;
  virtual void notifyFrequencySourceDestroyed(FrequencySource& source) = 0;
};

/// A source of clock ticks: the master clock, or the output of a divider.
class FrequencySource {
 public:
  virtual ~FrequencySource() = default;
  virtual const std::string& getName() const = 0;
  /// Observers are told in the order in which they were added. Adding one twice is the same as once.
  virtual void addFrequencyObserver(FrequencyObserver& observer) = 0;
  virtual void removeFrequencyObserver(FrequencyObserver& observer) = 0;
  virtual void notifyFrequencyObservers() = 0;
  /// In hertz; 0 if the clock stands still.
  virtual double getFrequency() const = 0;
  /// The frequency, or exactly -1.0 if the source knows that it has no valid one.
  virtual double getValidFrequency() const { return getFrequency(); }
  /// The names of the sources from the start of the chain to this one, such as "master/cpu_clock".
  virtual std::string getSourcePath() const { return {}; }
};

/// Properties that the scheduler sets or reads in the body of a thread.
enum class ThreadProperty : uint32_t {
  BreakQuantum = 0,        // length of the current quantum, in ticks of the thread's clock
  DefaultQuantumSize = 1,  // length of a quantum, in ticks of the thread's clock
  LocalTime = 7,           // how far the thread runs ahead of simulated time, in scheduler ticks
  StackSize = 128,         // in bytes
};

/// The body of a thread.
class SchedulerRunnable {
 public:
  virtual ~SchedulerRunnable() = default;
  virtual std::string getName() const { return {}; }
  /// Runs once, on a stack of its own; it lets simulated time pass by calling the scheduler's wait().
  virtual void threadProc() = 0;
  /// The thread has caused something that may be due in its current quantum. The quantum should end this many
  /// ticks of the thread's clock after its start.
  virtual void breakQuantum(uint64_t) {}
  /// The simulation should pause. Return true if this thread will call stopAcknowledge() as soon as it can.
  /// Must only set a flag.
  virtual bool stopRequest() { return false; }
  /// Called when the request has been served, by this thread or by another one.
  virtual void clearStopRequest() {}
  virtual bool setThreadProperty(ThreadProperty, uint64_t) { return false; }
  virtual std::optional<uint64_t> getThreadProperty(ThreadProperty) const { return {}; }
};

/// A thread of simulated time. It must not delete itself.
class SchedulerThread {
 public:
  virtual ~SchedulerThread() = default;
  virtual const std::string& getName() const = 0;
  /// Sets the clock for the thread's quanta. Without one, a quantum is a single tick, which is slow.
  virtual void setFrequency(FrequencySource* source) = 0;
  /// Only the first call starts the thread.
  virtual void start() = 0;
  virtual SchedulerRunnable& getRunnable() const = 0;
};

/// Threads can wait for it. A notification is lost if no thread is waiting.
class ThreadSignal {
 public:
  virtual ~ThreadSignal() = default;
  virtual const std::string& getName() const = 0;
  virtual void notify() = 0;
};

/// Calls back at a simulated time. Its ticks count from the time of the caller, which may have run ahead.
class Timer {
 public:
  virtual ~Timer() = default;
  virtual const std::string& getName() const = 0;
  /// Expires after this many scheduler ticks, and replaces an earlier setting; 0 means the current time.
  virtual void set(uint64_t ticks) = 0;
  virtual void cancel() = 0;
  /// False inside the timer's own callback.
  virtual bool isSet() const = 0;
  virtual uint64_t remaining() const = 0;
};

/// Returns the scheduler ticks until the next expiry; 0 leaves the timer stopped.
using TimerCallback = std::function<uint64_t()>;

/// The scheduler. Its tick is the resolution of simulated time, a picosecond unless the program chose
/// another.
class SchedulerInterfaceForComponents : public eslapi::KUInterface {
 public:
  static constexpr const char* name = "kt.SchedulerInterfaceForComponents";
  static constexpr uint32_t revision = 1;

  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return eslapi::answerAs<SchedulerInterfaceForComponents>(this, name, minRevision, actualRevision);
  }

  virtual std::unique_ptr<Timer> createTimer(const std::string& name, TimerCallback callback) = 0;
  virtual std::unique_ptr<ThreadSignal> createThreadSignal(const std::string& name) = 0;
  /// The runnable must outlive the thread.
  virtual std::unique_ptr<SchedulerThread> createThread(const std::string& name,
                                                        SchedulerRunnable& runnable) = 0;
  /// The calling thread; null if createThread() didn't make it.
  virtual SchedulerThread* getCurrentThread() const = 0;

  /// For threads only: let others run for this many scheduler ticks, or until the signal is notified.
  virtual void wait(uint64_t ticks) = 0;
  virtual void wait(ThreadSignal& signal) = 0;

  virtual uint64_t getCurrentTime() const = 0;  // in ticks since the start
  virtual double getTickPeriod() const = 0;     // in seconds

  /// How far a thread may run ahead of the others, in ticks.
  virtual void setGlobalQuantum(uint64_t ticks) = 0;
  virtual uint64_t getGlobalQuantum() const = 0;
  /// The shortest quantum, in ticks, even if something else is due earlier.
  virtual void setMinSyncLatency(uint64_t ticks) = 0;
  virtual uint64_t getMinSyncLatency() const = 0;
  /// How far the calling thread may run ahead of simulated time before it should wait, in ticks.
  virtual uint64_t getNextSyncPoint() const = 0;
  /// The ticks until something else is due; the largest number if nothing is.
  virtual uint64_t getTimeToNextEvent() const = 0;

  /// Asks the simulation to pause at the next safe point. For any host thread.
  virtual void stopRequest() = 0;
  /// A thread that accepted a stop request has reached its safe point; returns when the simulation continues.
  virtual void stopAcknowledge(SchedulerRunnable& runnable) = 0;
};

}  // namespace kt::v1_scheduler

namespace kt {

/// The current time of the calling thread, which may have run ahead of simulated time.
uint64_t timeOfCaller(const v1_scheduler::SchedulerInterfaceForComponents& scheduler);

// Convert between scheduler ticks, seconds and cycles of a clock, and round to the nearest integer. Results
// that don't fit into 64 bits give the largest number.
uint64_t secondsToTicks(double seconds, const v1_scheduler::SchedulerInterfaceForComponents& scheduler);
double ticksToSeconds(uint64_t ticks, const v1_scheduler::SchedulerInterfaceForComponents& scheduler);
/// The cycles of a clock of this frequency that pass in this many scheduler ticks.
uint64_t ticksToCycles(uint64_t ticks, double frequency,
                       const v1_scheduler::SchedulerInterfaceForComponents& scheduler);
/// The scheduler ticks that this many cycles take; 0 if the clock stands still.
uint64_t cyclesToTicks(uint64_t cycles, double frequency,
                       const v1_scheduler::SchedulerInterfaceForComponents& scheduler);

}  // namespace kt
