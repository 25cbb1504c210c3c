// One channel of the DMA controller.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "bus/masters/transaction_generator.h"
#include "peripherals/ports.h"

/// A bus master with its byte order. Data in the controller is little-endian.
struct DmaMaster {
  bool read(uint32_t address, int widthCode, uint8_t* data) const;
  bool write(uint32_t address, int widthCode, const uint8_t* data) const;

  std::unique_ptr<tq::TransactionGenerator> generator;
  bool isBigEndian = false;
};

/// What the channels share.
struct DmaResources {
  static constexpr int kLines = 16;

  uint32_t requests(int line) const { return line < 0 ? 0 : hardwareRequests[line] | softwareRequests[line]; }

  std::array<DmaMaster, 2> masters;
  std::array<uint32_t, kLines> hardwareRequests{}, softwareRequests{};
  uint32_t fifoSize = 16;           // in bytes
  bool confirmsEveryBurst = false;  // with a response to the peripheral
};

/// Moves elements from a source through a small buffer to a destination, in bursts. A peripheral at either
/// end requests its bursts, and may decide when the transfer ends.
class DmaChannel {
 public:
  enum class State { Idle, Waiting, Active, Done, Error };

  static constexpr uint32_t kLargestFifo = 1024;

  // Bits of the channel's registers.
  static constexpr uint32_t kErrorInterrupt = 1 << 14, kTerminalInterrupt = 1 << 15;  // config
  static constexpr uint32_t kSize = 0xFFF, kInterruptsAtEnd = 1u << 31;               // control

  struct End {
    uint32_t address = 0;
    uint32_t left = 0;       // elements that aren't part of a burst yet
    uint32_t burstLeft = 0;  // elements left in the current burst
    uint32_t burstSize = 0;
    uint32_t increment = 0;
    int widthCode = 0;  // an element has 2^widthCode bytes
    int master = 0;
    int peripheral = -1;    // its request line; -1 for memory
    uint32_t response = 0;  // to be sent to the peripheral
  };

  void reset();
  uint32_t readControl() const { return control & ~kSize; }
  void writeControl(uint32_t value);
  uint32_t readConfig() const;
  void writeConfig(uint32_t value);

  bool isEnabled() const { return state != State::Idle; }
  bool isReady() const { return state == State::Active; }
  bool hasEnded() const { return state >= State::Done; }
  /// Continues if the channel is waiting for a request on this line.
  void wake(int line);
  /// Does the next piece of work of an active channel, in at most `steps` steps of one element. Returns the
  /// number of steps taken, at least 1.
  uint32_t advance(const DmaResources& shared, uint32_t steps);
  /// Continues with the next item of the linked list. Returns false if it can't be read.
  bool loadNextItem(const DmaResources& shared);
  void disable();

  State state = State::Idle;
  End source, destination;
  uint32_t control = 0;
  uint32_t config = 0;
  uint32_t nextItem = 0;  // bit 0 selects the master that fetches it

 private:
  enum class Controller { Dma, Destination, Source };  // decides when the transfer ends

  void clearTransfer();
  void enable();
  void startDestinationBurst(const DmaResources& shared);
  void startSourceBurst(const DmaResources& shared);
  uint32_t write(const DmaResources& shared, uint32_t steps);
  uint32_t read(const DmaResources& shared, uint32_t steps);
  void endSourceBurst(const DmaResources& shared);
  void pause() { state = State::Waiting; }
  void finish();
  bool isOver() const;
  uint32_t elementsHeld() const { return held_ >> destination.widthCode; }

  Controller controller_ = Controller::Dma;
  bool sourceEnded_ = false;     // the peripheral that controls the transfer has sent its last burst
  uint32_t transferNumber_ = 0;  // software may start another transfer while an access waits
  uint32_t held_ = 0;            // bytes in the buffer, from its start
  std::array<uint8_t, kLargestFifo + 8> fifo_;
};
