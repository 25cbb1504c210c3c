// What the Ethernet controller's frames go through.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "peripherals/ethernet/mac_address.h"

namespace smsc {

/// This one leads nowhere: nothing arrives at either end.
class Network {
 public:
  /// What shall be delivered.
  struct Setup {
    bool promiscuous = false;  // every frame, not just those for the station and multicasts
    bool receives = true;
    bool allMulticasts = false;
    std::array<uint8_t, 8> multicastTable{};
    MacAddress station{};
    bool operator==(const Setup&) const = default;
  };

  virtual ~Network() = default;
  /// Comes with every reset of the controller. The network may have another address for it.
  virtual void start(MacAddress& /*station*/) {}
  virtual void configure(const Setup&) {}
  virtual void send(std::span<const uint8_t> /*frame*/) {}
};

}  // namespace smsc
