// The board's Ethernet controller, a LAN91C111.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "bus/ports.h"
#include "components/component_type.h"
#include "components/view/turns.h"
#include "foundations/frame_queue.h"
#include "foundations/tasks.h"
#include "framework/ports.h"
#include "peripherals/ethernet/mac_address.h"
#include "peripherals/ethernet/mmu.h"
#include "peripherals/ethernet/network.h"
#include "peripherals/ethernet/phy.h"

/// Software accesses the registers through a window of 16 bytes that shows one of four banks, the packet
/// memory through a data register, and the transceiver through a serial line. Frames travel over the port
/// "eth".
class SMSC_91C111 final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  enum Register : uint32_t;
  struct Row;
  static const Row kRows[];

  void onBuilt() override;
  void onInterconnect() override;
  void onReset(int level) override;
  void onDisconnect() override { network_ = std::make_unique<smsc::Network>(); }
  void connectPipe(const std::string& address);
  void takeFromPipe();

  // Registers. The place of a byte is 16 times the number of its bank, plus its offset there.
  tq::Tx_Result readBus(tq::ReadTransaction access);
  tq::Tx_Result writeBus(tq::WriteTransaction access);
  uint32_t bankBase() const;
  uint8_t readByte(uint32_t place);
  void writeByte(uint32_t place, uint8_t value);
  uint16_t halfword(uint32_t place) const;
  void setHalfword(uint32_t place, uint16_t value);
  uint16_t debugRead(uint32_t place);

  // The packet memory
  void execute(uint8_t command);
  uint8_t* dataByte(bool forReading, uint32_t ahead = 0);
  void advancePointer();

  // Interrupts
  uint8_t interruptStatus() const;
  void updateInterrupt();

  // Frames
  void transmit(uint8_t packet);
  void transmitWaiting();
  void send(std::span<const uint8_t> frame);
  /// Returns false if there is no room for the frame.
  bool receive(std::span<const uint8_t> frame, uint16_t status = 0);
  void arrive(std::span<const uint8_t> frame, uint16_t status);
  void receiveWaiting();
  void dropWaiting();
  void resetMemory();
  void softReset();
  void updateLoopback();
  void configureNetwork();

  bool enabled = false;
  std::string mac_address;
  bool promiscuous = true;
  uint32_t cache_size = 0;
  bool not_lan911x = false;

  kt::Signal intr;
  kt::VirtualEthernet eth;
  kt::ValueState_64 state;

  std::array<uint8_t, 64> registers_{};
  smsc::MMU memory_{8192};
  smsc::PHY phy_;
  MacAddress macAddress_ = defaultMacAddress();
  struct Waiting {
    std::vector<uint8_t> frame;
    uint16_t status;
  };
  std::deque<Waiting> waiting_;  // received frames that don't fit into the memory yet
  size_t waitingBytes_ = 0;
  kt::AsyncSignal arrival_{[this] { takeFromPipe(); }};
  kt::FrameQueue fromPipe_{[this] { arrival_.raise(); }};
  std::unique_ptr<smsc::Network> network_ = std::make_unique<smsc::Network>();
  kt::Turns turns_;
  bool loopback_ = false;    // sent frames come back, and none reach the network
  bool interrupts_ = false;  // the level of the interrupt line
  bool hasWarned_ = false;
};
