// Lets a component update its window regularly, however fast or slow the simulation is.
#pragma once

#include <atomic>
#include <thread>

#include "components/component_type.h"
#include "foundations/tasks.h"

struct GUIPollCallback : kt::Port {
  GUIPollCallback() {
    gui_callback.addDefaultBinding([] {});
  }
  kt::SlaveConnector<void()> gui_callback{this, "gui_callback"};
};

/// A host thread sets the pace. The calls come on the simulation thread, also while the simulation is paused.
class GUIPoll final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onInit() override;
  void onTerminate() override { thread_ = {}; }
  void pollLoop(std::stop_token stop);
  void onUpdate();

  uint32_t delay_ms = 50;
  bool has_gui = true;
  GUIPollCallback gui_callback;

  std::atomic<bool> pending_ = false;  // whether a call is due; there is only one at a time
  kt::AsyncSignal updateCallback_{[this] { onUpdate(); }};
  std::jthread thread_;
};
