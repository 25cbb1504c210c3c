// For tests: talks to the touch controller as target software does, by switching the two lines.
#pragma once

#include <cstdint>
#include <functional>

class TwoWireMaster {
 public:
  /// `write` is called with the offset of a register: 0 sets lines, 4 clears them.
  TwoWireMaster(std::function<void(uint32_t offset, uint32_t lines)> write, std::function<uint32_t()> read)
      : write_(std::move(write)), read_(std::move(read)) {}

  /// Whether a device acknowledges the address.
  bool finds(uint8_t address) {
    start();
    const bool answers = send(address);
    stop();
    return answers;
  }
  /// Selects the register in one transfer and reads it in another, by default with a stop between them.
  uint32_t readRegister(uint8_t index, int bytes, bool stopsBetween = true) {
    start();
    send(0x82);
    send(index);
    if (stopsBetween) stop();
    start();
    send(0x83);
    uint32_t value = 0;
    for (int i = 0; i < bytes; ++i) value = value << 8 | receive();
    stop();
    return value;
  }
  void writeRegister(uint8_t index, uint8_t value) {
    start();
    send(0x82);
    send(index);
    send(value);
    stop();
  }

 private:
  static constexpr uint32_t kClock = 1, kData = 2;

  void set(uint32_t lines) { write_(0, lines); }
  void clear(uint32_t lines) { write_(4, lines); }
  void start() {
    set(kData);
    set(kClock);
    clear(kData);
    clear(kClock);
  }
  void stop() {
    clear(kData);
    set(kClock);
    set(kData);
  }
  bool send(uint8_t byte) {
    for (int bit = 7; bit >= 0; --bit) exchange(byte >> bit & 1);
    return !exchange(true);
  }
  uint8_t receive() {
    uint8_t byte = 0;
    for (int bit = 0; bit < 8; ++bit) byte = byte << 1 | exchange(true);
    exchange(false);  // acknowledges it
    return byte;
  }
  /// Sends a bit, and returns the state of the data line.
  bool exchange(bool bit) {
    bit ? set(kData) : clear(kData);
    set(kClock);
    const bool answer = read_() & kData;
    clear(kClock);
    return answer;
  }

  const std::function<void(uint32_t, uint32_t)> write_;
  const std::function<uint32_t()> read_;
};
