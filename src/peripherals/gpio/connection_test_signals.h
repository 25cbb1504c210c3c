// Turns what software writes to GPIO pins into resets and interrupts, so that tests on the target can trigger
// them. It does nothing unless GPIO_test_enable is set.
#pragma once

#include "components/component_type.h"

/// The component that the board contains. Its parts are in the source file.
struct GPIO_Connection_Test final : kt::WroughtComponent {
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  bool GPIO_test_enable = false;
};
