// The packet memory inside the Ethernet controller.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

namespace smsc {

/// Stores frames in both directions as packets, and assigns a number to each. A packet consists of a status
/// word, a byte count, the frame, and a control byte that says whether the frame's length is odd.
class MMU {
 public:
  static constexpr uint8_t kNoPacket = 0x80;
  static constexpr size_t kLongestFrame = 2041;

  explicit MMU(uint32_t size);
  void reset();

  uint32_t size() const { return pages_ * kPageSize; }
  uint32_t freeSize() const { return freePages_ * kPageSize; }

  /// Returns a new packet with room for the longest frame, or kNoPacket.
  uint8_t allocate();
  void release(uint8_t packet);
  /// Returns a byte of a packet; null beyond its end, or if it isn't allocated.
  uint8_t* at(uint8_t packet, uint32_t offset);

  /// Stores a frame from the network. Returns false if there is no room for it.
  bool receive(std::span<const uint8_t> frame, uint16_t status);
  /// Returns the frame that software has written into a packet, or nothing if the packet is malformed.
  std::optional<std::span<const uint8_t>> frameToSend(uint8_t packet) const;

  /// Packet numbers, in the order in which they are to be handled.
  class PacketFIFO {
   public:
    uint8_t front() const { return packets_.empty() ? kNoPacket : packets_.front(); }
    bool empty() const { return packets_.empty(); }
    void clear() { packets_.clear(); }
    /// Returns false if the queue is full.
    bool push(uint8_t packet);
    /// Removes and returns the first number; kNoPacket if there is none.
    uint8_t pop();

   private:
    std::deque<uint8_t> packets_;
  };
  PacketFIFO toSend;  // waiting until software enables the transmitter
  PacketFIFO sent;
  PacketFIFO received;

 private:
  static constexpr uint32_t kPackets = 64;
  static constexpr uint32_t kPageSize = 256;
  static constexpr uint32_t kPagesForAnyFrame = 8;
  static constexpr uint8_t kOdd = 0x20;  // in the control byte

  struct Packet {
    uint32_t pages = 0;  // 0: not allocated
    std::array<uint8_t, kPagesForAnyFrame * kPageSize> bytes;
  };
  uint8_t take(uint32_t pages);

  uint32_t pages_;
  uint32_t freePages_ = 0;
  std::vector<Packet> packets_{kPackets};
  std::vector<uint8_t> freePackets_;  // the last one is used next
};

}  // namespace smsc
