#include "peripherals/display/kalu2_touch_screen.h"

#include <utility>

#include "bus/bus_slave.h"

namespace {

constexpr uint8_t kWriteAddress = 0x82, kReadAddress = 0x83;  // of the touch controller

/// The touch controller's registers, as far as they hold more than a fixed value.
enum Register : uint8_t {
  InterruptControl = 0x09,
  InterruptEnable = 0x0A,
  InterruptStatus = 0x0B,
  Control = 0x40,  // whether the pen is down, and the format of packed positions
  Configuration = 0x41,
  X = 0x4D,
  Y = 0x4F,
  Pressure = 0x51,
  PackedPosition = 0xD7,
};

}  // namespace

const kt::ComponentType& KALU2_TouchScreen::type() {
  using T = KALU2_TouchScreen;
  static const kt::ComponentType type{
      .name = "KALU2_TouchScreen",
      .description = "KALU2 Touch Screen",
      .documentationFile = " ",
      .ports = {kt::ownPort<tq::Bus>("tqbus"),
                {"device", &T::device},
                {"TouchX", &T::TouchX},
                {"TouchY", &T::TouchY},
                {"TouchPenDown", &T::TouchPenDown}},
      .children = {{"tqbusslave", tq::BusSlave::type()}},
      .wires = {{"tqbus", "tqbusslave.tqbus_s"}, {"tqbusslave.device", "device"}},
      .registers = {{0x0, "CTRL_STATUS", kt::readsWrites(&T::readLines, &T::setLines), "Control status"},
                    {0x4, "CTRL_CLEAR", kt::readsWrites(&T::lastCleared_, &T::clearLines), "Control clear"}},
      .make = kt::make<T>};
  return type;
}

void KALU2_TouchScreen::onBuilt() {
  for (kt::ValueState* input : {&TouchX, &TouchY, &TouchPenDown}) {
    input->getValue.addDefaultBinding([] { return 0u; });
  }
}

void KALU2_TouchScreen::onReset(int) {
  lastCleared_ = 0;
  lines_ = kClock | kData;
  awaitAddress();
}

// ---- The two wires

uint32_t KALU2_TouchScreen::readLines() const { return lines_ & ~(pullsDataLow_ ? kData : 0); }

void KALU2_TouchScreen::setLines(uint32_t lines) { drive(lines_ | (lines & (kClock | kData))); }

void KALU2_TouchScreen::clearLines(uint32_t lines) {
  lastCleared_ = lines;
  drive(lines_ & ~lines);
}

void KALU2_TouchScreen::drive(uint32_t lines) {
  const uint32_t changed = std::exchange(lines_, lines) ^ lines;
  if (changed & lines & kClock) {
    received_ = received_ << 1 | (lines & kData) / kData;
    ++clocks_;
  } else if (changed & kClock) {
    pullsDataLow_ = !nextBit();
  } else if ((changed & kData) && (lines & kClock)) {  // the start or the end of a transfer
    awaitAddress();
  }
}

void KALU2_TouchScreen::awaitAddress() {
  clocks_ = 0;
  sent_ = kReleased;
  pullsDataLow_ = false;
  transfer_ = Transfer::Address;
}

/// Returns what the controller puts on the data line after the clock has fallen.
bool KALU2_TouchScreen::nextBit() {
  if (clocks_ == 8) return !receiveByte(static_cast<uint8_t>(received_));  // a 0 acknowledges
  if (clocks_ > 8) clocks_ = 0;
  return sent_ >> (7 - clocks_) & 1;
}

/// Takes a byte from the target. Returns whether the controller acknowledges it.
bool KALU2_TouchScreen::receiveByte(uint8_t byte) {
  switch (std::exchange(transfer_, Transfer::None)) {
    case Transfer::Address:
      if (byte == kWriteAddress) {
        transfer_ = Transfer::Index;
      } else if (byte == kReadAddress) {
        valueToSend_ = readRegister();
        sendByte();
      } else {
        return false;
      }
      return true;
    case Transfer::Index:
      index_ = byte;
      transfer_ = Transfer::Data;
      return true;
    case Transfer::Data:
      writeRegister(byte);
      return true;
    case Transfer::Reading:
      sendByte();
      return false;  // the target acknowledges this byte, or wants no more
    default:
      return false;
  }
}

void KALU2_TouchScreen::sendByte() {
  sent_ = static_cast<uint8_t>(valueToSend_.value >> 8 * --valueToSend_.bytes);
  if (valueToSend_.bytes) transfer_ = Transfer::Reading;
}

// ---- The touch controller

KALU2_TouchScreen::Value KALU2_TouchScreen::readRegister() {
  switch (index_) {
    case 0x00:  // which controller it is
      return {0x0811, 2};
    case 0x02:
      return {0x03};
    case InterruptControl:
      return {interruptControl_};
    case InterruptEnable:
      return {interruptEnable_};
    case InterruptStatus:
      if (TouchPenDown.getValue()) interruptStatus_ = (interruptStatus_ & 0xEF) | 0x03;
      return {interruptStatus_};
    case Control:
      return {control_ | (TouchPenDown.getValue() ? 0x80u : 0)};
    case Configuration:
      return {configuration_};
    case 0x42:
    case 0x44:
    case 0x46:
    case 0x48:
    case 0x4A:
    case 0x4B:
      return {1};
    case 0x4C:
    case X:
      return {TouchX.getValue(), 2};
    case Y:
      return {TouchY.getValue(), 2};
    case Pressure:
      return {pressure()};
    case 0x52:
    case 0x57:
    case PackedPosition:
      return packedPosition();
    default:
      return {0};
  }
}

KALU2_TouchScreen::Value KALU2_TouchScreen::packedPosition() {
  switch (control_ >> 1 & 7) {
    case 0:
      return {(TouchX.getValue() << 12 | TouchY.getValue()) << 8 | pressure(), 4};
    case 1:
      return {TouchX.getValue() << 12 | TouchY.getValue(), 4};
    case 2:
      return {TouchX.getValue(), 2};
    case 3:
      return {TouchY.getValue(), 2};
    case 4:
      return {pressure()};
    default:
      return {0};
  }
}

void KALU2_TouchScreen::writeRegister(uint8_t value) {
  switch (index_) {
    case InterruptControl:
      interruptControl_ = value;
      break;
    case InterruptEnable:
      interruptEnable_ = value;
      break;
    case InterruptStatus:
      interruptStatus_ &= ~value;
      break;
    case Control:
      control_ = value;
      break;
    case Configuration:
      configuration_ = value;
  }
}
