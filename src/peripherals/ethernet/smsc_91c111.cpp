#include "peripherals/ethernet/smsc_91c111.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "bus/bus_slave.h"
#include "components/view/kumo_base.h"
#include "peripherals/ethernet/packet_pipe.h"

enum SMSC_91C111::Register : uint32_t {
  TCR = 0,
  EPH = 2,
  RCR = 4,
  COUNTER = 6,
  MIR = 8,
  RPCR = 10,
  BANK = 14,  // in every bank
  CONFIG = 16,
  BASE = 18,
  IA0_1 = 20,
  IA2_3 = 22,
  IA4_5 = 24,
  GP = 26,
  CONTROL = 28,
  MMU_COMMAND = 32,
  PNR = 34,
  ALLOCATED = 35,
  FIFO_PORTS = 36,
  POINTER = 38,
  DATA = 40,
  INTERRUPT = 44,
  INTERRUPT_MASK = 45,
  MT0_1 = 48,
  MT2_3 = 50,
  MT4_5 = 52,
  MT6_7 = 54,
  MGMT = 56,
  REVISION = 58,
  ERCV = 60,
};

struct SMSC_91C111::Row {
  uint32_t place;
  const char* name;
  const char* description;
  uint16_t atReset = 0;
  uint32_t bits = 16;
  bool isReadOnly = false;
};

constexpr SMSC_91C111::Row SMSC_91C111::kRows[] = {
    {TCR, "TCR", "Transmit control"},
    {EPH, "EPH", "Status of last transmitted frame", 0, 16, true},
    {RCR, "RCR", "Receive control"},
    {COUNTER, "COUNTER", "Counts of MAC statistics"},
    {MIR, "MIR", "Memory information"},
    {RPCR, "RPCR", "Receive/Phy control"},
    {CONFIG, "CONFIG", "Configuration", 0xA0B1},
    {BASE, "BASE", "Base address", 0x1800},
    {IA0_1, "IA0_1", "MAC address 0,1"},
    {IA2_3, "IA2_3", "MAC address 2,3"},
    {IA4_5, "IA4_5", "MAC address 4,5"},
    {GP, "GP", "General purpose"},
    {CONTROL, "CONTROL", "Control", 0x1210},
    {MMU_COMMAND, "MMU_COMMAND", "MMU commands"},
    {PNR, "PNR", "Packet number", 0, 8},
    {ALLOCATED, "ALLOCATED", "Allocated packet number", smsc::MMU::kNoPacket, 8},
    {FIFO_PORTS, "FIFO_PORTS", "TX/RX fifo packet number"},
    {POINTER, "POINTER", "Address to access in tx/rx"},
    {DATA, "DATA", "Data register"},
    {INTERRUPT, "INTERRUPT", "Interrupt status", 0, 8},
    {INTERRUPT_MASK, "INTERRUPT_MASK", "Interrupt masks", 0, 8},
    {MT0_1, "MT0_1", "Multicast table 0,1"},
    {MT2_3, "MT2_3", "Multicast table 2,3"},
    {MT4_5, "MT4_5", "Multicast table 4,5"},
    {MT6_7, "MT6_7", "Multicast table 6,7"},
    {MGMT, "MGMT", "Management interface", 0x3330},
    {REVISION, "REVISION", "chip revision id", 0x3391, 16, true},
    {ERCV, "ERCV", "Early receive", 0x001F},
    {BANK, "BANK", "Bank select"},
};

namespace {

constexpr uint8_t kBankMark = 0x33;  // in the upper byte of BANK; drivers recognise the device by it

// Bits of the 16-bit registers named on the right, or of their upper byte where it says so.
constexpr uint16_t kTransmitEnable = 1 << 0;   // TCR
constexpr uint16_t kTransmitLoop = 1 << 13;    // TCR
constexpr uint8_t kSuccess = 1 << 0;           // EPH
constexpr uint8_t kSoftReset = 1 << 7;         // RCR, upper byte
constexpr uint16_t kReceiveEnable = 1 << 8;    // RCR
constexpr uint16_t kAllMulticasts = 1 << 2;    // RCR
constexpr uint16_t kPromiscuous = 1 << 1;      // RCR
constexpr uint16_t kAutoRelease = 1 << 11;     // CONTROL
constexpr uint16_t kPointerReceive = 1 << 15;  // POINTER
constexpr uint16_t kAutoIncrement = 1 << 14;   // POINTER
constexpr uint16_t kOffset = 0x7FF;            // POINTER

enum Interrupt : uint8_t { Received = 1 << 0, Sent = 1 << 1, AllSent = 1 << 2, Allocated = 1 << 3 };

/// The board's bridge to the host, on the ports "eth" and "state". Received frames also arrive at "eth".
class HostBridge final : public smsc::Network {
 public:
  HostBridge(kt::VirtualEthernet& eth, kt::ValueState_64& state) : eth_(eth), state_(state) {}

  /// To use a setting of the bridge, write its number to `state_`, and then write or read its value.
  void start(MacAddress& station) override {
    constexpr uint64_t kWorker = 1, kStart = 2, kMacAddress = 4;
    if (state_.getValue.isUnbound()) return;
    state_.setValue(kMacAddress);
    if (const uint64_t given = state_.getValue()) std::memcpy(station.data(), &given, station.size());
    state_.setValue(kWorker);
    state_.setValue(kStart);
  }
  void send(std::span<const uint8_t> bytes) override {
    kt::EthernetFrame frame{bytes};
    eth_.sendToSlave(&frame);
  }

 private:
  kt::VirtualEthernet& eth_;
  kt::ValueState_64& state_;
};

/// Prints a frame if the environment variable QUARNEL_SMSC_DUMP is set.
void dump(const char* label, std::span<const uint8_t> frame) {
  static std::FILE* const out = [] {
    const char* choice = std::getenv("QUARNEL_SMSC_DUMP");
    return !choice ? nullptr : std::string_view(choice) == "stderr" ? stderr : stdout;
  }();
  static unsigned number = 0;
  if (!out) return;
  std::fprintf(out, "\n#%06u %s len=%04zu\n", ++number, label, frame.size());
  for (size_t i = 0; i < frame.size(); ++i) {
    if (i % 16 == 0) std::fprintf(out, "%s%04zx ", i ? "\n" : "", i);
    std::fprintf(out, " %02x", frame[i]);
  }
  std::fputc('\n', out);
}

}  // namespace

const kt::ComponentType& SMSC_91C111::type() {
  using T = SMSC_91C111;
  static const kt::ComponentType type{
      .name = "SMSC_91C111",
      .description = "SMSC 91C111 ethernet controller",
      .kind = "Target",
      .version = "1.00",
      .isReported = true,
      .firstParameterId = 1,
      .parameters = {{"enabled", &T::enabled, false, "Host interface connection enabled"},
                     {"mac_address", &T::mac_address, toText(defaultMacAddress()), "Host/model MAC address"},
                     {"promiscuous", &T::promiscuous, true, "Put host into promiscuous mode (has no effect)"},
                     {"cache_size", &T::cache_size, 8192, {8192, 131072}, "Size of cache memory in SMSC MMU"},
                     {"not_lan911x", &T::not_lan911x, false, "Gracefully fail SMSC LAN911x driver probe"}},
      .ports = {kt::ownPort<tq::Bus>("tqbus"),
                kt::ownPort<kt::ClockSignal>("clock"),
                {"intr", &T::intr},
                {"eth", &T::eth},
                {"state", &T::state}},
      .children = {{"SMSC slave", tq::BusSlave::type(), {{"size", 0x1000}, {"max_access_width", 8}}}},
      .wires = {{"tqbus", "SMSC slave.tqbus_s"},
                {"SMSC slave.device.read", &T::readBus},
                {"SMSC slave.device.debugRead", &T::readBus},
                {"SMSC slave.device.write", &T::writeBus},
                {"SMSC slave.device.debugWrite", &T::writeBus},
                {"eth.sendToMaster", [](T& t, kt::EthernetFrame* frame) { t.arrive(frame->bytes, 0); }}},
      .make = kt::make<T>};
  return type;
}

void SMSC_91C111::onBuilt() {
  readMacAddress(mac_address, macAddress_);
  if (enabled && (macAddress_[0] & 1)) {
    printMessage(kt::MessageLevel::Warning,
                 "'mac_address' is %s, a group address: bridges drop frames from there. "
                 "Make its first byte even\n",
                 toText(macAddress_).c_str());
  }
  memory_ = smsc::MMU(cache_size);
  const auto catchUp = [this] {
    network_->catchUp();
    takeFromPipe();
  };
  turns_.exchange(*this, catchUp, catchUp);

  for (const auto& [place, name, description, atReset, bits, isReadOnly] : kRows) {
    const auto write = [this, place, bits](uint16_t value) {
      if (!enabled) return;
      writeByte(place, static_cast<uint8_t>(value));
      if (bits == 16) writeByte(place + 1, static_cast<uint8_t>(value >> 8));
      updateInterrupt();
    };
    debugView().AddRegister(
        {.name = name,
         .description = description,
         .id = place,
         .bits = bits,
         .groups = place == BANK ? "Bank3" : "Bank" + std::to_string(place / 16),
         .attribute = isReadOnly ? eslapi::KUMO_REG_READ_ONLY : eslapi::KUMO_REG_READ_WRITE},
        {[this, place] { return debugRead(place); }, write});
  }
}

void SMSC_91C111::onInterconnect() {
  const char* choice = std::getenv("QUARNEL_SMSC_INTERFACE");
  const std::string text = choice ? choice : enabled ? "vep" : "none";
  const size_t colon = text.find(':');
  const std::string name = text.substr(0, colon);
  if (name == "vep") {
    network_ = std::make_unique<HostBridge>(eth, state);
  } else if (name == "pipe") {
    connectPipe(colon == text.npos ? "" : text.substr(colon + 1));
  } else if (name != "none") {
    printMessage(kt::MessageLevel::Warning,
                 "QUARNEL_SMSC_INTERFACE is '%s', not vep, pipe or none; there is no network\n",
                 text.c_str());
  }
}

void SMSC_91C111::connectPipe(const std::string& address) {
  try {
    network_ = smsc::PktPipe::connect(address, fromPipe_);
  } catch (const std::runtime_error& problem) {
    printMessage(kt::MessageLevel::Warning, "Unable to open packet pipe on '%s': %s; there is no network\n",
                 address.c_str(), problem.what());
  }
}

void SMSC_91C111::takeFromPipe() {
  for (const kt::FrameQueue::Frame& frame : fromPipe_.takeAll())
    arrive(std::span(frame).subspan(2), static_cast<uint16_t>(frame[0] | frame[1] << 8));
}

void SMSC_91C111::onReset(int) {
  // Frames that were sent before the reset are lost, like those in the memory.
  network_->catchUp();
  fromPipe_.takeAll();
  softReset();
  for (const Row& row : kRows) {
    registers_[row.place] = static_cast<uint8_t>(row.atReset);
    if (row.bits == 16) registers_[row.place + 1] = static_cast<uint8_t>(row.atReset >> 8);
  }
  updateLoopback();
  interrupts_ = false;
  intr.drive(false);
  network_->start(macAddress_);
  std::ranges::copy(macAddress_, &registers_[IA0_1]);
  configureNetwork();
}

// ---- Registers

uint32_t SMSC_91C111::bankBase() const { return registers_[BANK] * 16u; }

uint16_t SMSC_91C111::halfword(uint32_t place) const {
  return static_cast<uint16_t>(registers_[place] | registers_[place + 1] << 8);
}

void SMSC_91C111::setHalfword(uint32_t place, uint16_t value) {
  registers_[place] = static_cast<uint8_t>(value);
  registers_[place + 1] = static_cast<uint8_t>(value >> 8);
}

tq::Tx_Result SMSC_91C111::readBus(tq::ReadTransaction access) {
  const uint32_t size = access.size();
  if (size > 4) return tq::Tx_Result::SLVERR;
  uint32_t value = 0;
  if (enabled && access.address < 16) {
    const uint32_t first = bankBase() + static_cast<uint32_t>(access.address);
    for (uint32_t i = 0; i < size; ++i) value |= uint32_t{readByte(first + i)} << 8 * i;
    updateInterrupt();
  } else if (enabled) {
    // Drivers read these addresses to look for other controllers of the family.
    constexpr uint64_t kProbe = 0x50, kByteTest = 0x64, kHardwareConfiguration = 0x84;
    const bool isAnswered =
        access.address == kProbe ||
        (not_lan911x && (access.address == kByteTest || access.address == kHardwareConfiguration));
    if (!isAnswered) return tq::Tx_Result::SLVERR;
    if (access.address == kByteTest) value = 0xFFFFFFFF;
  }
  std::memcpy(access.record->data, &value, size);
  return tq::Tx_Result::OK;
}

tq::Tx_Result SMSC_91C111::writeBus(tq::WriteTransaction access) {
  const uint32_t size = access.size();
  if (size > 4) return tq::Tx_Result::SLVERR;
  if (!enabled) {
    if (!access.isDebug() && !std::exchange(hasWarned_, true))
      printMessage(kt::MessageLevel::Warning,
                   "The program uses the Ethernet controller, but 'enabled' is off");
    return tq::Tx_Result::OK;
  }
  if (access.address >= 16) return tq::Tx_Result::SLVERR;
  const uint32_t first = bankBase() + static_cast<uint32_t>(access.address);
  const auto value = static_cast<uint32_t>(access.writtenData());
  if (size == 4 && access.address == 12) {
    // This access only changes the bank.
    writeByte(BANK, static_cast<uint8_t>(value >> 16));
  } else {
    for (uint32_t i = 0; i < size; ++i) writeByte(first + i, static_cast<uint8_t>(value >> 8 * i));
  }
  updateInterrupt();
  return tq::Tx_Result::OK;
}

uint8_t SMSC_91C111::readByte(uint32_t place) {
  if (place % 16 == BANK) return registers_[BANK];
  if (place % 16 == BANK + 1) return kBankMark;
  if (place >= registers_.size()) return 0;
  switch (place) {
    case MIR:
      return static_cast<uint8_t>(memory_.size() / 2048);
    case MIR + 1:
      return static_cast<uint8_t>(memory_.freeSize() / 2048);
    case FIFO_PORTS:
      return memory_.sent.front();
    case FIFO_PORTS + 1:
      return memory_.received.front();
    case DATA:
    case DATA + 1:
    case DATA + 2:
    case DATA + 3: {
      const uint8_t* byte = dataByte(true);
      advancePointer();
      return byte ? *byte : 0;
    }
    case INTERRUPT:
      return interruptStatus();
    case MGMT:
      return phy_.managementRead();
    default:
      return registers_[place];
  }
}

void SMSC_91C111::writeByte(uint32_t place, uint8_t value) {
  if (place % 16 == BANK) registers_[BANK] = value;
  if (place % 16 >= BANK || place >= registers_.size()) return;
  const uint8_t before = registers_[place];
  switch (place) {
    case EPH:
    case COUNTER:
    case MIR:
    case ALLOCATED:
    case FIFO_PORTS:
    case FIFO_PORTS + 1:
    case REVISION:
    case REVISION + 1:
      return;
    case TCR:
      registers_[TCR] = value;
      if (value & ~before & kTransmitEnable) transmitWaiting();
      return;
    case TCR + 1:
      registers_[TCR + 1] = value;
      return updateLoopback();
    case RCR + 1:
      registers_[RCR + 1] = value;
      if (value & ~before & kSoftReset) softReset();
      if (!(halfword(RCR) & kReceiveEnable)) dropWaiting();
      return configureNetwork();
    case CONTROL:
      registers_[CONTROL] = value & ~3;  // commands for a configuration memory that the board doesn't have
      return;
    case MMU_COMMAND:
      registers_[MMU_COMMAND] = value & ~1;  // never busy: commands are done at once
      return execute(value >> 5);
    case POINTER + 1:
      registers_[POINTER + 1] = value & ~8;  // writes are never pending
      return;
    case DATA:
    case DATA + 1:
    case DATA + 2:
    case DATA + 3:
      if (uint8_t* byte = dataByte(false)) *byte = value;
      return advancePointer();
    case INTERRUPT:
      if (value & Sent) memory_.sent.pop();
      return;
    case MGMT:
      phy_.managementWrite(value);
      return updateLoopback();
    default:
      registers_[place] = value;
      if (place == RCR || (place >= MT0_1 && place < MGMT)) configureNetwork();
  }
}

/// Returns what software would read, but without moving the pointer into a packet.
uint16_t SMSC_91C111::debugRead(uint32_t place) {
  if (!enabled) return 0;
  auto byteAt = [this](uint32_t at) -> uint8_t {
    if (at < DATA || at >= DATA + 4) return readByte(at);
    const uint8_t* byte = dataByte(true, at - DATA);
    return byte ? *byte : 0;
  };
  return static_cast<uint16_t>(byteAt(place) | byteAt(place + 1) << 8);
}

// ---- The packet memory

uint8_t* SMSC_91C111::dataByte(bool forReading, uint32_t ahead) {
  const uint16_t pointer = halfword(POINTER);
  const bool ofReceived = forReading && (pointer & kPointerReceive);
  const uint8_t packet = ofReceived ? memory_.received.front() : registers_[PNR] & 0x3F;
  return memory_.at(packet, (pointer + ahead) & kOffset);
}

void SMSC_91C111::advancePointer() {
  const uint16_t pointer = halfword(POINTER);
  if (pointer & kAutoIncrement) setHalfword(POINTER, (pointer & ~kOffset) | ((pointer + 1) & kOffset));
}

void SMSC_91C111::execute(uint8_t command) {
  enum { Allocate = 1, Reset, Remove, RemoveAndRelease, Release, Enqueue, ResetTransmitter };
  const uint8_t packet = registers_[PNR] & 0x3F;
  switch (command) {
    case Allocate:
      registers_[ALLOCATED] = memory_.allocate();
      registers_[INTERRUPT] |= Allocated;
      break;
    case Reset:
      resetMemory();
      break;
    case Remove:
      memory_.received.pop();
      break;
    case RemoveAndRelease:
      if (!memory_.received.empty()) memory_.release(memory_.received.pop());
      break;
    case Release:
      memory_.release(packet);
      break;
    case Enqueue:
      if (halfword(TCR) & kTransmitEnable) {
        transmit(packet);
      } else {
        memory_.toSend.push(packet);
      }
      break;
    case ResetTransmitter:
      memory_.toSend.clear();
      memory_.sent.clear();
      break;
  }
  receiveWaiting();  // there may be room now
}

// ---- Interrupts

uint8_t SMSC_91C111::interruptStatus() const {
  // All bits but one are derived from the packets that wait for software.
  return (registers_[INTERRUPT] & Allocated) | (memory_.received.empty() ? 0 : Received) |
         (memory_.sent.empty() ? AllSent : Sent);
}

void SMSC_91C111::updateInterrupt() {
  const bool pending = interruptStatus() & registers_[INTERRUPT_MASK];
  if (pending == interrupts_) return;
  interrupts_ = pending;
  intr.drive(pending);
}

// ---- Frames

void SMSC_91C111::transmit(uint8_t packet) {
  const auto frame = memory_.frameToSend(packet);
  registers_[EPH] = frame ? kSuccess : 0;
  if (frame) {
    dump("Send Packet", *frame);
    send(*frame);
    if (halfword(CONTROL) & kAutoRelease) return memory_.release(packet);
  }
  // Drivers that release packets themselves read in the packet's status whether it was sent.
  if (uint8_t* status = memory_.at(packet, 0)) *status = registers_[EPH];
  memory_.sent.push(packet);
}

void SMSC_91C111::transmitWaiting() {
  while (!memory_.toSend.empty()) transmit(memory_.toSend.pop());
  receiveWaiting();  // there may be room now
}

void SMSC_91C111::send(std::span<const uint8_t> bytes) {
  if (loopback_) {
    receive(bytes);
  } else {
    network_->send(bytes);
  }
}

bool SMSC_91C111::receive(std::span<const uint8_t> frame, uint16_t status) {
  if (!memory_.receive(frame, status)) return false;
  dump("Recv Packet", frame);
  updateInterrupt();
  return true;
}

/// While the target stands still to wait for real time, the host may send many frames. They all arrive at
/// once, where a real wire would spread them out, so frames that don't fit into the memory wait instead of
/// being lost.
void SMSC_91C111::arrive(std::span<const uint8_t> frame, uint16_t status) {
  constexpr size_t kMaxWaitingBytes = size_t{2} << 20;  // the same limit as on the host's side
  if (loopback_ || frame.size() > smsc::MMU::kLongestFrame) return;
  if (waiting_.empty() && receive(frame, status)) return;
  // Frames from before software started mustn't wait for it.
  const bool isOn = halfword(RCR) & kReceiveEnable;
  if (!isOn || waitingBytes_ + frame.size() > kMaxWaitingBytes) return;
  waiting_.push_back({{frame.begin(), frame.end()}, status});
  waitingBytes_ += frame.size();
}

/// Frames that still don't fit continue to wait.
void SMSC_91C111::receiveWaiting() {
  while (!waiting_.empty() && (loopback_ || receive(waiting_.front().frame, waiting_.front().status))) {
    waitingBytes_ -= waiting_.front().frame.size();
    waiting_.pop_front();
  }
}

void SMSC_91C111::dropWaiting() {
  waiting_.clear();
  waitingBytes_ = 0;
}

void SMSC_91C111::resetMemory() {
  memory_.reset();
  dropWaiting();
  registers_[INTERRUPT] = 0;
}

void SMSC_91C111::softReset() {
  phy_.reset();
  resetMemory();
  updateLoopback();
}

void SMSC_91C111::updateLoopback() {
  loopback_ = (halfword(TCR) & kTransmitLoop) || phy_.loopback();
  configureNetwork();
}

void SMSC_91C111::configureNetwork() {
  const uint16_t control = halfword(RCR);
  smsc::Network::Setup setup{.promiscuous = (control & kPromiscuous) != 0,
                             .receives = (control & kReceiveEnable) && !loopback_,
                             .allMulticasts = (control & kAllMulticasts) != 0,
                             .station = macAddress_};
  std::copy_n(&registers_[MT0_1], setup.multicastTable.size(), setup.multicastTable.begin());
  network_->configure(setup);
}
