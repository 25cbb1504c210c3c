// The board's DMA controller.
#pragma once

#include <array>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/dma/dma_channel.h"
#include "peripherals/ports.h"

/// Eight channels share two bus masters and sixteen request lines. Of the channels that are ready, the one
/// with the lowest number is served first. On average, one element is read or written per clock tick.
class QD903_DMAC final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kChannels = 8;

  void onBuilt() override;
  void onInit() override;
  void onReset(int level) override;
  void setReset(kt::Signal::State state);

  uint32_t terminalStatus() const { return terminal_ & channelsWith(DmaChannel::kTerminalInterrupt); }
  uint32_t errorStatus() const { return errors_ & channelsWith(DmaChannel::kErrorInterrupt); }
  uint32_t interruptStatus() const { return terminalStatus() | errorStatus(); }
  uint32_t enabledChannels() const;
  uint32_t channelsWith(uint32_t configBit) const;
  void clearTerminal(uint32_t channels);
  void clearErrors(uint32_t channels);
  void updateInterrupts();
  void writeConfiguration(uint32_t value);
  void channelsChanged();

  uint32_t linesThatRequest(uint32_t kind) const;
  void requestBySoftware(uint32_t kind, uint32_t lines);
  void requestByHardware(uint32_t line, uint32_t requests);
  void wakeChannels(int line);

  bool isOn() const { return configuration_ & 1; }
  DmaChannel* firstReadyChannel();
  void start();
  uint32_t run();
  uint32_t serve(DmaChannel& channel, uint32_t steps);
  void endTransfer(DmaChannel& channel);
  void respond(DmaChannel::End& end);

  uint32_t fifoSize_, maxTransfer_, activateDelay_;
  bool generateClear_;

  kt::Signal interr, intr, inttc;
  std::array<QD903_DMAC_DmaPortProtocol, DmaResources::kLines> dma_port;
  tq::TransactionMasterControl master0_, master1_;
  kt::TimerControl timer_;

  DmaResources resources_;
  std::array<DmaChannel, kChannels> channels_;
  bool running_ = false;
  uint32_t terminal_ = 0;  // raw interrupts at the end of a transfer, a bit for each channel
  uint32_t errors_ = 0;
  uint32_t configuration_ = 0;
  uint32_t sync_ = 0;
  std::array<bool, 3> driven_{};  // the levels of the interrupt lines
};
