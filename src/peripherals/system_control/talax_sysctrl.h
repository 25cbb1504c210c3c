// The board's switches for memory remapping, power management and lockup resets, and the causes of resets.
#pragma once

#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

class TALAX_SysCtrl final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  enum ResetCause : uint32_t { SystemReset = 1, WatchdogReset = 2, Lockup = 4 };

  void onReset(int level) override;

  /// A register with an output that is raised while the register isn't 0.
  template <uint32_t TALAX_SysCtrl::*value, kt::Signal TALAX_SysCtrl::*output>
  static kt::RegisterAccess controlRegister();
  template <ResetCause cause>
  void recordReset(kt::Signal::State state) {
    if (state == kt::Signal::State::Set) resetInfo_ |= cause;
  }
  void clearResetInfo(uint32_t value) { resetInfo_ &= ~value; }

  kt::Signal remap_out;
  kt::Signal pmue_out;
  kt::Signal lockupreset_out;

  uint32_t memoryControl_ = 1;
  uint32_t powerControl_ = 0;
  uint32_t systemControl_ = 0;
  uint32_t externalMemory_ = 0;
  uint32_t resetInfo_ = 0;
};
