// The board's front panel: LEDs, switches, buttons, display and touch screen, as the devices see them. It also keeps
// the simulation from running faster than real time.
#pragma once

#include <chrono>

#include "bus/ports.h"
#include "components/component_type.h"
#include "framework/protocols.h"

/// There is no window yet: what the target shows is kept, and nobody presses a button.
class KALU2_Visualisation final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  using Clock = std::chrono::steady_clock;

  void onBuilt() override;
  void onReset(int level) override;
  uint32_t limitRate();

  bool rateLimitEnable;
  bool disableVisualisation;
  std::string window_title;
  std::string cpu_name;

  kt::ValueState LEDS, DIP_switches, FPGA_user_Buttons, TouchX, TouchY, TouchPenDown;
  kt::Value FPGA_LED;
  kt::ValueState_64 LCD;
  tq::Device VGA_RAM;
  kt::TimerControl timer;

  uint32_t leds_ = 0;
  Clock::time_point lastCall_;
  std::chrono::milliseconds ahead_{0};  // of real time; negative after the host was too slow
};
