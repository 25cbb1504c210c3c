#include "host/terminal/telnet_terminal.h"

#include "components/view/records.h"
#include "host/terminal/client_launcher.h"

const kt::ComponentType& TelnetTerminal::type() {
  using T = TelnetTerminal;
  constexpr auto refuse = [](T&, uint16_t) { return eslapi::KUMO_STATUS_ArgNotSupported; };
  static const kt::ComponentType type{
      .name = "TelnetTerminal",
      .description = "Telnet terminal interface",
      .kind = "Target",
      .firstParameterId = 0,
      .parameters =
          {{"mode", &T::mode, "telnet", "Terminal initialisation mode"},
           {"start_telnet", &T::start_telnet, true, "Start telnet if nothing connected"},
           {"start_port", &T::start_port, 5000, {0, 0xFFFFFFFF}, "Telnet TCP Port Number"},
           {"quiet", &T::quiet, false, "Avoid output on stdout/stderr"},
           {"terminal_command", &T::terminal_command, "",
            "Commandline to launch a terminal application and connect to the opened TCP port. Keywords %port and %title will be replaced with the opened port number and component name respectively. An empty string (default behaviour) will launch xterm (Linux) or telnet.exe (Windows)"}},
      .ports = {{"serial", &T::serial}},
      .wires = {{"serial", &T::transmit},
                {"serial", &T::receive},
                {"serial", &T::setSignals},
                {"serial", &T::getSignals}},
      .registers =
          {{0, "Port", kt::readsWrites(&T::getPort, refuse), "Telnet TCP Port Number", {.bits = 16}}},
      .make = kt::make<T>};
  return type;
}

void TelnetTerminal::onBuilt() {
  socket_.emplace(SocketIO::Settings{.name = getName(),
                                     .startPort = static_cast<uint16_t>(start_port),
                                     .telnet = mode == "telnet",
                                     .quiet = quiet});
  if (start_telnet) socket_->enableFlowControl();  // the target must wait for the terminal program
  turns_.exchange(
      *this, [this] { socket_->fetchInput(); }, [this] { socket_->flushOutput(); });
}

void TelnetTerminal::transmit(uint16_t value) {
  launchClientOnce();
  socket_->transmit(static_cast<uint8_t>(value));
}

uint16_t TelnetTerminal::receive() {
  launchClientOnce();
  const int byte = socket_->receive();
  return byte < 0 ? serial.kNoCharacter : static_cast<uint16_t>(byte);
}

uint8_t TelnetTerminal::getSignals() {
  signals_ &= ~kClearToSend;
  if (socket_->isClearToSend()) signals_ |= kClearToSend;
  return signals_;
}

void TelnetTerminal::launchClientOnce() {
  if (launched_) return;
  launched_ = true;
  if (!start_telnet || socket_->isConnected()) return;
  socket_->loop().post([this, words = terminalCommand(terminal_command, getPort(), getName())] {
    launchClient(words, socket_->loop());
  });
}
