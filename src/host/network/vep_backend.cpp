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

void VEPBackend::awaitAnswer() {
  if (!loop_) return;
  loop_->catchUp([] {});
  arrival_.raise();  // on this thread, it also ends the processor's quantum
}

void VEPBackend::pause() {
  if (loop_) loop_->catchUp([this] { onPause(); });
}

void VEPBackend::resume() {
  if (loop_) loop_->post([this] { onResume(); });
  constexpr int kMostRounds = 100;  // each reads one packet per socket; some peers never stop sending
  for (int round = 0; loop_ && round < kMostRounds; ++round) {
    loop_->catchUp([] {});
    if (!deliver()) return;
  }
}

/// Returns false if there was nothing for the target.
bool VEPBackend::deliver() {
  const std::vector<kt::FrameQueue::Frame> frames = toTarget_.takeAll();
  for (const kt::FrameQueue::Frame& frame : frames) receiver_(frame);
  return !frames.empty();
}

void VEPBackend::report(kt::MessageLevel level, const std::string& text) {
  owner_.printMessage(level, "%s", text.c_str());
}
