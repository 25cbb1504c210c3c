// Lets accesses to a powered region pass while the region and its master are on, and asks for power while
// not.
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
  void masterPower(uint32_t status) { power(masterOn_, status); }
  void slavePower(uint32_t status) { power(slaveOn_, status); }
  void power(bool& isOn, uint32_t status);
  void requestPower(bool on);

  bool enabled;

  kt::Signal wake_request, master_wake_request;  // apart, since units on one line would hear each other

  bool closed_ = false;
  // Memories have no power inputs, and must answer all the same.
  bool masterOn_ = true;
  bool slaveOn_ = true;
};
