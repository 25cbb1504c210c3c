#include "peripherals/ethernet/mmu.h"

#include <algorithm>
#include <utility>

namespace smsc {

namespace {

constexpr uint32_t kHeader = 4;         // status and byte count
constexpr uint32_t kByteCount = 0x7FF;  // the bits of the count
constexpr uint16_t kOddFrame = 0x1000;  // in the status of a received frame
constexpr uint8_t kAlwaysSet = 0x40;    // in the control byte of a received frame

}  // namespace

bool MMU::PacketFIFO::push(uint8_t packet) {
  if (packets_.size() == kPackets) return false;
  packets_.push_back(packet);
  return true;
}

uint8_t MMU::PacketFIFO::pop() {
  const uint8_t packet = front();
  if (!packets_.empty()) packets_.pop_front();
  return packet;
}

MMU::MMU(uint32_t size) : pages_((size + 2047) / 2048 * 2048 / kPageSize) { reset(); }

void MMU::reset() {
  freePages_ = pages_;
  freePackets_.clear();
  for (uint32_t number = kPackets; number-- > 0;) {
    packets_[number].pages = 0;
    packets_[number].bytes.fill(0xCC);
    freePackets_.push_back(static_cast<uint8_t>(number));
  }
  toSend.clear();
  sent.clear();
  received.clear();
}

uint8_t MMU::take(uint32_t pages) {
  const uint8_t number = freePackets_.back();
  freePackets_.pop_back();
  freePages_ -= pages;
  packets_[number].pages = pages;
  return number;
}

uint8_t MMU::allocate() {
  return freePages_ < kPagesForAnyFrame || freePackets_.empty() ? kNoPacket : take(kPagesForAnyFrame);
}

void MMU::release(uint8_t number) {
  Packet& packet = packets_[number % kPackets];
  if (!packet.pages) return;
  freePages_ += std::exchange(packet.pages, 0);
  freePackets_.push_back(number % kPackets);
}

uint8_t* MMU::at(uint8_t number, uint32_t offset) {
  if (number >= kPackets) return nullptr;
  Packet& packet = packets_[number];
  return offset < packet.pages * kPageSize ? &packet.bytes[offset] : nullptr;
}

bool MMU::receive(std::span<const uint8_t> frame, uint16_t status) {
  if (frame.size() > kLongestFrame) return false;
  const bool isOdd = frame.size() % 2;
  const size_t count = frame.size() - isOdd + kHeader + 2;  // an even length needs a pad byte
  const auto pages = static_cast<uint32_t>((count + kPageSize - 1) / kPageSize);
  // Software must be able to send even while many frames arrive.
  if (freePages_ < pages + kPagesForAnyFrame || freePackets_.empty()) return false;

  const uint8_t number = take(pages);
  if (isOdd) status |= kOddFrame;
  auto& bytes = packets_[number].bytes;
  bytes[0] = static_cast<uint8_t>(status);
  bytes[1] = static_cast<uint8_t>(status >> 8);
  bytes[2] = static_cast<uint8_t>(count);
  bytes[3] = static_cast<uint8_t>(count >> 8);
  std::ranges::copy(frame, bytes.begin() + kHeader);
  if (!isOdd) bytes[count - 2] = 0;
  bytes[count - 1] = isOdd ? kAlwaysSet | kOdd : kAlwaysSet;
  if (!received.push(number)) release(number);
  return true;
}

std::optional<std::span<const uint8_t>> MMU::frameToSend(uint8_t number) const {
  const Packet& packet = packets_[number % kPackets];
  const uint32_t count = (packet.bytes[2] | packet.bytes[3] << 8) & kByteCount;
  if (count < kHeader + 1 || count > packet.pages * kPageSize) return {};
  const uint32_t trailer = packet.bytes[count - 1] & kOdd ? 1 : 2;
  if (count < kHeader + trailer) return {};
  return std::span(packet.bytes).subspan(kHeader, count - kHeader - trailer);
}

}  // namespace smsc
