// The server for debuggers that use the KUMO protocol. It shows them the targets, attaches them to one of
// these or to the simulation as a whole, and disconnects them at the end.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "components/view/simulation.h"
#include "debug/kumo/broker.h"
#include "debug/kumo/channel.h"
#include "debug/kumo/target_server.h"
#include "foundations/socket_connection.h"

namespace kumo {

class Server final : public ChannelOwner {
 public:
  /// Create it on the simulation thread, when all targets exist. They must outlive the server.
  Server(eslapi::KUMOSimulation& simulation, eslapi::KUMOBroker& broker);
  /// Tells all debuggers that the simulation has ended, and disconnects them.
  ~Server();

  /// Listens on the first free port of a range and returns it; 0 if there is none.
  uint16_t listen(const std::string& address, uint16_t first, uint16_t last);

 private:
  struct Target {
    uint32_t index;                                  // in the simulation's list
    std::unique_ptr<TargetServer> server = nullptr;  // null before the first debugger
  };

  void accept(kt::SocketLoop& loop, std::shared_ptr<kt::SocketConnection> connection);
  void received(Channel& channel, std::string_view packet) override;
  void closed(Channel& channel) override;
  void attach(Channel& channel, std::string_view name);
  void answerRequest(Channel& channel, PacketReader request);
  void putTargets(PacketWriter& answer, uint32_t port);
  eslapi::KUMOTargetInfo_t describe(const Target& target);

  eslapi::KUMOSimulation& simulation_;
  Broker broker_;
  TargetServer brokerServer_{nullptr, broker_};
  std::map<std::string, Target, std::less<>> targets_;
  uint16_t port_ = 0;
  uint32_t lastChannel_ = 0;  // used by the loop's thread
  std::atomic<uint32_t> clients_ = 0;
  std::unique_ptr<kt::SocketLoop> loop_;
};

}  // namespace kumo
