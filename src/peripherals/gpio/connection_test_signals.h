// Turns what software writes to GPIO pins into resets and interrupts, so that tests on the target can raise
// them. Without GPIO_test_enable all of it stays silent.
#pragma once

#include "components/component_type.h"

/// The whole set-up, as the board has it.
struct GPIO_Connection_Test final : kt::WroughtComponent {
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

  bool GPIO_test_enable = false;
};
