// Marks accesses as secure or non-secure for a master that can't do so itself.
#pragma once

#include "bus/interconnect/gate.h"
#include "framework/ports.h"

/// It needs an attribution labeller in front of it, whose label says whether the target is secure.
class SecurityModifier final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit SecurityModifier(const kt::Creation& creation) : Gate(creation) {}

 private:
  uint32_t remap(tq::RemapRequest& request) override;
  void setMasterSecure(kt::Signal::State state);

  kt::StateSignal irq;
  bool masterSecure_ = false;
  // What happens if the security of master and target differ: 0 blocks the access, 2 uses the target's
  // security, all other values use the master's.
  uint32_t behaviour_ns_to_s = 1;
  uint32_t behaviour_s_to_ns = 1;
};
