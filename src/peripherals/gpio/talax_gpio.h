// Sixteen pins that software drives and reads, each with an interrupt.
#pragma once

#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

/// A pin's interrupt either follows its level, or is raised by an edge and stays until software clears it.
class TALAX_GPIO final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  enum class Change { Set, Clear };
  template <uint32_t TALAX_GPIO::*bits, Change change>
  static kt::RegisterAccess maskRegister();
  /// A register that only shows and changes the pins of the mask.
  static kt::RegisterAccess pinWindow(uint32_t mask);

  void onReset(int level) override;

  void setInput(uint32_t pins);
  uint32_t pins() const { return (input_ & ~outputEnable_) | (dataOut_ & outputEnable_); }
  void writeDataOut(uint32_t value);
  uint32_t interruptStatus() const;
  void clearInterrupts(uint32_t value);
  void updateInterrupt();

  kt::Value GPIO_Out;
  kt::Signal GPIO_Intr;

  uint32_t dataOut_ = 0;
  uint32_t outputEnable_ = 0;
  uint32_t alternateFunction_ = 0;
  uint32_t interruptEnable_ = 0;
  uint32_t interruptOnEdge_ = 0;
  uint32_t interruptPolarity_ = 0;  // 1: rising edges, but low levels
  uint32_t edgesSeen_ = 0;
  bool hasInput_ = false;  // until something sets the pins, they have no level that could interrupt
  uint32_t input_ = 0;
  uint32_t previousInput_ = 0;
};
