// Lets accesses pass while their master and the power domain behind the gate are on. Otherwise, refuses them
// and requests power.
//
// The board's power units report "on" with another value than this gate expects. To let one of them switch a
// device, connect its "powerdown" to "ext_gate" of the device's gate. The unit only changes its mode if a
// device accepts this at "devpactive".
#pragma once

#include "bus/interconnect/gate.h"
#include "framework/ports.h"

class KESTR_AccessControlGate final : public tq::Gate {
 public:
  static const kt::ComponentType& type();
  explicit KESTR_AccessControlGate(const kt::Creation& creation) : Gate(creation) {}

 private:
  uint32_t remap(tq::RemapRequest& request) override;
  void onReset(int level) override;
  void close(kt::Signal::State state);
  void masterPower(uint32_t status) { powerChanged(masterOn_, status); }
  void slavePower(uint32_t status) { powerChanged(slaveOn_, status); }
  void powerChanged(bool& isOn, uint32_t status);
  void requestPower(bool on);

  bool enabled;

  kt::Signal wake_request, master_wake_request;  // separate, or each unit would get the other one's requests

  bool closed_ = false;
  // On until a power unit reports otherwise. Gates in front of memories have none.
  bool masterOn_ = true;
  bool slaveOn_ = true;
};
