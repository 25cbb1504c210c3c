#include "host/network/vep_backend.h"

void VEPBackend::start() {
  // After a reset, the board needn't wait until servers have read what it has sent before.
  if (loop_) loop_->stop(std::chrono::milliseconds(0));
  stop();
  loop_.emplace("network");
  onStart();
}

void VEPBackend::stop() {
  if (!loop_) return;
  loop_.reset();
  onStopped();
  toTarget_.takeAll();
}

bool VEPBackend::sendFrame(std::span<const uint8_t> frame) {
  if (!loop_) return onFrame(frame);
  bool isTaken = false;
  loop_->serve([&] { isTaken = onFrame(frame); });
  arrival_.raise();  // on this thread, it also ends the processor's quantum
  return isTaken;
}

void VEPBackend::pause() {
  if (loop_) loop_->catchUp([this] { onPause(); });
}

void VEPBackend::resume() {
  if (loop_) loop_->serve([this] { onResume(); });
  deliver();
}

void VEPBackend::deliver() {
  for (const kt::FrameQueue::Frame& frame : toTarget_.takeAll()) receiver_(frame);
}

void VEPBackend::report(kt::MessageLevel level, const std::string& text) {
  owner_.printMessage(level, "%s", text.c_str());
}
