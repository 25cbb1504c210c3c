// Turns exclusive accesses into ordinary ones for everyone behind it.
#pragma once

#include "bus/interconnect/gate.h"

class TQBusExclusiveSquasher final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit TQBusExclusiveSquasher(const kt::Creation& creation) : Gate(creation) {}

 private:
  uint32_t remap(tq::RemapRequest& request) override;
};
