// Work that other host threads hand over to the simulation thread.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

namespace kt {

/// Work as an object, for libraries that can't pass a function.
class Runnable {
 public:
  virtual ~Runnable() = default;
  virtual void run() = 0;
};

/// The queue of work for the simulation thread. Tasks run one at a time, in the order in which they came, and
/// never while the queue's lock is held. The simulation thread serves the queue between two steps of
/// simulated time, and whenever it waits for a client, for a debugger or for real time.
class TaskQueue {
 public:
  using Work = std::function<void()>;

  /// The process's queue. The thread that loaded the program is the simulation thread, until another one
  /// calls adoptCurrentThread().
  static TaskQueue& instance();

  void adoptCurrentThread() { simulationThread_ = std::this_thread::get_id(); }
  bool isSimulationThread() const { return simulationThread_ == std::this_thread::get_id(); }

  /// From now on, calls from this thread run at once. It must never run together with the simulation thread.
  void addSynchronousThread(std::thread::id thread);
  /// From now on, every call runs at once, on the thread that it comes from.
  void runCallsEverywhere() { runsEverywhere_ = true; }
  /// Whether calls of this thread can run at once, without the simulation thread.
  bool runsAtOnce() const;

  /// Queues work and doesn't wait for it. The owner can withdraw work that hasn't run yet. Returns false if
  /// the queue is closed.
  bool post(Work work, const void* owner = nullptr);
  void withdraw(const void* owner);

  /// Runs work on the simulation thread and waits for its end. If runsAtOnce(), runs it directly. Exceptions
  /// are passed on to the caller. Returns false if the work was cancelled and hasn't run.
  bool run(const Work& work);

  /// For the simulation thread: runs everything that is queued, including work that arrives meanwhile.
  void serve();
  /// The same, until the condition is true, the limit has passed or the run should end. Returns whether the
  /// condition is true. It is checked after every task and every wake().
  bool serveUntil(const std::function<bool()>& condition,
                  std::optional<std::chrono::steady_clock::time_point> limit = {});
  /// Makes a waiting simulation thread check its condition again.
  void wake();

  /// Call this with true when the simulation pauses or is about to, and with false when it continues.
  void setPausing(bool pausing);
  bool isStopping() const { return ending_ || pausing_; }

  /// For the simulation thread. False if the program no longer needs the answer that it is waiting for, for
  /// example after a reset. The wait must end then.
  bool isAnswerWanted() const { return !isAnswerObsolete_ || !isAnswerObsolete_(); }
  /// While it exists, it decides what isAnswerWanted() returns.
  class AnswerWait {
   public:
    explicit AnswerWait(std::function<bool()> isObsolete) {
      instance().isAnswerObsolete_ = std::move(isObsolete);
    }
    ~AnswerWait() { instance().isAnswerObsolete_ = nullptr; }
    AnswerWait(const AnswerWait&) = delete;
  };
  /// The same for a user's input, which can take forever: such a wait also ends when the simulation stops,
  /// and starts again when it continues.
  bool isInputWanted() const { return isAnswerWanted() && !isStopping(); }

  /// Sets the function that tells a running simulation about new work. Any thread may call it, so it must
  /// only raise a flag. It is empty while no simulation is running.
  void setWaker(std::function<void()> waker);

  /// Sets a function that runs posted work and catches its exceptions: nobody waits for them, and they must
  /// not reach whoever is serving the queue. Null for none.
  void setPostedWorkRunner(void (*runner)(const Work& work)) { postedWorkRunner_ = runner; }

  // The end of a run, in three steps. open() undoes all of them.

  /// Ends all waits for a client, a debugger or real time. Any thread may call it.
  void endWaits();
  bool isEnding() const { return ending_; }
  /// Cancels all work that other threads wait for, now and later, because the simulation thread may be about
  /// to join these threads. Posted work is still served.
  void endCalls();
  bool takesCalls() const { return takesCalls_; }
  /// Does what the other two do, and also cancels posted work, now and later.
  void close();
  void open();

 private:
  struct Waiter;
  struct Task {
    Work work;
    const void* owner;
    Waiter* waiter;  // null if nobody waits for the end
  };

  bool append(Task task);
  bool serveOne(std::unique_lock<std::mutex>& lock);

  std::atomic<std::thread::id> simulationThread_ = std::this_thread::get_id();
  std::atomic<bool> runsEverywhere_ = false;
  std::function<bool()> isAnswerObsolete_;
  void (*postedWorkRunner_)(const Work&) = nullptr;
  mutable std::mutex mutex_;  // guards the members below
  std::vector<std::thread::id> synchronousThreads_;
  std::condition_variable changed_;
  std::deque<Task> tasks_;
  uint64_t wakes_ = 0;
  bool closed_ = false;
  std::atomic<bool> takesCalls_ = true;
  std::atomic<bool> ending_ = false, pausing_ = false;
  std::mutex wakerMutex_;  // held during the call, so that a waker never runs after it was replaced
  std::function<void()> waker_;
};

/// Wakes a component from any thread: each raise() lets the handler run once on the simulation thread, later.
/// Destroying the signal cancels the runs that are still due.
class AsyncSignal {
 public:
  explicit AsyncSignal(std::function<void()> handler) : handler_(std::move(handler)) {}
  ~AsyncSignal() { TaskQueue::instance().withdraw(this); }
  AsyncSignal(const AsyncSignal&) = delete;
  AsyncSignal& operator=(const AsyncSignal&) = delete;

  void raise() {
    TaskQueue::instance().post([this] { handler_(); }, this);
  }

 private:
  const std::function<void()> handler_;
};

}  // namespace kt
