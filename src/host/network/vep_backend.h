// Where the frames of the virtual Ethernet port go on the host.
#pragma once

#include <functional>
#include <optional>
#include <span>

#include "framework/component.h"
#include "framework/frame_queue.h"
#include "framework/socket_loop.h"
#include "framework/tasks.h"

/// A back end works on a thread of its own, from start() to stop(). All calls come from the simulation
/// thread, and so do all frames for the target.
class VEPBackend {
 public:
  using Receiver = std::function<void(std::span<const uint8_t> frame)>;

  /// Messages go through the owner.
  VEPBackend(kt::Component& owner, Receiver receiver) : owner_(owner), receiver_(std::move(receiver)) {}
  virtual ~VEPBackend() = default;  // whoever derives from it stops it first

  /// Gets hold of what it needs of the host. False, after a message, when it can't have that.
  virtual bool open() { return true; }
  /// A back end that runs starts anew.
  void start();
  void stop();
  bool isRunning() const { return loop_.has_value(); }
  /// What the back end may leave to the controller, as the controller says.
  virtual void setOffload(uint32_t value) { offload_ = value; }
  uint32_t offload() const { return offload_; }

  /// A frame from the target; false when it can't be taken.
  virtual bool sendFrame(std::span<const uint8_t> frame) = 0;

 protected:
  virtual void onStart() = 0;  // the loop is there and idle
  virtual void onStopped() {}  // the loop has ended

  kt::SocketLoop& loop() { return *loop_; }
  /// A message of the owner.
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
