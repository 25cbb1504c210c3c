// Holds the place of the board's audio interface: its registers read as zero and ignore writes.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"

class KALU2_Audio final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  tq::RegisterBank registers_{*this, {.readSizes = ~0u, .writeSizes = ~0u, .mustBeAligned = false}};
};
