// Connections of this program to other Sorel servers. Their instances join our registry.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "debug/sorel/transport/tcp_server.h"

namespace sorel {

class SorelServiceClient {
 public:
  explicit SorelServiceClient(SorelConnectionInterface& router) : router_(router), loop_("ServiceClient") {}

  /// Connects and then agrees on a format. Either may take up to a second. Throws a SorelErrorException.
  void connectService(const std::string& hostname, uint16_t port);
  void disconnectService(const std::string& hostname, uint16_t port);

 private:
  void connect(const std::string& hostname, uint16_t port, unsigned verbosity);

  SorelConnectionInterface& router_;
  kt::SocketLoop loop_;
  std::map<std::string, std::weak_ptr<SorelRpcAdapterTcp>> connections_;  // by "hostname:port"
};

}  // namespace sorel
