// Turns the exclusive accesses that pass through it into ordinary ones.
#pragma once

#include "bus/interconnect/gate.h"

class TQBusExclusiveSquasher final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit TQBusExclusiveSquasher(const kt::Creation& creation) : Gate(creation) {}

 private:
  uint32_t remap(tq::RemapRequest& request) override;
};
