// The board's touch screen: a touch controller on a two-wire serial bus, which the target drives bit by bit.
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
  static constexpr uint8_t kReleased = 0xFF;        // leaves the data line to the target
  enum class Transfer { None, Address, Index, Data, Reading };
  struct Value {
    uint32_t value;
    uint32_t bytes = 1;
  };

  void onBuilt() override;
  void onReset(int level) override;

  // The two wires
  uint32_t readLines() const;
  void setLines(uint32_t lines);
  void clearLines(uint32_t lines);
  void drive(uint32_t lines);
  void awaitAddress();
  bool nextBit();
  bool receiveByte(uint8_t byte);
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
  bool pullsDataLow_ = false;
  uint32_t clocks_ = 0;  // in the current byte: eight for its bits, one to acknowledge it
  uint32_t received_ = 0;
  uint8_t sent_ = kReleased;

  Transfer transfer_ = Transfer::Address;
  uint8_t index_ = 0;
  Value valueToSend_{};  // and how many of its bytes are left
  uint8_t control_ = 0x90, configuration_ = 0;
  uint8_t interruptControl_ = 0, interruptEnable_ = 0, interruptStatus_ = 0x10;
};
