// Connects the board's Ethernet controller to the host.
#pragma once

#include <memory>
#include <string>

#include "components/component_type.h"
#include "components/view/turns.h"
#include "framework/ports.h"
#include "host/network/vep_backend.h"
#include "time/scheduler_access.h"

/// The parameters decide whether frames go to a private network inside the simulator or to a TAP device of
/// the host. The controller starts and stops this connection through the port "state".
class HostBridgeComponent final : public kt::ComponentWithSchedulerAccess {
 public:
  static const kt::ComponentType& type();
  explicit HostBridgeComponent(const kt::Creation& creation);

 private:
  void onBuilt() override;
  void onConfigure(const kt::Params& params) override;
  void onTerminate() override { backend_.reset(); }

  void send(kt::EthernetFrame* frame);
  void setState(uint64_t value);
  uint64_t getState();
  bool hasBackend();
  std::string actualPorts() const;
  void warn(const std::string& text);

  std::string interfaceName;
  bool userNetworking = false;
  std::string userNetSubnet;
  std::string userNetPorts;
  std::string userNetOptions;

  kt::VirtualEthernet eth;
  kt::ValueState_64 state;
  kt::Turns turns_;

  uint32_t offload_ = 0;        // the initial setting, which can be given at creation
  uint64_t selectedState_ = 0;  // the number of the setting that the next access is for; 0: none
  bool hasWarnedOfMissingDevice_ = false;
  std::unique_ptr<VEPBackend> backend_;
};
