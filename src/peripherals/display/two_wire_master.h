// For tests: speaks to the touch controller as target software does, line by line.
#pragma once

#include <cstdint>
#include <functional>

class TwoWireMaster {
 public:
  /// `write` gets the offset of the register that sets lines, 0, or of the one that clears them, 4.
  TwoWireMaster(std::function<void(uint32_t offset, uint32_t lines)> write, std::function<uint32_t()> read)
      : write_(std::move(write)), read_(std::move(read)) {}

  /// The first transfer ends before the second one starts, or with a repeated start.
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
  void send(uint8_t byte) {
    for (int bit = 7; bit >= 0; --bit) {
      byte >> bit & 1 ? set(kData) : clear(kData);
      set(kClock);
      clear(kClock);
    }
    acknowledge();
  }
  uint8_t receive() {
    uint8_t byte = 0;
    set(kData);
    for (int bit = 0; bit < 8; ++bit) {
      set(kClock);
      byte = byte << 1 | (read_() >> 1 & 1);
      clear(kClock);
    }
    acknowledge();
    return byte;
  }
  void acknowledge() {
    clear(kData);
    set(kClock);
    clear(kClock);
  }

  const std::function<void(uint32_t, uint32_t)> write_;
  const std::function<uint32_t()> read_;
};
