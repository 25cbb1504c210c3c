#include "foundations/tasks.h"

#include <algorithm>
#include <exception>

namespace kt {

// On the stack of the thread that waits. The queue's lock guards it.
struct TaskQueue::Waiter {
  enum class State { Waiting, Done, Cancelled } state = State::Waiting;
  std::exception_ptr error;
  std::condition_variable ended;

  void end(State how) {
    state = how;
    ended.notify_one();  // under the lock, because the waiter may be destroyed right after it
  }
};

TaskQueue& TaskQueue::instance() {
  static TaskQueue queue;
  return queue;
}

namespace {
// Creates the queue on the main thread, while the program is being loaded.
[[maybe_unused]] const TaskQueue& made = TaskQueue::instance();
}  // namespace

void TaskQueue::addSynchronousThread(std::thread::id thread) {
  const std::lock_guard lock(mutex_);
  synchronousThreads_.push_back(thread);
}

bool TaskQueue::runsAtOnce() const {
  if (isSimulationThread() || runsEverywhere_) return true;
  const std::lock_guard lock(mutex_);
  return std::ranges::find(synchronousThreads_, std::this_thread::get_id()) != synchronousThreads_.end();
}

bool TaskQueue::append(Task task) {
  {
    std::lock_guard lock(mutex_);
    if (closed_ || (task.waiter && !takesCalls_)) return false;
    tasks_.push_back(std::move(task));
  }
  changed_.notify_all();
  std::lock_guard lock(wakerMutex_);
  if (waker_) waker_();
  return true;
}

bool TaskQueue::post(Work work, const void* owner) { return append({std::move(work), owner, nullptr}); }

void TaskQueue::withdraw(const void* owner) {
  std::deque<Task> dropped;  // destroyed after the lock is released
  std::lock_guard lock(mutex_);
  for (auto task = tasks_.begin(); task != tasks_.end();) {
    if (task->owner == owner && !task->waiter) {
      dropped.push_back(std::move(*task));
      task = tasks_.erase(task);
    } else {
      ++task;
    }
  }
}

bool TaskQueue::run(const Work& work) {
  if (runsAtOnce()) {
    work();
    return true;
  }
  Waiter waiter;
  if (!append({std::ref(work), nullptr, &waiter})) return false;
  std::unique_lock lock(mutex_);
  waiter.ended.wait(lock, [&] { return waiter.state != Waiter::State::Waiting; });
  if (waiter.error) std::rethrow_exception(waiter.error);
  return waiter.state == Waiter::State::Done;
}

bool TaskQueue::serveOne(std::unique_lock<std::mutex>& lock) {
  if (tasks_.empty()) return false;
  Task task = std::move(tasks_.front());
  tasks_.pop_front();
  lock.unlock();
  std::exception_ptr error;
  try {
    task.waiter || !postedWorkRunner_ ? task.work() : postedWorkRunner_(task.work);
  } catch (...) {
    error = std::current_exception();
  }
  task.work = {};
  if (!task.waiter && error) std::rethrow_exception(error);
  lock.lock();
  if (task.waiter) {
    task.waiter->error = error;
    task.waiter->end(Waiter::State::Done);
  }
  return true;
}

void TaskQueue::serve() {
  std::unique_lock lock(mutex_);
  while (serveOne(lock)) {
  }
}

bool TaskQueue::serveUntil(const std::function<bool()>& condition,
                           std::optional<std::chrono::steady_clock::time_point> limit) {
  std::unique_lock lock(mutex_);
  for (;;) {
    uint64_t seen = wakes_;
    lock.unlock();
    if (condition()) return true;
    lock.lock();
    const bool served = serveOne(lock);
    if (ending_) {  // after one task, so that a peer that floods the queue can't prolong the wait
      lock.unlock();
      return condition();
    }
    if (served) continue;
    const auto news = [&] { return !tasks_.empty() || wakes_ != seen; };
    if (!limit) {
      changed_.wait(lock, news);
    } else if (!changed_.wait_until(lock, *limit, news)) {
      lock.unlock();
      return condition();
    }
  }
}

void TaskQueue::wake() {
  {
    std::lock_guard lock(mutex_);
    ++wakes_;
  }
  changed_.notify_all();
}

void TaskQueue::endWaits() {
  ending_ = true;
  wake();
}

void TaskQueue::setPausing(bool pausing) {
  pausing_ = pausing;
  if (pausing) wake();
}

void TaskQueue::setWaker(std::function<void()> waker) {
  std::lock_guard lock(wakerMutex_);
  waker_ = std::move(waker);
}

void TaskQueue::endCalls() {
  std::lock_guard lock(mutex_);
  takesCalls_ = false;
  std::erase_if(tasks_, [](const Task& task) {
    if (task.waiter) task.waiter->end(Waiter::State::Cancelled);
    return task.waiter != nullptr;
  });
}

void TaskQueue::close() {
  endCalls();
  std::deque<Task> cancelled;  // destroyed after the lock is released
  std::lock_guard lock(mutex_);
  closed_ = ending_ = true;
  cancelled.swap(tasks_);
}

void TaskQueue::open() {
  std::lock_guard lock(mutex_);
  takesCalls_ = true;
  closed_ = ending_ = false;
}

}  // namespace kt
