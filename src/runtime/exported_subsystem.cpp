#include "runtime/exported_subsystem.h"

#include <cstdio>

#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {
namespace {

/// Components may leave a behaviour out, and before the platform is instantiated there are none.
template <class Behaviour, class... Arguments>
void send(Behaviour& behaviour, Arguments&&... arguments) {
  if (!behaviour.isUnbound()) behaviour(std::forward<Arguments>(arguments)...);
}

}  // namespace

ExportedVirtualSubsystem::ExportedVirtualSubsystem(std::string name, const kt::ComponentType& type)
    : instances(describeInstances(type)),
      parameters(name, instances, getSimulationEngine().targets()),
      loader(name, getSimulationEngine().targets(), [this] { return engine_.breathe(); }),
      name_(std::move(name)),
      type_(type),
      engine_(getSimulationEngine()) {
  control_.quit.addBinding([this] { engine_.requestShutdown(); });
  control_.message.addBinding(
      [this](const std::string& text, int severity) { controlPortMessage(text, severity); });
  engine_.registerSubsystem(*this);
}

ExportedVirtualSubsystem::~ExportedVirtualSubsystem() {
  trace("~ExportedVirtualSubsystem");
  engine_.unregisterSubsystem(*this);
  if (isReset_ && !isTerminated_) {
    disconnect();
    terminate();
  }
}

void ExportedVirtualSubsystem::trace(const char* step) {
  getReportHandler().info_at(scx_report_handler::kTrace, "ExportedVirtualSubsystem", "%s('%s')", step,
                             name_.c_str());
}

void ExportedVirtualSubsystem::instantiate() {
  trace("instantiate");
  component_ = type_.instantiate(name_, &engine_, parameters.given());
  control_.connectTo(component_->control());
}

void ExportedVirtualSubsystem::configure() {
  trace("configure");
  send(control_.configure, parameters.given());
}

void ExportedVirtualSubsystem::init() {
  trace("init");
  send(control_.init);
}

void ExportedVirtualSubsystem::interconnect() {
  trace("interconnect");
  send(control_.interconnect);
}

kt::KUMOMap ExportedVirtualSubsystem::populateKumoMap() {
  trace("populateKumoMap");
  kt::KUMOMap debugViews;
  send(control_.populateKUMOMap, debugViews, "");
  return debugViews;
}

void ExportedVirtualSubsystem::reset() {
  trace("reset");
  send(control_.reset, 0);
  isReset_ = true;
  parameters.platformIsReset();
}

void ExportedVirtualSubsystem::interrupt() {
  trace("interrupt");
  send(control_.interrupt);
}

void ExportedVirtualSubsystem::disconnect() {
  trace("disconnect");
  send(control_.disconnect);
}

void ExportedVirtualSubsystem::terminate() {
  trace("terminate");
  isTerminated_ = true;
  send(control_.terminate);
}

void ExportedVirtualSubsystem::idle() { send(control_.idle); }

void ExportedVirtualSubsystem::controlPortMessage(std::string_view text, int severity) {
  if (text.ends_with('\n')) text.remove_suffix(1);
  try {
    engine_.message(std::string(text), severity);
  } catch (const std::exception&) {
    // SystemC was told to throw errors. They must not tear down the component that reported one.
    std::printf("%s%.*s\n", kt::messagePrefix(severity), int(text.size()), text.data());
    std::fflush(stdout);
    if (severity == int(kt::MessageLevel::Fatal)) engine_.requestShutdown();
  }
}

}  // namespace scx
