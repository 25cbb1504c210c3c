// For threads that sleep until it is time for something, or until they are told to stop.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

namespace kt {

/// False when the thread is to stop.
inline bool sleepUnlessStopped(std::chrono::duration<double> time, std::stop_token stop) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
  return !stop.stop_requested();
}

}  // namespace kt
