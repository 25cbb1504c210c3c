#include "runtime/exported_subsystem.h"

#include <cstdio>

#include "foundations/tasks.h"
#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {
namespace {

constexpr Trace trace("ExportedVirtualSubsystem");

/// Calls a behaviour if a component implements it. Before the platform has been instantiated, none does.
template <class Behaviour, class... Arguments>
void send(Behaviour& behaviour, Arguments&&... arguments) {
  if (!behaviour.isUnbound()) behaviour(std::forward<Arguments>(arguments)...);
}

}  // namespace

ExportedVirtualSubsystem::ExportedVirtualSubsystem(std::string name, const kt::ComponentType& type)
    : instances(describeInstances(type)),
      parameters(name, instances, getSimulationEngine().targets()),
      loader(name, getSimulationEngine().targets()),
      name_(std::move(name)),
      type_(type),
      engine_(getSimulationEngine()) {
  trace("ExportedVirtualSubsystem(name='%s')", name_.c_str());
  control_.quit.addBinding([this] {
    trace("controlPortQuit('%s')", name_.c_str());
    engine_.requestShutdown();
  });
  control_.message.addBinding(
      [this](const std::string& text, int severity) { controlPortMessage(text, severity); });
  // Components call this during long operations, so that debuggers needn't wait.
  control_.idle.addBinding([] { kt::TaskQueue::instance().serve(); });
  engine_.registerSubsystem(*this);
}

ExportedVirtualSubsystem::~ExportedVirtualSubsystem() {
  trace("~ExportedVirtualSubsystem('%s')", name_.c_str());
  engine_.unregisterSubsystem(*this);
  if (isReset_ && !isTerminated_) {
    disconnect();
    terminate();
  }
}

void ExportedVirtualSubsystem::instantiate() {
  trace("instantiate('%s')", name_.c_str());
  component_ = type_.instantiate(name_, &engine_, parameters.userValues());
  control_.connectTo(component_->control());
}

void ExportedVirtualSubsystem::configure() {
  trace("configure('%s')", name_.c_str());
  send(control_.configure, parameters.userValues());
}

void ExportedVirtualSubsystem::init() {
  trace("init('%s')", name_.c_str());
  send(control_.init);
}

void ExportedVirtualSubsystem::interconnect() {
  trace("interconnect('%s')", name_.c_str());
  send(control_.interconnect);
}

kt::KUMOMap ExportedVirtualSubsystem::populateKumoMap() {
  trace("populateKumoMap('%s')", name_.c_str());
  kt::KUMOMap debugViews;
  send(control_.populateKUMOMap, debugViews, "");
  for (const auto& [name, interface] : debugViews) {
    trace("populateKumoMap('%s'): '%s'=%p", name_.c_str(), name.c_str(), static_cast<void*>(interface));
  }
  return debugViews;
}

void ExportedVirtualSubsystem::reset() {
  trace("reset('%s')", name_.c_str());
  send(control_.reset, 0);
  isReset_ = true;
  parameters.platformIsReset();
}

void ExportedVirtualSubsystem::interrupt() {
  trace("interrupt('%s')", name_.c_str());
  send(control_.interrupt);
}

void ExportedVirtualSubsystem::disconnect() {
  trace("disconnect('%s')", name_.c_str());
  send(control_.disconnect);
}

void ExportedVirtualSubsystem::terminate() {
  trace("terminate('%s')", name_.c_str());
  isTerminated_ = true;
  send(control_.terminate);
}

void ExportedVirtualSubsystem::idle() { send(control_.idle); }

void ExportedVirtualSubsystem::controlPortMessage(std::string_view text, int severity) {
  trace("controlPortMessage('%s')", name_.c_str());
  if (text.ends_with('\n')) text.remove_suffix(1);
  try {
    engine_.message(std::string(text), severity);
  } catch (const std::exception&) {
    // SystemC can be told to throw errors. They must not end the component that has reported one.
    std::printf("%s%.*s\n", kt::messagePrefix(severity), int(text.size()), text.data());
    std::fflush(stdout);
    if (severity == int(kt::MessageLevel::Fatal)) engine_.requestShutdown();
  }
}

}  // namespace scx
