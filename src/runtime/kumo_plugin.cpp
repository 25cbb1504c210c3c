#include "runtime/kumo_plugin.h"

#include <algorithm>
#include <iostream>
#include <memory>
#include <stdexcept>
#include <string>

#include "components/view/simulation.h"
#include "debug/kumo/server.h"
#include "plugins/plugin.h"

namespace scx {

namespace {

/// Unlike a GenericPlugin, it isn't a target for debuggers itself.
class KUMOServerPlugin final : public QTR::v1::PluginInstance {
 public:
  explicit KUMOServerPlugin(std::string name) : name_(std::move(name)) {}

  bool enable_remote_kumo = false;
  std::string listen_address;
  uint32_t port = 0, range = 0;

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<QTR::v1::PluginInstance>(this, name, minRevision, actualRevision);
  }
  const char* GetName() override { return name_.c_str(); }

  eslapi::KUMOReturn_t RegisterSimulation(eslapi::KUInterface* registry) override {
    try {
      start(registry);
      return eslapi::KUMO_STATUS_OK;
    } catch (const std::runtime_error& error) {
      std::cerr << "Error: " << name_ << ": " << error.what() << std::endl;
      return eslapi::KUMO_STATUS_GeneralError;
    }
  }

  void Release() override { delete this; }

 private:
  void start(eslapi::KUInterface* registry) {
    auto* const simulation =
        kt::ComponentRegistry::obtain<eslapi::KUMOSimulation>(registry, "kumoSimulation");
    if (!simulation) throw std::runtime_error("cannot get KUMOSimulation interface");
    auto* const broker = kt::ComponentRegistry::obtain<eslapi::KUMOBroker>(registry, "kumoSimulation");
    if (!broker) throw std::runtime_error("cannot get KUMOBroker interface");
    server_ = std::make_unique<kumo::Server>(*simulation, *broker);
    if (enable_remote_kumo) {
      const uint32_t last = std::min<uint32_t>(port + range, 0xffff);
      if (!server_->listen(listen_address, port, last))
        throw std::runtime_error("failed to bind to specified port (" + std::to_string(port) + ")");
    } else if (!server_->listen("localhost", 7000, 7063)) {
      throw std::runtime_error("failed to bind to any port in range");
    }
  }

  const std::string name_;
  std::unique_ptr<kumo::Server> server_;
};

class Factory final : public kt::PluginFactoryOf<KUMOServerPlugin> {
  using PluginFactoryOf::PluginFactoryOf;
  eslapi::KUInterface* Instantiate(const char* instanceName, uint32_t count,
                                   const eslapi::KUMOParameterValue_t* values) override {
    auto plugin = std::make_unique<KUMOServerPlugin>(instanceName);
    setParameters(*plugin, count, values);
    return plugin.release();
  }
};

}  // namespace

QTR::v0::PluginFactory& kumoServerFactory() {
  using P = KUMOServerPlugin;
  static Factory factory{
      "REMOTE_CONNECTION",
      {{"enable_remote_kumo", &P::enable_remote_kumo, false, "Allow connections from remote hosts"},
       {"listen_address", &P::listen_address, "127.0.0.1",
        "Network address the server should listen on if enable_remote_kumo is set (\"127.0.0.1\" by default)"},
       {"port",
        &P::port,
        31627,
        {1, 0xffff},
        "TCP port the server should listen on if enable_remote_kumo is set (31627 by default)"},
       {"range",
        &P::range,
        0,
        {0, 100},
        "If requested port is not avaliable, search for next avaliable port in range: [port:port+range] (0 by default, only try specified port)"}}};
  return factory;
}

}  // namespace scx
