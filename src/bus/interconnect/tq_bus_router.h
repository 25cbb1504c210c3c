// Sends bus traffic to one of 64 outputs, as another component decides.
#pragma once

#include "bus/ports.h"
#include "components/component_type.h"

class TQBusRouter final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  uint32_t remap(tq::RemapRequest& request);

  tq::TQBusRouterControl control;
};
