#include "components/view/run_control.h"

#include <iterator>
#include <string_view>

#include "components/view/interface.h"
#include "framework/component.h"

namespace kt {

using namespace eslapi;

namespace {

constexpr std::string_view kModes[] = {"Stop", "Run", "Bpt", "Error", "HighLevelStep", "ResetDone"};
constexpr std::string_view kResetLevels[] = {"Hard reset"};

template <class Behaviour, class... Arguments>
KUMOReturn_t ask(Behaviour& behaviour, Arguments... arguments) {
  return behaviour.isUnbound() ? KUMO_STATUS_CmdNotSupported : behaviour(arguments...);
}

}  // namespace

const uint32_t RunControl::modeCount = std::size(kModes);
const uint32_t RunControl::resetLevelCount = std::size(kResetLevels);

KUMOExecutionControlProtocolWroughtTool& RunControl::port() {
  if (port_) return *port_;
  port_ = std::make_unique<KUMOExecutionControlProtocolWroughtTool>();
  port_->callbackModeChangeRun.addBinding([this] { events_.modeChanged(KUMO_EXECMODE_Run); });
  port_->callbackModeChangeStop.addBinding([this] { events_.modeChanged(KUMO_EXECMODE_Stop); });
  port_->callbackReset.addBinding(
      [this](uint32_t) { events_.modeChanged(KUMO_EXECMODE_RunUnconditionally); });
  port_->callbackMessage.addBinding(events_.message);
  if (simulation_) port_->connectTo(simulation_->findPort("kumoExec"));
  return *port_;
}

KUMOExecModeNumber_t RunControl::mode() {
  auto& behaviour = port().getExecMode;
  return behaviour.isUnbound() ? KUMO_EXECMODE_Stop : static_cast<Mode>(behaviour());
}

KUMOReturn_t RunControl::getMode(uint32_t* out) {
  if (!out) return KUMO_STATUS_IllegalArgument;
  if (port().getExecMode.isUnbound()) return KUMO_STATUS_CmdNotSupported;
  *out = mode();
  return KUMO_STATUS_OK;
}

KUMOReturn_t RunControl::resume() { return mode() == KUMO_EXECMODE_Run ? KUMO_STATUS_TargetBusy : run(); }

KUMOReturn_t RunControl::run() { return ask(port().run); }

KUMOReturn_t RunControl::stop() { return ask(port().stop); }

KUMOReturn_t RunControl::reset(uint32_t level) {
  return level < resetLevelCount ? ask(port().reset, level) : KUMO_STATUS_ArgNotSupported;
}

KUMOReturn_t RunControl::stepCycles(uint64_t count) { return ask(port().stepCycle, count); }

KUMOReturn_t RunControl::getTargetInfo(KUMO* view, KUMOTargetInfo_t* out) {
  return out ? ask(port().getTargetInfo, view, out) : KUMO_STATUS_IllegalArgument;
}

KUMOReturn_t RunControl::getModes(uint32_t start, uint32_t desired, uint32_t* actual, KUMOExecMode_t* out) {
  return copyPage(std::size(kModes), start, desired, actual, out, [](size_t i, KUMOExecMode_t& record) {
    record = {KUMOExecModeNumber_t(i), kModes[i]};
  });
}

KUMOReturn_t RunControl::getResetLevels(uint32_t start, uint32_t desired, uint32_t* actual,
                                        KUMOResetLevel_t* out) {
  return copyPage(std::size(kResetLevels), start, desired, actual, out,
                  [](size_t i, KUMOResetLevel_t& record) {
                    record = {uint32_t(i), kResetLevels[i]};
                  });
}

}  // namespace kt
