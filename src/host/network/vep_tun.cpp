#include "host/network/vep_tun.h"

#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

namespace {

/// Reads what arrives at the device.
class TapReader final : public kt::LoopSocket {
 public:
  TapReader(kt::FileDescriptor device, kt::FrameQueue& frames, kt::SocketLoop::Task onGone)
      : LoopSocket(std::move(device)), frames_(frames), onGone_(std::move(onGone)) {}

  short wanted() const override { return POLLIN; }
  void ready(short) override {
    uint8_t frame[65568];
    const ssize_t size = read(descriptor(), frame, sizeof frame);
    if (size > 0) frames_.push({frame, static_cast<size_t>(size)});
    if (size >= 0 || kt::isTemporary(errno)) return;
    release();
    onGone_();
  }

 private:
  kt::FrameQueue& frames_;
  const kt::SocketLoop::Task onGone_;
};

}  // namespace

bool VEPTun::open() {
  const int error = attach();
  if (error) {
    report(kt::MessageLevel::Error, "Failed to open TAP at " + interfaceName_ + ", Error=" +
                                        std::to_string(error) + " (" + std::strerror(error) + ")");
  }
  return !error;
}

int VEPTun::attach() {
  // Without this check, the host would create a device that doesn't exist.
  if (interfaceName_.size() >= IFNAMSIZ || !if_nametoindex(interfaceName_.c_str())) return ENODEV;
  kt::FileDescriptor device(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
  if (!device) return errno;
  ifreq request{};
  interfaceName_.copy(request.ifr_name, IFNAMSIZ - 1);
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  if (ioctl(device.get(), TUNSETIFF, &request)) return errno;
  device_ = std::move(device);
  return 0;
}

void VEPTun::onStart() {
  kt::FileDescriptor device(fcntl(device_.get(), F_DUPFD_CLOEXEC, 0));
  loop().add(std::make_shared<TapReader>(std::move(device), toTarget_, [this] { awaitDevice(); }));
}

void VEPTun::awaitDevice() {
  loop().after(std::chrono::seconds(1), [this] { attach() ? awaitDevice() : onStart(); });
}

bool VEPTun::onFrame(std::span<const uint8_t> frame) {
  // As on any network, a frame that can't be sent is lost.
  const bool isSent = write(device_.get(), frame.data(), frame.size()) >= 0;
  const bool isGone = errno == EBADFD;
  if (!isSent && (isGone || errno == EIO) && !std::exchange(hasWarnedOfLoss_, true)) {
    report(kt::MessageLevel::Warning,
           "Frames are lost, because TAP '" + interfaceName_ + "' is " +
               (isGone ? "gone; the board reconnects when it is back"
                       : "down; 'ip link set " + interfaceName_ + " up' starts it"));
  }
  return true;
}
