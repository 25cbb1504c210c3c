// A private network for the target. It uses ordinary sockets of the host, so nothing has to be set up.
#pragma once

#include <optional>
#include <string>

#include "host/network/stack.h"
#include "host/network/vep_backend.h"

class UserNet final : public VEPBackend {
 public:
  struct Settings {
    std::string subnet;   // "172.20.51.0/24"
    std::string ports;    // host ports to forward to the target: "8022=22,127.0.0.1:8080=172.20.51.9:80"
    std::string options;  // see TCPOptions
  };
  UserNet(kt::Component& owner, Receiver receiver,
          kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler, Settings settings)
      : VEPBackend(owner, std::move(receiver)), scheduler_(scheduler), settings_(std::move(settings)) {}
  ~UserNet() override { stop(); }

  /// Takes effect at the next start. Bit 4 can't be set.
  void setOffload(uint32_t value) override { VEPBackend::setOffload(value & ~0x10u); }

  /// The setting "ports", but with the ports that were free.
  const std::string& actualPorts() const { return actualPorts_; }

  /// Returns nothing if the text isn't a valid subnet.
  static std::optional<UserNetProxy::Subnet> parseSubnet(const std::string& text);
  /// Reads the text of the host's resolver configuration.
  static UserNetProxy::NameSettings parseNameSettings(const std::string& text);

 private:
  void onStart() override;
  void onStopped() override { stack_.reset(); }
  bool onFrame(std::span<const uint8_t> frame) override;
  void onPause() override { stack_->pause(); }
  void onResume() override { stack_->resume(); }
  void forwardPorts();
  uint16_t listen(UserNetProxy::Address host, uint16_t port, UserNetProxy::Address target,
                  uint16_t targetPort);

  kt::v1_scheduler::SchedulerInterfaceForComponents& scheduler_;
  const Settings settings_;
  std::string actualPorts_;
  std::optional<UserNetProxy::Stack> stack_;
  kt::AsyncSignal hostEvent_{[this] {
    if (stack_) loop().serve([] {});
  }};
};
