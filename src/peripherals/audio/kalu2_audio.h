// A placeholder for the board's audio interface: its registers read as zero and ignore writes.
#pragma once

#include "components/component_type.h"

class KALU2_Audio final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;
};
