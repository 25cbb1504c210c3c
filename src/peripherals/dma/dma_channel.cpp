#include "peripherals/dma/dma_channel.h"

#include <algorithm>
#include <cstring>

namespace {

using DmaPort = QD903_DMAC_DmaPortProtocol;

constexpr uint32_t kEnable = 1 << 0, kHoldsData = 1 << 17, kHalt = 1 << 18;  // of the config register

uint32_t bits(uint32_t value, int first, int count) { return value >> first & ((1u << count) - 1); }

/// The address of an element for a bus master with this byte order.
template <class T>
uint32_t place(uint32_t address, bool isBigEndian) {
  return isBigEndian ? address ^ (4 - sizeof(T)) : address;
}

template <class T>
bool readElement(const DmaMaster& master, uint32_t address, uint8_t* data) {
  T value = 0;
  if (!master.generator->read(place<T>(address, master.isBigEndian), value)) return false;
  std::memcpy(data, &value, sizeof value);
  if (master.isBigEndian) std::reverse(data, data + sizeof value);
  return true;
}

template <class T>
bool writeElement(const DmaMaster& master, uint32_t address, const uint8_t* data) {
  uint8_t bytes[sizeof(T)];
  std::memcpy(bytes, data, sizeof bytes);
  if (master.isBigEndian) std::reverse(bytes, bytes + sizeof bytes);
  T value;
  std::memcpy(&value, bytes, sizeof value);
  return master.generator->write(place<T>(address, master.isBigEndian), value);
}

}  // namespace

bool DmaMaster::read(uint32_t address, int widthCode, uint8_t* data) const {
  return widthCode == 0   ? readElement<uint8_t>(*this, address, data)
         : widthCode == 1 ? readElement<uint16_t>(*this, address, data)
                          : readElement<uint32_t>(*this, address, data);
}

bool DmaMaster::write(uint32_t address, int widthCode, const uint8_t* data) const {
  return widthCode == 0   ? writeElement<uint8_t>(*this, address, data)
         : widthCode == 1 ? writeElement<uint16_t>(*this, address, data)
                          : writeElement<uint32_t>(*this, address, data);
}

// ---- Registers

void DmaChannel::reset() {
  disable();
  source = destination = {};
  control = config = nextItem = 0;
}

void DmaChannel::clearTransfer() {
  ++transferNumber_;
  held_ = 0;
  sourceEnded_ = false;
  source.burstLeft = destination.burstLeft = 0;
  source.response = destination.response = 0;
}

void DmaChannel::writeControl(uint32_t value) {
  constexpr uint32_t burstSizes[] = {1, 4, 8, 16, 32, 64, 128, 256};
  constexpr int widthCodes[] = {0, 1, 2, 0, 0, 0, 0, 0};
  clearTransfer();
  control = value;
  source.burstSize = burstSizes[bits(value, 12, 3)];
  destination.burstSize = burstSizes[bits(value, 15, 3)];
  source.widthCode = widthCodes[bits(value, 18, 3)];
  destination.widthCode = widthCodes[bits(value, 21, 3)];
  source.left = bits(value, 0, 12);
  destination.left = source.left << source.widthCode >> destination.widthCode;
  source.master = bits(value, 24, 1);
  destination.master = bits(value, 25, 1);
  source.increment = bits(value, 26, 1) << source.widthCode;
  destination.increment = bits(value, 27, 1) << destination.widthCode;
}

uint32_t DmaChannel::readConfig() const { return (config & ~kHoldsData) | (held_ ? kHoldsData : 0); }

void DmaChannel::writeConfig(uint32_t value) {
  config = value;
  if (!(value & kEnable)) {
    disable();
  } else if (!isEnabled()) {
    enable();
  } else if (state == State::Waiting) {
    state = State::Active;  // it may have been halted
  }
}

void DmaChannel::enable() {
  struct Flow {
    bool fromPeripheral, toPeripheral;
    Controller controller;
  };
  constexpr Flow flows[] = {{false, false, Controller::Dma},       {false, true, Controller::Dma},
                            {true, false, Controller::Dma},        {true, true, Controller::Dma},
                            {true, true, Controller::Destination}, {false, true, Controller::Destination},
                            {true, false, Controller::Source},     {true, true, Controller::Source}};
  const Flow& flow = flows[bits(config, 11, 3)];
  clearTransfer();
  source.peripheral = flow.fromPeripheral ? static_cast<int>(bits(config, 1, 4)) : -1;
  destination.peripheral = flow.toPeripheral ? static_cast<int>(bits(config, 6, 4)) : -1;
  controller_ = flow.controller;
  if (controller_ != Controller::Dma) source.left = destination.left = 1;  // until the peripheral ends it
  state = State::Active;
}

void DmaChannel::disable() {
  clearTransfer();
  config &= ~kEnable;
  state = State::Idle;
}

void DmaChannel::wake(int line) {
  if (state == State::Waiting && (line == source.peripheral || line == destination.peripheral)) {
    state = State::Active;
  }
}

bool DmaChannel::loadNextItem(const DmaResources& shared) {
  const uint32_t transfer = transferNumber_;
  uint32_t item[4];
  const bool read = shared.masters[nextItem & 1].generator->readBurst(nextItem & ~3u, item, 2, 4);
  if (transfer != transferNumber_) return true;
  if (!read) return false;
  source.address = item[0];
  destination.address = item[1];
  nextItem = item[2];
  writeControl(item[3]);
  if (controller_ != Controller::Dma) source.left = destination.left = 1;
  state = State::Active;
  return true;
}

// ---- The transfer

uint32_t DmaChannel::advance(const DmaResources& shared, uint32_t steps) {
  if (destination.burstLeft == 0) {
    startDestinationBurst(shared);
  } else if (elementsHeld()) {
    return write(shared, steps);
  } else if (config & kHalt) {
    pause();
  } else if (source.burstLeft) {
    return read(shared, steps);
  } else {
    startSourceBurst(shared);
  }
  return 1;
}

void DmaChannel::startDestinationBurst(const DmaResources& shared) {
  if (isOver()) return finish();
  const uint32_t requests = shared.requests(destination.peripheral);
  uint32_t burst = destination.burstSize;
  if (controller_ == Controller::Destination) {
    if (!requests) return pause();
    if (!(requests & (DmaPort::kBurst | DmaPort::kLastBurst))) burst = 1;
    if (requests & (DmaPort::kLastBurst | DmaPort::kLastSingle)) destination.left = 0;
    const uint32_t bytes = burst << destination.widthCode;
    source.left = (bytes + (1u << source.widthCode) - 1) >> source.widthCode;
  } else {
    if (destination.peripheral >= 0 && !(requests & DmaPort::kBurst)) return pause();
    if (controller_ == Controller::Dma) {
      burst = std::min(burst, destination.left);
      destination.left -= burst;
    } else if (sourceEnded_) {
      burst = std::min(burst, elementsHeld());
    }
  }
  destination.burstLeft = burst;
}

void DmaChannel::startSourceBurst(const DmaResources& shared) {
  if (source.left == 0) return finish();  // the elements that the destination still expects won't come
  const uint32_t requests = shared.requests(source.peripheral);
  uint32_t burst = source.burstSize;
  if (controller_ == Controller::Source) {
    if (!requests) return pause();
    if (!(requests & (DmaPort::kBurst | DmaPort::kLastBurst))) burst = 1;
    if (requests & (DmaPort::kLastBurst | DmaPort::kLastSingle)) source.left = 0;
  } else {
    if (source.peripheral >= 0 && !(requests & DmaPort::kBurst)) {
      if (!(requests & DmaPort::kSingle)) return pause();
      burst = 1;
    }
    burst = std::min(burst, source.left);
    source.left -= burst;
  }
  source.burstLeft = burst;
}

uint32_t DmaChannel::write(const DmaResources& shared, uint32_t steps) {
  const uint32_t transfer = transferNumber_;
  const uint32_t count = std::min({steps, elementsHeld(), destination.burstLeft});
  const DmaMaster& master = shared.masters[destination.master];
  for (uint32_t done = 0; done < count; ++done) {
    const uint8_t* element = &fifo_[done << destination.widthCode];
    const bool written = master.write(destination.address, destination.widthCode, element);
    if (transfer != transferNumber_) return done + 1;
    if (!written) {
      state = State::Error;
      return done + 1;
    }
    destination.address += destination.increment;
  }
  const uint32_t bytes = count << destination.widthCode;
  held_ -= bytes;
  std::memmove(fifo_.data(), &fifo_[bytes], held_);
  destination.burstLeft -= count;
  if (destination.burstLeft == 0) {
    if (destination.peripheral >= 0 && shared.confirmsEveryBurst) destination.response = DmaPort::kClear;
    if (isOver()) finish();
  }
  return count;
}

uint32_t DmaChannel::read(const DmaResources& shared, uint32_t steps) {
  const uint32_t transfer = transferNumber_;
  // There is always room for one element: the buffer holds less than one element of the destination.
  const uint32_t room =
      std::max(1u, (shared.fifoSize - std::min(held_, shared.fifoSize)) >> source.widthCode);
  const uint32_t count = std::min({steps, room, source.burstLeft});
  const DmaMaster& master = shared.masters[source.master];
  for (uint32_t done = 0; done < count; ++done) {
    const bool read = master.read(source.address, source.widthCode, &fifo_[held_]);
    if (transfer != transferNumber_) return done + 1;
    if (!read) {
      state = State::Error;
      return done + 1;
    }
    source.address += source.increment;
    held_ += 1u << source.widthCode;
  }
  source.burstLeft -= count;
  if (source.burstLeft == 0 && source.peripheral >= 0) endSourceBurst(shared);
  return count;
}

void DmaChannel::endSourceBurst(const DmaResources& shared) {
  if (shared.confirmsEveryBurst) source.response = DmaPort::kClear;
  if (source.left || (controller_ == Controller::Destination && destination.left)) return;
  source.response |= DmaPort::kTerminalCount;
  if (controller_ == Controller::Source) {
    sourceEnded_ = true;
    destination.burstLeft = std::min(destination.burstLeft, elementsHeld());
  }
}

bool DmaChannel::isOver() const {
  return controller_ == Controller::Source ? sourceEnded_ && !elementsHeld() : destination.left == 0;
}

void DmaChannel::finish() {
  state = State::Done;
  if (destination.peripheral >= 0) destination.response |= DmaPort::kTerminalCount;
}
