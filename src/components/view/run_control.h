// How a component's debug view runs, steps, stops and resets the simulation.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "components/view/execution_control.h"

namespace kt {

class Component;

/// Connects to the engine on first use: few of a platform's many views ever run anything. Calls return
/// KUMO_STATUS_CmdNotSupported if there is no engine, or if it doesn't implement them.
class RunControl {
 public:
  using Status = eslapi::KUMOReturn_t;
  using Mode = eslapi::KUMOExecModeNumber_t;

  struct Events {
    std::function<void(Mode)> modeChanged;
    std::function<void(const std::string&)> message;
  };

  /// `simulation` is the engine, or null.
  RunControl(Component* simulation, Events events) : simulation_(simulation), events_(std::move(events)) {}

  /// The first call connects it. Events only arrive from then on.
  KUMOExecutionControlProtocolWroughtTool& port();

  /// KUMO_EXECMODE_Stop if there is no engine to ask.
  Mode mode();
  Status getMode(uint32_t* out);
  /// Refused while the target is running.
  Status resume();
  Status run();
  Status stop();
  Status reset(uint32_t level);
  Status stepCycles(uint64_t count);
  Status getTargetInfo(eslapi::KUMO* view, eslapi::KUMOTargetInfo_t* out);

  static Status getModes(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMOExecMode_t* out);
  static Status getResetLevels(uint32_t start, uint32_t desired, uint32_t* actual,
                               eslapi::KUMOResetLevel_t* out);
  static const uint32_t modeCount;
  static const uint32_t resetLevelCount;

 private:
  Component* const simulation_;
  const Events events_;
  std::unique_ptr<KUMOExecutionControlProtocolWroughtTool> port_;
};

}  // namespace kt
