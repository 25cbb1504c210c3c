#include "host/network/vep_tun.h"

#include <fcntl.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>

#include <cerrno>
#include <cstring>
#include <utility>

namespace {

/// Reads what arrives at the device.
class TapReader final : public kt::LoopSocket {
 public:
  TapReader(kt::FileDescriptor device, kt::FrameQueue& frames)
      : LoopSocket(std::move(device)), frames_(frames) {}

  short wanted() const override { return POLLIN; }
  void ready(short) override {
    uint8_t frame[65568];
    const ssize_t size = read(descriptor(), frame, sizeof frame);
    if (size > 0) frames_.push({frame, static_cast<size_t>(size)});
    if (size < 0 && errno != EAGAIN && errno != EINTR) release();  // the device is gone
  }

 private:
  kt::FrameQueue& frames_;
};

}  // namespace

bool VEPTun::open() {
  const auto fail = [this](int error) {
    report(kt::MessageLevel::Error, "Failed to open TAP at " + interfaceName_ + ", Error=" +
                                        std::to_string(error) + " (" + std::strerror(error) + ")");
    return false;
  };
  // The host would make a device that it doesn't have.
  if (interfaceName_.size() >= IFNAMSIZ || !if_nametoindex(interfaceName_.c_str())) return fail(ENODEV);
  device_ = kt::FileDescriptor(::open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
  if (!device_) return fail(errno);
  ifreq request{};
  interfaceName_.copy(request.ifr_name, IFNAMSIZ - 1);
  request.ifr_flags = IFF_TAP | IFF_NO_PI;
  return ioctl(device_.get(), TUNSETIFF, &request) == 0 || fail(errno);
}

void VEPTun::onStart() {
  kt::FileDescriptor device(fcntl(device_.get(), F_DUPFD_CLOEXEC, 0));
  loop().add(std::make_shared<TapReader>(std::move(device), toTarget_));
}

bool VEPTun::sendFrame(std::span<const uint8_t> frame) {
  // As on any network, a frame that can't go is lost.
  const bool isSent = write(device_.get(), frame.data(), frame.size()) >= 0;
  if (!isSent && errno == EIO && !std::exchange(saidThatItIsDown_, true)) {
    report(kt::MessageLevel::Warning, "Frames are lost, because TAP '" + interfaceName_ +
                                          "' is down; 'ip link set " + interfaceName_ + " up' starts it");
  }
  return true;
}
