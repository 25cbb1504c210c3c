// The terminal that a simulated serial port talks to.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "components/component_type.h"
#include "components/view/turns.h"
#include "framework/ports.h"
#include "host/terminal/socket_io.h"

/// Connects a serial line to a TCP port of the host. If nobody is connected when the target first uses the
/// line, it starts a terminal program for the user.
class TelnetTerminal final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  uint16_t getPort() const { return socket_ ? socket_->getPort() : 0; }

 private:
  static constexpr uint8_t kClearToSend = 0x02;

  void onBuilt() override;
  void onTerminate() override { socket_->requestStop(); }

  void transmit(uint16_t value);
  uint16_t receive();
  void setSignals(uint8_t value) { signals_ = (value & 0xF0) | (signals_ & 0x0F); }
  uint8_t getSignals();
  void launchClientOnce();

  kt::SerialData serial;
  kt::Turns turns_;
  std::string mode;
  std::string terminal_command;
  uint32_t start_port = 0;
  bool start_telnet = false;
  bool quiet = false;

  std::optional<SocketIO> socket_;
  uint8_t signals_ = 0x0E;  // the serial port sets the upper half, the terminal the lower half
  bool launched_ = false;
};
