#include "peripherals/ethernet/phy.h"

namespace smsc {

void PHY::reset() {
  registers_ = {0x3000, 0x782D, 0x0016, 0xF840, 0x01E1};
  registers_[16] = 0x0022;
  registers_[17] = 0xFF00;
  registers_[18] = 0x0080;
  registers_[19] = 0xFFC0;
  registers_[20] = 0x00A0;
  dataIn_ = false;
  enter(Part::Preamble, 32);
}

void PHY::managementWrite(uint8_t lines) {
  const bool rises = lines & ~lines_ & kClock;
  lines_ = lines;
  if (rises) clock(lines & kDataOut);
}

void PHY::clock(bool bit) {
  shifted_ = static_cast<uint16_t>(shifted_ << 1 | bit);
  switch (part_) {
    case Part::Preamble:
      if (!bit) return enter(Part::Preamble, 32);
      if (--bitsLeft_ == 0) enter(Part::Start1, 1);
      return;
    case Part::Start1:
      if (!bit) enter(Part::Start2, 1);
      return;
    case Part::Start2:
      if (bit) enter(Part::Read, 1);
      return;
    case Part::Read:
      reads_ = bit;
      return enter(Part::Write, 1);
    case Part::Write:
      writes_ = bit;
      return enter(Part::Device, 5);
    case Part::Device:
      if (--bitsLeft_ > 0) return;
      return shifted_ & 0x1F ? enter(Part::Preamble, 32) : enter(Part::Register, 5);
    case Part::Register:
      if (--bitsLeft_ > 0) return;
      register_ = shifted_ & 0x1F;
      return enter(Part::Turnaround1, 1);
    case Part::Turnaround1:
      if (reads_) dataIn_ = false;
      return enter(Part::Turnaround2, 1);
    case Part::Turnaround2:
      answer_ = registers_[register_];
      if (reads_) dataIn_ = answer_ >> 15;
      return enter(Part::Data, 16);
    case Part::Data:
      answer_ = static_cast<uint16_t>(answer_ << 1);
      if (reads_) dataIn_ = answer_ >> 15;
      if (--bitsLeft_ > 0) return;
      if (writes_) store();
      return enter(Part::Preamble, 32);
  }
}

void PHY::store() {
  registers_[register_] = register_ == 0 ? shifted_ & ~kReset : shifted_;  // a reset is over at once
}

}  // namespace smsc
