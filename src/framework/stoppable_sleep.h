// For threads that sleep until it is time for something, or until they are told to stop.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <system_error>
#include <thread>
#include <utility>

namespace kt {

/// False when the thread is to stop.
inline bool sleepUnlessStopped(std::chrono::duration<double> time, std::stop_token stop) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
  return !stop.stop_requested();
}

/// A thread that only matters when something hangs. On a host that has no thread left, all else goes on.
template <class Work>
std::jthread startWatching(Work work) {
  try {
    return std::jthread(std::move(work));
  } catch (const std::system_error&) {
    return {};
  }
}

}  // namespace kt
