// The board's touch screen: a touch controller on a serial bus of two wires, which the target drives bit by
// bit.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

class KALU2_TouchScreen final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kClock = 1, kData = 2;  // the lines
  enum class Transfer { None, Index, Data, Reading };
  struct Value {
    uint32_t value;
    uint32_t bytes = 1;
  };

  void onBuilt() override;
  void onReset(int) override { lastCleared_ = 0; }

  // The two wires
  uint32_t readDataLine();
  void setLines(uint32_t lines);
  void clearLines(uint32_t lines);
  void drive(uint32_t lines);
  void receiveBit();
  void receiveByte(uint8_t byte);
  void sendByte();

  // The touch controller's own registers
  Value readRegister();
  void writeRegister(uint8_t value);
  Value packedPosition();
  uint32_t pressure() { return TouchPenDown.getValue() ? 100 : 0; }

  kt::ValueState TouchX, TouchY, TouchPenDown;
  tq::RegisterBank device{*this, {.reads = tq::kAnyAtWords, .writes = tq::kAnyAtWords}};

  uint32_t lastCleared_ = 0;
  uint32_t lines_ = kClock | kData;
  uint32_t received_ = 0;  // the bits of the byte that is coming in
  uint32_t receivedBits_ = 0;
  uint8_t sent_ = 0;
  uint32_t sentBits_ = 0;
  bool isAcknowledged_ = false;  // by a data line that was high
  bool hasStarted_ = false;      // and no byte has come since

  Transfer transfer_ = Transfer::None;
  uint8_t index_ = 0;
  Value reading_{};  // what is left to be sent
  uint8_t control_ = 0x90, configuration_ = 0;
  uint8_t interruptControl_ = 0, interruptEnable_ = 0, interruptStatus_ = 0x10;
};
