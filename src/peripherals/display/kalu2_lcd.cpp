#include "peripherals/display/kalu2_lcd.h"

namespace {

constexpr uint32_t kIsStart = 0x70;  // a start byte has at least one of these bits
constexpr uint32_t kIsData = 0x02;   // in a start byte: data follows, not an index

void setHighByte(uint32_t& word, uint32_t value) { word = (word & 0xFF) + (value << 8); }
void setLowByte(uint32_t& word, uint32_t value) { word = (word & 0xFF00) + value; }

}  // namespace

const kt::ComponentType& KALU2_LCD::type() {
  using T = KALU2_LCD;
  static const kt::ComponentType type{
      .name = "KALU2_LCD",
      .description = "KALU2 LCD I2C interface.",
      .ports = {kt::ownPort<QD903_DMAC_DmaPortProtocol>("lcd_dma"),
                kt::ownPort<kt::Value>("rxData"),
                kt::ownPort<kt::Signal>("LCD_CS"),
                kt::ownPort<kt::Signal>("LCD_RESET"),
                kt::ownPort<kt::Value>("txData"),
                {"LCD", &T::LCD}},
      .wires = {{"rxData", &T::receive}, {"LCD_CS", &T::select}, {"LCD_RESET", &T::resetTransfer}},
      .make = kt::make<T>};
  return type;
}

void KALU2_LCD::endTransfer() {
  transfer_ = Transfer::None;
  pixelBytes_ = 0;
}

void KALU2_LCD::select(kt::Signal::State state) {
  if (state != kt::Signal::State::Set) endTransfer();
}

void KALU2_LCD::resetTransfer(kt::Signal::State state) {
  if (state == kt::Signal::State::Set) endTransfer();
}

void KALU2_LCD::receive(uint32_t value) {
  switch (transfer_) {
    case Transfer::None:
      if (value & kIsStart) transfer_ = value & kIsData ? Transfer::Data : Transfer::IndexHighByte;
      break;
    case Transfer::IndexHighByte:
      transfer_ = Transfer::Index;
      break;
    case Transfer::Index:
      index_ = value;
      break;
    case Transfer::Data:
      writeRegister(value);
  }
}

void KALU2_LCD::writeRegister(uint32_t value) {
  switch (index_) {
    case 0x02:
      return setHighByte(firstColumn_, value);
    case 0x03:
      return setLowByte(firstColumn_, value);
    case 0x04:
      return setHighByte(lastColumn_, value);
    case 0x05:
      return setLowByte(lastColumn_, value);
    case 0x06:
      return setHighByte(firstRow_, value);
    case 0x07:
      return setLowByte(firstRow_, value);
    case 0x22:
      return receivePixelData(value);
  }
}

/// Each pixel takes two bytes, the high one first.
void KALU2_LCD::receivePixelData(uint32_t value) {
  const uint32_t number = pixelBytes_++;
  if (number % 2 == 0) return setHighByte(colour_, value);
  setLowByte(colour_, value);
  const uint32_t place = number / 2 & 0x7FFFF, width = lastColumn_ - firstColumn_ + 1;
  if (width == 0) return;  // the window is empty
  const uint64_t column = firstColumn_ + place % width, row = firstRow_ + place / width;
  LCD.setValue((column << 32) + (row << 16) + static_cast<uint16_t>(colour_));
}
