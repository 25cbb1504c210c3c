// The whole platform: the processor, the board around it, the attribution unit and the clocks.
#pragma once

#include "components/component_type.h"

class Platform final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  bool NSC_CFG_0;
  bool NSC_CFG_1;
  uint32_t ref_clk_frequency;
};
