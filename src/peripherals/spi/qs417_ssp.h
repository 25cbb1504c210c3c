// The board's synchronous serial port, to which its display is connected.
#pragma once

#include <array>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"

/// Sends data as soon as it is written, so the transmitter is always empty. Received data waits in a FIFO.
class QS417_SSP_KALU2 final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kFifoSize = 8;

  void onReset(int level) override;

  uint32_t readData();
  void writeData(uint16_t value);
  uint32_t status();
  uint32_t rawInterrupts() const;
  uint32_t maskedInterrupts() const { return rawInterrupts() & interruptMask_; }
  void writeInterruptMask(uint32_t value);
  void clearInterrupts(uint32_t value);

  void receive(uint32_t value);
  void requestReceiveDma();
  void updateInterrupts();

  tq::RegisterBank registers_{
      *this,
      {.reads = {.place = tq::Place::Anywhere}, .writes = tq::kAnyAtWords, .reportsUnknownAddresses = true}};
  kt::Signal rorintr, rtintr, rxintr, txintr, intr;
  kt::Value txd;
  QD903_DMAC_DmaPortProtocol rx_dma_port, tx_dma_port;

  std::array<uint16_t, kFifoSize> received_{};  // the oldest first
  uint32_t receivedCount_ = 0;
  bool answerTaken_ = false;  // software has read data since it last wrote any or read the status
  uint32_t control0_ = 0, control1_ = 0;
  uint32_t prescaler_ = 0;
  uint32_t dmaControl_ = 0;
  uint32_t interruptMask_ = 0;
  bool overrun_ = false;
  uint32_t driven_ = 0;  // the state of the interrupt lines
};
