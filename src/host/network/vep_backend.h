// The base of all connections from the virtual Ethernet port to the host.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "foundations/frame_queue.h"
#include "foundations/socket_loop.h"
#include "foundations/tasks.h"
#include "framework/component.h"

/// From start() to stop(), a back end listens to the host on its own thread. Only the simulation thread may
/// call it, and only that thread receives the frames for the target.
class VEPBackend {
 public:
  using Receiver = std::function<void(std::span<const uint8_t> frame)>;

  /// The owner prints the messages.
  VEPBackend(kt::Component& owner, Receiver receiver) : owner_(owner), receiver_(std::move(receiver)) {}
  virtual ~VEPBackend() = default;  // derived classes must call stop() first

  /// Opens what it needs on the host. If this fails, prints a message and returns false.
  virtual bool open() { return true; }
  /// If the back end is already running, restarts it.
  void start();
  void stop();
  bool isRunning() const { return loop_.has_value(); }
  /// Sets what the controller does itself, so that the back end needn't.
  virtual void setOffload(uint32_t value) { offload_ = value; }
  uint32_t offload() const { return offload_; }

  /// Takes a frame from the target. Returns false if it can't. Unless another program has to give the answer,
  /// it is there before this returns. Otherwise, it would reach the target after a different simulated time
  /// in each run.
  bool sendFrame(std::span<const uint8_t> frame);
  /// Call this when the target stops. Returns when the host has received everything from it.
  void pause();
  /// Call this before the target continues. Delivers everything that the host has sent it.
  void resume();

 protected:
  virtual void onStart() = 0;  // the loop exists, and is idle
  virtual void onStopped() {}  // the loop has ended
  // These are called like the loop's handlers:
  virtual bool onFrame(std::span<const uint8_t> frame) = 0;  // does the work of sendFrame()
  virtual void onPause() {}
  virtual void onResume() {}

  kt::SocketLoop& loop() { return *loop_; }
  /// Prints a message of the owner.
  void report(kt::MessageLevel level, const std::string& text);

  kt::FrameQueue toTarget_{[this] { arrival_.raise(); }};

 private:
  void deliver();

  kt::Component& owner_;
  const Receiver receiver_;
  kt::AsyncSignal arrival_{[this] { deliver(); }};
  std::optional<kt::SocketLoop> loop_;
  uint32_t offload_ = 0;
};
