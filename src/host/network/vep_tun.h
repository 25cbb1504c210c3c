// Brings the target's frames to a TAP device of the host, and so to a real network.
#pragma once

#include <string>

#include "framework/file_descriptor.h"
#include "host/network/vep_backend.h"

/// The device must exist, belong to the user and be up:
///
///   sudo ip tuntap add dev tap0 mode tap user $USER
///   sudo ip link set tap0 up
///
/// Boards of one host that meet on a network need addresses of their own: smsc_91c111.mac_address=auto.
class VEPTun final : public VEPBackend {
 public:
  VEPTun(kt::Component& owner, Receiver receiver, std::string interfaceName)
      : VEPBackend(owner, std::move(receiver)), interfaceName_(std::move(interfaceName)) {}
  ~VEPTun() override { stop(); }

  bool open() override;
  bool sendFrame(std::span<const uint8_t> frame) override;
  /// The device does nothing for the controller.
  void setOffload(uint32_t) override {
    report(kt::MessageLevel::Info, "Reconfigure TAP '" + interfaceName_ + "'");
  }

 private:
  void onStart() override;

  const std::string interfaceName_;
  kt::FileDescriptor device_;
  bool saidThatItIsDown_ = false;
};
