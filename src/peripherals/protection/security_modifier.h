// Gives the accesses of a master that knows nothing of security the security that the system assigns to it.
#pragma once

#include "bus/interconnect/gate.h"
#include "framework/ports.h"

/// It relies on the label of an attribution labeller before it to know the security of the target.
class SecurityModifier final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit SecurityModifier(const kt::Creation& creation) : Gate(creation) {}

 private:
  uint32_t remap(tq::RemapRequest& request) override;
  void setMasterSecure(kt::Signal::State state);

  kt::StateSignal irq;
  bool masterSecure_ = false;
  // What happens when master and target differ: 0 blocks, 2 follows the target, all others the master.
  uint32_t behaviour_ns_to_s = 1;
  uint32_t behaviour_s_to_ns = 1;
};
