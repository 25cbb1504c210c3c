// The board's front panel: LEDs, switches, buttons, display and touch screen, as the devices see them. It
// also keeps the simulation from running faster than real time.
#pragma once

#include <chrono>
#include <optional>

#include "bus/ports.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "host/visualisation/board_window.h"
#include "host/visualisation/front_panel.h"
#include "host/visualisation/gui_poll.h"
#include "time/scheduler_access.h"

/// Without a display, everything works the same, but nothing is drawn and nobody presses a button.
class KALU2_Visualisation final : public kt::ComponentWithSchedulerAccess {
 public:
  static const kt::ComponentType& type();
  using ComponentWithSchedulerAccess::ComponentWithSchedulerAccess;

  // Only if there can be a window.
  FrontPanel& panel() { return *panel_; }
  void handle(const SDL_Event& event);

 private:
  using Clock = std::chrono::steady_clock;

  void onInit() override;
  void onReset(int level) override;
  void onTerminate() override { window_.reset(); }

  bool wantsWindow() const { return !disableVisualisation && BoardWindow::hasDisplay(); }
  void updateWindow();
  std::chrono::milliseconds simulatedTime() const;
  uint32_t userButtons() const;
  void drawDisplay(uint64_t pixel);
  tq::Tx_Result writeVGA(tq::WriteTransaction transaction);
  void startPeriod(Clock::time_point now);
  uint32_t limitRate();
  uint64_t waitForRealTime();

  bool disableVisualisation;
  std::string window_title;
  std::string cpu_name;

  GUIPollCallback gui_callback;
  kt::ClockSignal clock_50Hz;
  kt::ValueState LEDS, DIP_switches, FPGA_user_Buttons, TouchX, TouchY, TouchPenDown;
  kt::Value FPGA_LED;
  kt::ValueState_64 LCD;
  tq::Device VGA_RAM;
  kt::InstructionCount ticks;
  kt::TimerControl timer;

  PanelState state_;
  std::optional<FrontPanel> panel_;  // only if there can be a window
  std::optional<BoardWindow> window_;
  bool drawsInside_ = true;                         // whether the last pixel was on the display
  Clock::time_point lastCall_;                      // of the rate limiter
  std::chrono::milliseconds lastSimulatedTime_{0};  // the simulated time of that call
  std::chrono::nanoseconds ahead_{0};  // of real time at that call; negative if the host was too slow
  const std::unique_ptr<kt::v1_scheduler::Timer> pace_ =
      scheduler_.createTimer(getHierarchicalName() + ".pace", [this] { return waitForRealTime(); });
};
