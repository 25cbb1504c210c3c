// Connects the target to a TAP device of the host, and so to a real network.
#pragma once

#include <string>

#include "foundations/file_descriptor.h"
#include "host/network/vep_backend.h"

/// The device must exist, belong to the user and be up:
///
///   sudo ip tuntap add dev tap0 mode tap user $USER
///   sudo ip link set tap0 up
///
/// These commands connect the host to the board, and give the board an address (with Debian's dnsmasq-base):
///
///   sudo ip address add 192.168.7.1/24 dev tap0
///   sudo dnsmasq --interface=tap0 --bind-interfaces --port=0 --dhcp-range=192.168.7.10,192.168.7.99
///
/// For several boards, do this with a bridge: 'sudo ip link add br0 type bridge', 'sudo ip link set br0 up',
/// and 'sudo ip link set tap0 master br0' for each device.
class VEPTun final : public VEPBackend {
 public:
  VEPTun(kt::Component& owner, Receiver receiver, std::string interfaceName)
      : VEPBackend(owner, std::move(receiver)), interfaceName_(std::move(interfaceName)) {}
  ~VEPTun() override { stop(); }

  bool open() override;
  /// A TAP device has no such settings.
  void setOffload(uint32_t) override {
    report(kt::MessageLevel::Info, "Reconfigure TAP '" + interfaceName_ + "'");
  }

 private:
  void onStart() override;
  bool onFrame(std::span<const uint8_t> frame) override;
  /// Opens the device, or the one that has replaced it. Returns 0 or the error.
  int attach();
  /// Waits until the device exists again: a restart of the host's network deletes devices and creates them.
  void awaitDevice();

  const std::string interfaceName_;
  kt::FileDescriptor device_;
  bool hasWarnedOfLoss_ = false;
};
