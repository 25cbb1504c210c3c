// Clients may take turns with the simulation: they let it run for a while, and use its serial ports and its
// network in between. In each turn, each side receives everything that the other one has sent before. So this
// is the order of a run:
//   1. Connections to the host fetch what clients have sent.
//   2. Devices that rarely look for input do so now.
//   3. The program runs and stops.
//   4. Connections to the host deliver what the program has sent, and files and the console show it.
//   5. Clients hear of the stop.
#pragma once

#include <functional>
#include <utility>

#include "components/view/execution_control.h"
#include "framework/component.h"

namespace kt {

/// A component's part in this. It has no effect on runs that nobody stops.
class Turns {
 public:
  using Task = std::function<void()>;

  /// For a connection to the host: both tasks return when they are done.
  void exchange(const Component& owner, Task fetch, Task deliver) {
    // Functions that take a call's id run before the devices' functions.
    execution_.callbackModeChangeRun.addCallIdBinding([fetch](const CallId&) { fetch(); });
    showOutput(owner, std::move(deliver));
  }
  /// For what writes into the host's files or to its console.
  void showOutput(const Component& owner, Task show) {
    execution_.callbackModeChangeStop.addCallIdBinding([show](const CallId&) { show(); });
    follow(owner);
  }
  /// For a device.
  void lookForInput(const Component& owner, Task look) {
    execution_.callbackModeChangeRun.addBinding(std::move(look));
    follow(owner);
  }

 private:
  void follow(const Component& owner) {
    if (std::exchange(isFollowing_, true)) return;
    if (Component* engine = owner.getContext() ? owner.getContext()->getSimulationEngine() : nullptr)
      execution_.connectTo(engine->findPort("kumoExec"));
  }

  KUMOExecutionControlProtocolWroughtTool execution_;
  bool isFollowing_ = false;
};

}  // namespace kt
