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

void VEPBackend::deliver() {
  for (const kt::FrameQueue::Frame& frame : toTarget_.takeAll()) receiver_(frame);
}

void VEPBackend::report(kt::MessageLevel level, const std::string& text) {
  owner_.printMessage(level, "%s", text.c_str());
}
