// For threads that sleep for some time, or until they are told to stop.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <system_error>
#include <thread>
#include <utility>

namespace kt {

/// Returns false if the thread should stop.
inline bool sleepUnlessStopped(std::chrono::duration<double> time, std::stop_token stop) {
  std::mutex mutex;
  std::unique_lock lock(mutex);
  std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
  return !stop.stop_requested();
}

/// Starts a thread that only matters if something hangs. Does nothing if the host has no thread left.
template <class Work>
std::jthread startOptionalThread(Work work) {
  try {
    return std::jthread(std::move(work));
  } catch (const std::system_error&) {
    return {};
  }
}

}  // namespace kt
