// The transceiver inside the Ethernet controller.
#pragma once

#include <array>
#include <cstdint>

namespace smsc {

/// Software accesses the transceiver's registers one bit at a time, by switching the lines of the management
/// interface.
class PHY {
 public:
  PHY() { reset(); }
  void reset();

  void managementWrite(uint8_t lines);
  uint8_t managementRead() const { return (lines_ & ~kDataIn) | (dataIn_ ? kDataIn : 0); }

  bool loopback() const { return registers_[0] & kLoopback; }

 private:
  // The lines: bits of the controller's management register.
  static constexpr uint8_t kDataOut = 1 << 0;  // from software
  static constexpr uint8_t kDataIn = 1 << 1;   // to software
  static constexpr uint8_t kClock = 1 << 2;
  // Register 0.
  static constexpr uint16_t kLoopback = 1 << 14;
  static constexpr uint16_t kReset = 1 << 15;

  /// The parts of a management frame.
  enum class Part { Preamble, Start1, Start2, Read, Write, Device, Register, Turnaround1, Turnaround2, Data };
  void clock(bool bit);
  void enter(Part part, int bits) {
    part_ = part;
    bitsLeft_ = bits;
  }
  void store();

  std::array<uint16_t, 32> registers_;
  uint8_t lines_ = 0;
  bool dataIn_;
  Part part_;
  int bitsLeft_;
  bool reads_ = false;
  bool writes_ = false;
  uint8_t register_ = 0;
  uint16_t shifted_ = 0;  // the latest bits from software
  uint16_t answer_ = 0;
};

}  // namespace smsc
