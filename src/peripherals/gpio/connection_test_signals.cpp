#include "peripherals/gpio/connection_test_signals.h"

#include <array>

#include "framework/ports.h"

namespace {

/// A signal for each pin of GPIO 0.
struct GPIO_Port_Transfer final : kt::WroughtComponent {
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  void setPins(uint32_t pins) {
    if (!GPIO_test_enable) return;
    for (kt::Signal& signal : GPIO_out_port) {
      signal.drive(pins & 1);
      pins >>= 1;
    }
  }

  bool GPIO_test_enable = false;
  kt::Value GPIO_Out;
  std::array<kt::Signal, 16> GPIO_out_port;
};

/// Pin 15 of GPIO 1 drives an interrupt line. Pins 11 to 13 of GPIO 0 select it: 1 to 7 mean lines 9 to 15.
struct GPIO1_Connection_Test final : kt::WroughtComponent {
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  void selectLine(uint32_t pins) { selector_ = pins >> 11 & 7; }
  void setPins(uint32_t pins) {
    if (GPIO_test_enable && selector_) GPIO1_ext_interrupt[8 + selector_].drive(pins >> 15 & 1);
  }

  bool GPIO_test_enable = false;
  kt::Value GPIO0_Out;
  kt::Value GPIO1_Out;
  std::array<kt::StateSignal, 128> GPIO1_ext_interrupt;
  uint32_t selector_ = 0;
};

template <class T>
kt::Parameter enableParameter() {
  return {"GPIO_test_enable", &T::GPIO_test_enable, false, "Enable GPIO connection test"};
}

const kt::ComponentType& GPIO_Port_Transfer::type() {
  using T = GPIO_Port_Transfer;
  static const kt::ComponentType type{
      .name = "GPIO_Port_Transfer",
      .kind = "",
      .version = "1.0",
      .parameters = {enableParameter<T>()},
      .ports = {{"GPIO_Out", &T::GPIO_Out}, {"GPIO_out_port", &T::GPIO_out_port}},
      .wires = {{"GPIO_Out", &T::setPins}},
      .make = kt::make<T>};
  return type;
}

const kt::ComponentType& GPIO1_Connection_Test::type() {
  using T = GPIO1_Connection_Test;
  static const kt::ComponentType type{.name = "GPIO1_Connection_Test",
                                      .kind = "",
                                      .version = "1.0",
                                      .parameters = {enableParameter<T>()},
                                      .ports = {{"GPIO0_Out", &T::GPIO0_Out},
                                                {"GPIO1_Out", &T::GPIO1_Out},
                                                {"GPIO1_ext_interrupt", &T::GPIO1_ext_interrupt}},
                                      .wires = {{"GPIO0_Out", &T::selectLine}, {"GPIO1_Out", &T::setPins}},
                                      .make = kt::make<T>};
  return type;
}

}  // namespace

const kt::ComponentType& GPIO_Connection_Test::type() {
  using T = GPIO_Connection_Test;
  static const kt::ComponentType type{
      .name = "GPIO_Connection_Test",
      .kind = "",
      .version = "1.0",
      .debugVersion = "11.14.24",
      .parameters = {enableParameter<T>()},
      .ports = {kt::ownPort<kt::Value>("GPIO0_Out"), kt::ownPort<kt::Value>("GPIO1_Out"),
                kt::ownPort<kt::Value>("GPIO2_Out"), kt::ownPort<kt::Value>("GPIO3_Out"),
                kt::ownPort<kt::Signal>("warm_reset_test"), kt::ownPort<kt::Signal>("cpu_halt_test"),
                kt::ownPort<kt::Signal>("ext_nmi_test"), kt::ownPort<kt::StateSignal>("ext_irq_test", 128)},
      .children =
          {{"GPIO0_port_trans", GPIO_Port_Transfer::type(), {{"GPIO_test_enable", &T::GPIO_test_enable}}},
           {"GPIO1_port_test", GPIO1_Connection_Test::type(), {{"GPIO_test_enable", &T::GPIO_test_enable}}}},
      .wires = {{"GPIO0_Out", "GPIO0_port_trans.GPIO_Out"},
                {"GPIO0_Out", "GPIO1_port_test.GPIO0_Out"},
                {"GPIO1_Out", "GPIO1_port_test.GPIO1_Out"},
                {"GPIO0_port_trans.GPIO_out_port[10]", "warm_reset_test"},
                {"GPIO0_port_trans.GPIO_out_port[14]", "cpu_halt_test"},
                {"GPIO0_port_trans.GPIO_out_port[15]", "ext_nmi_test"},
                {"GPIO1_port_test.GPIO1_ext_interrupt[*]", "ext_irq_test[*]"}},
      .make = kt::make<T>};
  return type;
}
