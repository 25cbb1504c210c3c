#include "peripherals/dma/qd903_dmac.h"

#include <algorithm>
#include <utility>

#include "bus/bus_slave.h"
#include "bus/masters/bus_master.h"
#include "time/clock_timer_thread.h"

const kt::ComponentType& QD903_DMAC::type() {
  using T = QD903_DMAC;
  using DmaPort = QD903_DMAC_DmaPortProtocol;
  static const auto requests = [](uint32_t kind) {
    return kt::readsWrites([kind](T& dmac) { return dmac.linesThatRequest(kind); },
                           [kind](T& dmac, uint32_t lines) { dmac.requestBySoftware(kind, lines); });
  };
  static const kt::ComponentType type = [] {
    kt::ComponentType type{
        .name = "QD903_DMAC",
        .description = "ZURN Vantile DMA Controller(QD903/904)",
        .kind = "SystemIP",
        .parameters = {{"fifo_size", &T::fifoSize_, 16, "Channel FIFO size in bytes"},
                       {"max_transfer", &T::maxTransfer_, 256, "Largest atomic transfer"},
                       {"generate_clear", &T::generateClear_, false, "Generate clear response"},
                       {"activate_delay", &T::activateDelay_, 0, "request delay"}},
        .ports = {kt::ownPort<tq::Bus>("tqbus_s"),
                  kt::ownPort<kt::ClockSignal>("clk_in"),
                  kt::ownPort<kt::Signal>("reset_in"),
                  kt::ownPort<tq::Bus>("tqbus0_m"),
                  kt::ownPort<tq::Bus>("tqbus1_m"),
                  {"interr", &T::interr},
                  {"intr", &T::intr},
                  {"inttc", &T::inttc},
                  {"dma_port", &T::dma_port}},
        .children = {{"busslave", tq::BusSlave::type(), {{"size", 0x1000}}},
                     {"busmaster0", tq::BusMaster::type()},
                     {"busmaster1", tq::BusMaster::type()},
                     {"timer", kt::ClockTimerThread::type()}},
        .wires = {{"tqbus_s", "busslave.tqbus_s"},
                  {"busslave.device", tq::registers({.reads = tq::kWords, .writes = tq::kWords})},
                  {"busmaster{0..1}.tqbus_m", "tqbus{0..1}_m"},
                  {&T::master0_, "busmaster0.control"},
                  {&T::master1_, "busmaster1.control"},
                  {"clk_in", "timer.clk_in"},
                  {&T::timer_, "timer.timer_control"},
                  {"timer.timer_callback", &T::run},
                  {"reset_in", &T::setReset},
                  {"dma_port[*].request", &T::requestByHardware}},
        .registers = {{0x000, "IntStatus", reads(&T::interruptStatus), "Interrupt Status (R0)"},
                      {0x004, "IntTCStatus", reads(&T::terminalStatus), "Terminal Condition Status (R0)"},
                      {0x008, "IntTCClear", writes(&T::clearTerminal), "Terminal Condition Clear (W0)"},
                      {0x00C, "IntErrorStatus", reads(&T::errorStatus), "Error Status (R0)"},
                      {0x010, "IntErrClear", writes(&T::clearErrors), "Error Status Clear (WO)"},
                      {0x014, "RawIntTCStatus", reads(&T::terminal_), "Raw TC Status"},
                      {0x018, "RawIntErrorStatus", reads(&T::errors_), "Raw Error Status"},
                      {0x01C, "EnabledChannels", reads(&T::enabledChannels), "Enabled Channels"},
                      {0x020, "SoftBReq", requests(DmaPort::kBurst), "Software Burst Request"},
                      {0x024, "SoftSReq", requests(DmaPort::kSingle), "Software Single Request"},
                      {0x028, "SoftLBReq", requests(DmaPort::kLastBurst), "Software Last Burst Request"},
                      {0x02C, "SoftLSReq", requests(DmaPort::kLastSingle), "Software Last Single Request"},
                      {0x030, "Configuration", readsWrites(&T::configuration_, &T::writeConfiguration),
                       "Configuration"},
                      {0x034, "Sync", &T::sync_, "Synchronisation", {.writable = 0xFFFF}}},
        // These identify the device.
        .unlistedRegisters = {{0xFE0, "", kt::constant(0x80), ""},
                              {0xFE4, "", kt::constant(0x10), ""},
                              {0xFE8, "", kt::constant(0x14), ""},
                              {0xFEC, "", kt::constant(0x0A), ""},
                              {0xFF0, "", kt::constant(0x0D), ""},
                              {0xFF4, "", kt::constant(0xF0), ""},
                              {0xFF8, "", kt::constant(0x05), ""},
                              {0xFFC, "", kt::constant(0xB1), ""}},
        .make = kt::make<T>};
    for (uint32_t number = 0; number < kChannels; ++number) {
      const auto add = [&](uint32_t offset, const char* name, const char* description, auto read,
                           auto write) {
        type.registers.push_back(
            {0x100 + 0x20 * number + offset, "C" + std::to_string(number) + name,
             kt::readsWrites([=](T& dmac) { return std::invoke(read, dmac.channels_[number]); },
                             [=](T& dmac, uint32_t value) {
                               std::invoke(write, dmac.channels_[number], value);
                               dmac.channelsChanged();
                             }),
             description});
      };
      using Channel = DmaChannel;
      add(
          0x00, "SrcAddr", "Channel Source Address", [](Channel& c) { return c.source.address; },
          [](Channel& c, uint32_t value) { c.source.address = value; });
      add(
          0x04, "DstAddr", "Channel Dest Address", [](Channel& c) { return c.destination.address; },
          [](Channel& c, uint32_t value) { c.destination.address = value; });
      add(0x08, "LLI", "Channel Linked List", &Channel::nextItem,
          [](Channel& c, uint32_t value) { c.nextItem = value & ~2u; });
      add(0x0C, "Control", "Channel Control", &Channel::readControl, &Channel::writeControl);
      add(0x10, "Config", "Channel Config", &Channel::readConfig, &Channel::writeConfig);
    }
    return type;
  }();
  return type;
}

void QD903_DMAC::onBuilt() {
  // A board may leave a master unconnected, but software can still select it.
  for (const char* name : {"busmaster0", "busmaster1"}) {
    auto& bus = dynamic_cast<tq::Bus&>(*lookupPort(std::string(name) + ".tqbus_m"));
    auto refuse = [this, name](auto* request) {
      if (request->record->isProbe()) return tq::Tx_Result::OK;  // a probe, which only looks for connections
      printMessage(kt::MessageLevel::Warning, "a transfer uses %s, but nothing is connected there", name);
      return tq::Tx_Result::SLVERR;
    };
    bus.doReadAccess.addDefaultBinding(refuse);
    bus.doWriteAccess.addDefaultBinding(refuse);
  }
  resources_.masters[0].generator.reset(master0_.createTransactionGenerator());
  resources_.masters[1].generator.reset(master1_.createTransactionGenerator());
}

void QD903_DMAC::onInit() {
  resources_.fifoSize = std::clamp(fifoSize_, 4u, DmaChannel::kLargestFifo);
  if (resources_.fifoSize != fifoSize_) {
    printMessage(kt::MessageLevel::Warning, "fifo_size: a channel can't buffer %d bytes; it buffers %u",
                 static_cast<int32_t>(fifoSize_), resources_.fifoSize);
  }
  resources_.confirmsEveryBurst = generateClear_;
}

void QD903_DMAC::onReset(int) {
  timer_.cancel();
  for (DmaChannel& channel : channels_) channel.reset();
  resources_.softwareRequests.fill(0);
  terminal_ = errors_ = sync_ = 0;
  writeConfiguration(0);
  updateInterrupts();
}

void QD903_DMAC::setReset(kt::Signal::State state) {
  if (state == kt::Signal::State::Set) reset(0);
}

// ---- Registers

uint32_t QD903_DMAC::enabledChannels() const {
  uint32_t channels = 0;
  for (uint32_t i = 0; i < kChannels; ++i) channels |= channels_[i].isEnabled() << i;
  return channels;
}

uint32_t QD903_DMAC::channelsWith(uint32_t configBit) const {
  uint32_t channels = 0;
  for (uint32_t i = 0; i < kChannels; ++i) {
    if (channels_[i].config & configBit) channels |= 1 << i;
  }
  return channels;
}

void QD903_DMAC::clearTerminal(uint32_t channels) {
  terminal_ &= ~channels;
  updateInterrupts();
}

void QD903_DMAC::clearErrors(uint32_t channels) {
  errors_ &= ~channels;
  updateInterrupts();
}

void QD903_DMAC::updateInterrupts() {
  const auto drive = [](kt::Signal& line, bool& before, bool now) {
    if (now == std::exchange(before, now)) return;
    line.drive(now);
  };
  drive(inttc, driven_[0], terminalStatus());
  drive(interr, driven_[1], errorStatus());
  drive(intr, driven_[2], interruptStatus());
}

void QD903_DMAC::writeConfiguration(uint32_t value) {
  if ((value & 7) == configuration_) return;
  configuration_ = value & 7;
  resources_.masters[0].isBigEndian = configuration_ & 2;
  resources_.masters[1].isBigEndian = configuration_ & 4;
  if (isOn()) {
    start();
  } else {
    timer_.cancel();
    resources_.softwareRequests.fill(0);
  }
}

void QD903_DMAC::channelsChanged() {
  updateInterrupts();
  start();
}

// ---- Requests

uint32_t QD903_DMAC::linesThatRequest(uint32_t kind) const {
  uint32_t lines = 0;
  for (int line = 0; line < DmaResources::kLines; ++line) {
    if (resources_.requests(line) & kind) lines |= 1 << line;
  }
  return lines;
}

void QD903_DMAC::requestBySoftware(uint32_t kind, uint32_t lines) {
  for (int line = 0; line < DmaResources::kLines; ++line) {
    if (!(lines >> line & 1)) continue;
    resources_.softwareRequests[line] |= kind;
    wakeChannels(line);
  }
  start();
}

void QD903_DMAC::requestByHardware(uint32_t line, uint32_t requests) {
  resources_.hardwareRequests[line] = requests;
  wakeChannels(line);
  start();
}

void QD903_DMAC::wakeChannels(int line) {
  if (!resources_.requests(line)) return;
  for (DmaChannel& channel : channels_) channel.wake(line);
}

// ---- The engine

DmaChannel* QD903_DMAC::firstReadyChannel() {
  const auto found = std::ranges::find_if(channels_, &DmaChannel::isReady);
  return found == channels_.end() ? nullptr : &*found;
}

/// All work is done on the timer's thread, even if it starts at once: an access may have to wait for
/// software, so software must not wait for the access.
void QD903_DMAC::start() {
  if (isOn() && !running_ && !timer_.isSet() && firstReadyChannel()) timer_.set(std::max(activateDelay_, 1u));
}

uint32_t QD903_DMAC::run() {
  running_ = true;
  const uint32_t steps = std::max(maxTransfer_, 1u);
  uint32_t taken = 0;
  while (taken < steps && isOn()) {
    DmaChannel* channel = firstReadyChannel();
    if (!channel) break;
    taken += serve(*channel, steps - taken);
  }
  running_ = false;
  return taken;
}

uint32_t QD903_DMAC::serve(DmaChannel& channel, uint32_t steps) {
  const uint32_t taken = channel.advance(resources_, steps);
  respond(channel.source);
  respond(channel.destination);
  if (channel.hasEnded()) endTransfer(channel);
  return taken;
}

/// The channel must be off before software learns of its end, since software may start it again at once.
void QD903_DMAC::endTransfer(DmaChannel& channel) {
  const uint32_t bit = 1 << (&channel - channels_.data());
  for (const int line : {channel.source.peripheral, channel.destination.peripheral}) {
    if (line >= 0) resources_.softwareRequests[line] = 0;
  }
  bool failed = channel.state == DmaChannel::State::Error;
  if (!failed && (channel.control & DmaChannel::kInterruptsAtEnd)) terminal_ |= bit;
  if (!failed && (channel.nextItem & ~3u)) {
    updateInterrupts();  // now, since reading the item may take time
    if (!channel.hasEnded() || channel.loadNextItem(resources_)) return;
    failed = channel.config & DmaChannel::kErrorInterrupt;
  }
  if (failed) errors_ |= bit;
  channel.disable();
  updateInterrupts();
}

void QD903_DMAC::respond(DmaChannel::End& end) {
  const uint32_t response = std::exchange(end.response, 0);
  if (response) dma_port[end.peripheral].response(response);
}
