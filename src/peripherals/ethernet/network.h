// The network that the Ethernet controller is connected to.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "peripherals/ethernet/mac_address.h"

namespace smsc {

/// The base class is a network without any other stations: nothing is delivered.
class Network {
 public:
  /// Which frames the controller wants to receive.
  struct Setup {
    bool promiscuous = false;  // all frames, not just multicasts and those for the station
    bool receives = true;
    bool allMulticasts = false;
    std::array<uint8_t, 8> multicastTable{};
    MacAddress station{};
    bool operator==(const Setup&) const = default;
  };

  virtual ~Network() = default;
  /// Called at every reset of the controller. The network may change the controller's address.
  virtual void start(MacAddress& /*station*/) {}
  virtual void configure(const Setup&) {}
  virtual void send(std::span<const uint8_t> /*frame*/) {}
  /// Delivers everything that both sides have sent so far.
  virtual void catchUp() {}
};

}  // namespace smsc
