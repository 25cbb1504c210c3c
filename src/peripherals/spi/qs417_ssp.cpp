#include "peripherals/spi/qs417_ssp.h"

#include <algorithm>
#include <utility>

#include "bus/bus_slave.h"
#include "time/clock_divider.h"

namespace {

// Bits of the interrupt registers.
constexpr uint32_t kOverrun = 1 << 0, kReceive = 1 << 2, kTransmit = 1 << 3;
// Bits of the status register.
constexpr uint32_t kTransmitEmpty = 1 << 0, kTransmitNotFull = 1 << 1, kReceiveNotEmpty = 1 << 2,
                   kReceiveFull = 1 << 3;
// Bits of the DMA register.
constexpr uint32_t kReceiveDma = 1 << 0, kTransmitDma = 1 << 1;

constexpr kt::RegisterDetails kReadOnly{.debuggersMayWrite = false};

}  // namespace

const kt::ComponentType& QS417_SSP_KALU2::type() {
  using T = QS417_SSP_KALU2;
  static const kt::ComponentType type{
      .name = "QS417_SSP_KALU2",
      .description = "ZURN Vantile Synchronous Serial Port(QS417)",
      .version = "0.0.2479",
      .debugVersion = "11.14.24",
      .ports = {{"rxintr", &T::rxintr},
                {"txintr", &T::txintr},
                {"rorintr", &T::rorintr},
                {"rtintr", &T::rtintr},
                {"intr", &T::intr},
                {"txd", &T::txd},
                kt::ownPort<kt::Value>("rxd"),
                kt::ownPort<kt::ClockSignal>("clkin"),
                kt::ownPort<kt::ClockSignal>("clk"),
                kt::ownPort<kt::ClockSignal>("clkout"),
                {"rx_dma_port", &T::rx_dma_port},
                {"tx_dma_port", &T::tx_dma_port},
                kt::ownPort<tq::Bus>("tqbus")},
      .children = {{"prescaler", kt::ClockDivider::type()},
                   {"busslave", tq::BusSlave::type(), {{"size", 0x1000}}}},
      .wires = {{"tqbus", "busslave.tqbus_s"},
                {"busslave.device", &T::registers_},
                {"clk", "prescaler.clk_in"},
                {"prescaler.clk_out", "clkout"},
                {"rxd", &T::receive}},
      .registers = {{0x000, "SSPCR0", &T::control0_, "Control register 0"},
                    {0x004, "SSPCR1", &T::control1_, "Control register 1"},
                    {0x008, "SSPDR", kt::readsWrites(&T::readData, &T::writeData), "FIFO data"},
                    {0x00C, "SSPSR", kt::reads(&T::status), "Status"},
                    {0x010, "SSPCPSR", &T::prescaler_, "Clock prescale", {.writable = 0xFE}},
                    {0x014, "SSPIMSC", kt::readsWrites(&T::interruptMask_, &T::writeInterruptMask),
                     "Interrupt mask set/clear"},
                    {0x018, "SSPRIS", kt::reads(&T::rawInterrupts), "Raw interrupt status"},
                    {0x01C, "SSPMIS", kt::reads(&T::maskedInterrupts), "Masked interrupt status"},
                    {0x020, "SSPICR", kt::writes(&T::clearInterrupts), "Interrupt clear"},
                    {0x024, "SSPDMACR", &T::dmaControl_, "DMA control"},
                    {0xFE0, "SSPPeriphID0", kt::constant(0x22), "Peripheral ID bits 7:0", kReadOnly},
                    {0xFE4, "SSPPeriphID1", kt::constant(0x10), "Peripheral ID bits 15:8", kReadOnly},
                    {0xFE8, "SSPPeriphID2", kt::constant(0x04), "Peripheral ID bits 23:16", kReadOnly},
                    {0xFEC, "SSPPeriphID3", kt::constant(0x00), "Peripheral ID bits 31:24", kReadOnly},
                    {0xFF0, "SSPPCellID0", kt::constant(0x0D), "Vantile ID bits 7:0", kReadOnly},
                    {0xFF4, "SSPPCellID1", kt::constant(0xF0), "Vantile ID bits 15:8", kReadOnly},
                    {0xFF8, "SSPPCellID2", kt::constant(0x05), "Vantile ID bits 23:16", kReadOnly},
                    {0xFFC, "SSPPCellID3", kt::constant(0xB1), "Vantile ID bits 31:24", kReadOnly}},
      .make = kt::make<T>};
  return type;
}

void QS417_SSP_KALU2::onReset(int) {
  receivedCount_ = 0;
  control0_ = control1_ = prescaler_ = dmaControl_ = interruptMask_ = 0;
  overrun_ = answerTaken_ = false;
  updateInterrupts();
}

// ---- Data

uint32_t QS417_SSP_KALU2::readData() {
  answerTaken_ = true;
  if (receivedCount_ == 0) return 0;
  const uint16_t value = received_[0];
  std::copy(received_.begin() + 1, received_.begin() + receivedCount_, received_.begin());
  --receivedCount_;
  requestReceiveDma();
  updateInterrupts();
  return value;
}

void QS417_SSP_KALU2::writeData(uint16_t value) {
  answerTaken_ = false;
  txd.setValue(value);
  if (dmaControl_ & kTransmitDma) tx_dma_port.request(tx_dma_port.kSingle);
}

void QS417_SSP_KALU2::receive(uint32_t value) {
  if (receivedCount_ == kFifoSize) {
    overrun_ = true;
  } else {
    received_[receivedCount_++] = static_cast<uint16_t>(value);
    requestReceiveDma();
  }
  updateInterrupts();
}

void QS417_SSP_KALU2::requestReceiveDma() {
  if (!(dmaControl_ & kReceiveDma)) return;
  rx_dma_port.request(receivedCount_ < kFifoSize / 2 ? rx_dma_port.kBurst : rx_dma_port.kSingle);
}

// Software waits for an answer to everything that it sends, but a display never answers. So the status
// register always shows received data, except when software looks right after reading some: otherwise,
// software that empties the receiver would never finish.
uint32_t QS417_SSP_KALU2::status() {
  const bool hasAnswer = !answerTaken_ || receivedCount_;
  const bool isDebugger = !registers_.isAccessedOverBus() || registers_.accessAttributes().isDebug();
  if (!isDebugger) answerTaken_ = false;
  return kTransmitEmpty | kTransmitNotFull | (hasAnswer ? kReceiveNotEmpty : 0) |
         (receivedCount_ == kFifoSize ? kReceiveFull : 0);
}

// ---- Interrupts

uint32_t QS417_SSP_KALU2::rawInterrupts() const {
  return kTransmit | (overrun_ ? kOverrun : 0) | (receivedCount_ >= kFifoSize / 2 ? kReceive : 0);
}

void QS417_SSP_KALU2::writeInterruptMask(uint32_t value) {
  interruptMask_ = value;
  updateInterrupts();
}

void QS417_SSP_KALU2::clearInterrupts(uint32_t value) {
  if (value & kOverrun) overrun_ = false;
  updateInterrupts();
}

void QS417_SSP_KALU2::updateInterrupts() {
  const uint32_t now = maskedInterrupts(), before = std::exchange(driven_, now);
  kt::Signal* const lines[] = {&rorintr, &rtintr, &rxintr, &txintr};
  for (uint32_t i = 0; i < std::size(lines); ++i) {
    if ((now ^ before) >> i & 1) lines[i]->drive(now >> i & 1);
  }
  if (!now != !before) intr.drive(now != 0);
}
