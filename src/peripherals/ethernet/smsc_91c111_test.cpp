#include "peripherals/ethernet/smsc_91c111.h"

#include <sys/socket.h>

#include <cstdlib>
#include <future>
#include <mutex>
#include <numeric>
#include <random>
#include <thread>

#include "components/view/kumo_base.h"
#include "foundations/socket_connection.h"
#include "peripherals/device_bench.h"
#include "peripherals/ethernet/packet_pipe.h"

namespace {

using Frame = std::vector<uint8_t>;

// Offsets in the window, when their bank is selected.
enum : uint64_t { Bank = 14 };
enum : uint64_t { TransmitControl = 0, ReceiveControl = 4, MemoryInformation = 8 };  // bank 0
enum : uint64_t { Address = 4, Control = 12 };                                       // bank 1
enum : uint64_t { Command = 0, Packet = 2, Allocated = 3, SentPacket = 4, ReceivedPacket = 5, Pointer = 6 };
enum : uint64_t { Data = 8, Interrupts = 12, InterruptMask = 13 };  // bank 2
enum : uint64_t { Management = 8, Revision = 10 };                  // bank 3
enum : uint8_t { Allocate = 1 << 5, Reset = 2 << 5, RemoveAndRelease = 4 << 5, Enqueue = 6 << 5 };
enum : uint8_t { HasReceived = 1, HasSent = 2, HasSentAll = 4, HasAllocated = 8 };

struct EthernetBench : DeviceBench {
  explicit EthernetBench(const kt::Params& given = {{"enabled", "1"}, {"mac_address", "02:04:06:08:0a:0c"}})
      : DeviceBench(SMSC_91C111::type(), given) {
    port<kt::VirtualEthernet>("eth").connectTo(network);
    network.sendToSlave.addBinding(
        [this](kt::EthernetFrame* frame) { sent.emplace_back(frame->bytes.begin(), frame->bytes.end()); });
    device->configure(given);
    device->init();
    device->interconnect();
    device->reset(0);
  }
  void select(uint8_t bank) { write16(Bank, bank); }
  uint8_t read8(uint64_t address) {
    uint8_t value = 0;
    EXPECT_TRUE(bus->read8(address, value)) << address;
    return value;
  }
  uint16_t read16(uint64_t address) {
    uint16_t value = 0;
    EXPECT_TRUE(bus->read16(address, value)) << address;
    return value;
  }
  void write8(uint64_t address, uint8_t value) { EXPECT_TRUE(bus->write8(address, value)) << address; }
  void write16(uint64_t address, uint16_t value) { EXPECT_TRUE(bus->write16(address, value)) << address; }

  uint8_t writePacket(const Frame& frame) {
    write16(Command, Allocate);
    const uint8_t packet = read8(Allocated);
    write8(Packet, packet);
    write16(Pointer, 0x4000);
    write16(Data, 0);
    write16(Data, static_cast<uint16_t>((frame.size() & ~1) + 6));
    for (const uint8_t byte : frame) write8(Data, byte);
    if (frame.size() % 2 == 0) write8(Data, 0);
    write8(Data, frame.size() % 2 ? 0x20 : 0);
    return packet;
  }
  void arrive(const Frame& frame) {
    kt::EthernetFrame arriving{frame};
    network.sendToMaster(&arriving);
  }
  Frame readReceived(size_t size) {
    write16(Pointer, 0xC000);
    Frame bytes(size);
    for (uint8_t& byte : bytes) byte = read8(Data);
    return bytes;
  }

  kt::VirtualEthernet network;
  std::vector<Frame> sent;
};

Frame frameOf(size_t size) {
  Frame frame(size);
  std::iota(frame.begin(), frame.end(), uint8_t{1});
  return frame;
}

TEST(SMSC_91C111, ShowsItsRegistersInBanks) {
  EthernetBench ethernet;
  ethernet.select(3);
  EXPECT_EQ(ethernet.read16(Bank), 0x3303);
  EXPECT_EQ(ethernet.read16(Revision), 0x3391);
  ethernet.write16(Revision, 0);
  ethernet.write8(Revision, 0);
  EXPECT_EQ(ethernet.read16(Revision), 0x3391);
  EXPECT_TRUE(ethernet.bus->write32(12, 0x00010000)) << "selects a bank in one access";
  EXPECT_EQ(ethernet.read16(Bank), 0x3301);
  EXPECT_EQ(ethernet.read16(Control), 0x1210) << "and does nothing else";
  EXPECT_EQ(ethernet.read(Address), 0x08060402u);
  ethernet.select(0);
  EXPECT_EQ(ethernet.read16(MemoryInformation), 0x0404) << "8 KiB, all free";
  EthernetBench larger({{"enabled", "1"}, {"cache_size", "65536"}});
  larger.select(0);
  EXPECT_EQ(larger.read16(MemoryInformation), 0x2020);
  ethernet.select(200);
  ethernet.write16(TransmitControl, 0xFFFF);
  EXPECT_EQ(ethernet.read16(TransmitControl), 0) << "there is no such bank";
  EXPECT_EQ(ethernet.read16(Bank), 0x33C8);

  uint32_t value = 1;
  EXPECT_TRUE(ethernet.bus->read32(0x50, value));
  EXPECT_EQ(value, 0u);
  EXPECT_FALSE(ethernet.bus->read32(0x54, value));
  EXPECT_FALSE(ethernet.bus->read32(0x64, value));
  EXPECT_FALSE(ethernet.bus->write16(0x10, 0));
  EXPECT_FALSE(ethernet.bus->read64(0, *std::make_unique<uint64_t>()));

  EthernetBench probed({{"enabled", "1"}, {"not_lan911x", "1"}});
  EXPECT_EQ(probed.read(0x64), 0xFFFFFFFFu);
  EXPECT_EQ(probed.read(0x84), 0u);

  EthernetBench disabled(kt::Params{});
  disabled.write(0x123, 5);
  EXPECT_EQ(disabled.read(Bank), 0u);
  disabled.arrive(frameOf(60));
}

TEST(SMSC_91C111, SendsWhatSoftwareHasWritten) {
  EthernetBench ethernet;
  SignalProbe interrupt(ethernet.port<kt::Signal>("intr"));
  ethernet.select(2);
  const uint8_t waiting = ethernet.writePacket(frameOf(60));
  ethernet.write16(Command, Enqueue);
  EXPECT_TRUE(ethernet.sent.empty()) << "the transmitter is off";
  ethernet.select(0);
  ethernet.write16(TransmitControl, 1);
  EXPECT_EQ(ethernet.sent, std::vector<Frame>{frameOf(60)});

  ethernet.select(2);
  const uint8_t next = ethernet.writePacket(frameOf(1513));
  ethernet.write16(Command, Enqueue);
  EXPECT_EQ(ethernet.sent.back(), frameOf(1513));
  EXPECT_EQ(ethernet.read8(Interrupts), HasSent | HasAllocated);
  ethernet.write8(InterruptMask, HasSent);
  EXPECT_TRUE(interrupt.isActive);
  EXPECT_EQ(ethernet.read8(SentPacket), waiting);
  ethernet.write8(Interrupts, HasSent);
  EXPECT_TRUE(interrupt.isActive) << "there is another one";
  EXPECT_EQ(ethernet.read8(SentPacket), next);
  ethernet.write16(Pointer, 0x6000);
  EXPECT_EQ(ethernet.read16(Data), 1) << "it has been sent without an error";
  ethernet.write8(Interrupts, 0xFF);
  EXPECT_FALSE(interrupt.isActive);
  EXPECT_EQ(ethernet.read8(Interrupts), HasSentAll | HasAllocated);

  ethernet.select(1);
  ethernet.write16(Control, 0x0800);
  ethernet.select(2);
  for (int i = 0; i < 100; ++i) {
    ethernet.writePacket(frameOf(60));
    ethernet.write16(Command, Enqueue);
  }
  EXPECT_EQ(ethernet.sent.size(), 102u) << "packets that were sent free their memory";
  EXPECT_EQ(ethernet.read8(SentPacket), 0x80);
}

TEST(SMSC_91C111, StoresFramesThatArrive) {
  EthernetBench ethernet;
  SignalProbe interrupt(ethernet.port<kt::Signal>("intr"));
  ethernet.select(2);
  ethernet.write8(InterruptMask, HasReceived);
  ethernet.arrive(frameOf(60));
  ethernet.arrive(frameOf(251));
  EXPECT_TRUE(interrupt.isActive);
  Frame expected{0, 0, 66, 0};
  const Frame content = frameOf(60);
  expected.insert(expected.end(), content.begin(), content.end());
  expected.insert(expected.end(), {0, 0x40});
  EXPECT_EQ(ethernet.readReceived(66), expected);
  ethernet.write16(Command, RemoveAndRelease);
  const Frame odd = ethernet.readReceived(257);
  EXPECT_EQ(odd[1], 0x10);
  EXPECT_EQ(odd[255], 0x60);
  EXPECT_EQ(odd[256], 0) << "the packet's memory ends there";
  ethernet.write16(Command, RemoveAndRelease);
  EXPECT_FALSE(interrupt.isActive);
  EXPECT_EQ(ethernet.read8(ReceivedPacket), 0x80);
  EXPECT_EQ(ethernet.readReceived(1)[0], 0);

  const auto setReceiver = [&](bool isOn) {
    ethernet.select(0);
    ethernet.write16(4, isOn << 8);
    ethernet.select(2);
  };
  setReceiver(true);
  for (int i = 0; i < 5000; ++i) ethernet.arrive(frameOf(1000));
  ethernet.write16(Command, Allocate);
  EXPECT_EQ(ethernet.read8(Allocated) & 0x80, 0) << "received frames leave room to send one";
  int received = 0;
  for (; ethernet.read8(ReceivedPacket) != 0x80; ++received) ethernet.write16(Command, RemoveAndRelease);
  EXPECT_GT(received, 2000) << "frames that don't fit wait for room";
  EXPECT_LT(received, 2200) << "but their number is limited";
  for (const bool isOn : {true, false}) {
    setReceiver(isOn);
    for (int i = 0; i < 100; ++i) ethernet.arrive(frameOf(1000));
  }
  setReceiver(true);
  for (received = 0; ethernet.read8(ReceivedPacket) != 0x80; ++received)
    ethernet.write16(Command, RemoveAndRelease);
  EXPECT_LT(received, 10) << "no frame waits while the receiver is off";
  for (int i = 0; i < 100; ++i) ethernet.arrive(frameOf(1514));
  ethernet.write16(Command, Reset);
  ethernet.arrive(frameOf(2100));
  EXPECT_EQ(ethernet.read8(ReceivedPacket), 0x80) << "it doesn't fit into a packet";

  ethernet.select(1);
  ethernet.write16(Control, 0x0800);
  ethernet.select(2);
  for (int i = 0; i < 3; ++i) {
    ethernet.writePacket(frameOf(60));
    ethernet.write16(Command, Enqueue);
  }
  ethernet.arrive(frameOf(60));
  EXPECT_EQ(ethernet.read8(ReceivedPacket), 0x80) << "packets to be sent fill the memory";
  ethernet.select(0);
  ethernet.write16(TransmitControl, 1);
  ethernet.select(2);
  EXPECT_NE(ethernet.read8(ReceivedPacket), 0x80) << "until the transmitter is on";
}

/// Sends one frame over the management interface. Returns the value that was read.
uint16_t manage(EthernetBench& ethernet, bool reads, uint8_t device, uint8_t reg, uint16_t value = 0) {
  uint16_t answer = 0;
  auto clock = [&](bool bit) {
    answer = static_cast<uint16_t>(answer << 1 | (ethernet.read8(Management) >> 1 & 1));
    ethernet.write8(Management, static_cast<uint8_t>(8 | bit));
    ethernet.write8(Management, static_cast<uint8_t>(8 | 4 | bit));
  };
  auto send = [&](uint32_t bits, int count) {
    while (count-- > 0) clock(bits >> count & 1);
  };
  send(0xFFFFFFFF, 32);
  send(1, 2);
  send(reads ? 2 : 1, 2);
  send(device, 5);
  send(reg, 5);
  send(2, 2);
  send(value, 16);
  return answer;
}

TEST(SMSC_91C111, HasATransceiverThatCanSendFramesBack) {
  EthernetBench ethernet;
  ethernet.select(3);
  EXPECT_EQ(manage(ethernet, true, 0, 2), 0x0016);
  EXPECT_EQ(manage(ethernet, true, 0, 3), 0xF840);
  manage(ethernet, false, 1, 4, 0x1234);
  EXPECT_EQ(manage(ethernet, true, 0, 4), 0x01E1) << "the write was for another device";
  manage(ethernet, false, 0, 0, 0xC000);
  EXPECT_EQ(manage(ethernet, true, 0, 0), 0x4000);

  ethernet.select(0);
  ethernet.write16(TransmitControl, 1);
  ethernet.select(2);
  ethernet.writePacket(frameOf(61));
  ethernet.write16(Command, Enqueue);
  ethernet.arrive(frameOf(99));
  EXPECT_TRUE(ethernet.sent.empty());
  EXPECT_EQ(ethernet.readReceived(4), (Frame{0, 0x10, 66, 0}));
  ethernet.write16(Command, RemoveAndRelease);
  EXPECT_EQ(ethernet.read8(ReceivedPacket), 0x80) << "the network is disconnected";
  ethernet.select(0);
  ethernet.write16(ReceiveControl, 0x8000);
  ethernet.arrive(frameOf(99));
  ethernet.select(2);
  EXPECT_NE(ethernet.read8(ReceivedPacket), 0x80) << "until a reset";
}

TEST(SMSC_91C111, DebuggersSeeEveryBankAndChangeNothing) {
  EthernetBench ethernet;
  ethernet.select(2);
  ethernet.writePacket({'a', 'b', 'c', 'd'});
  ethernet.write16(Pointer, 0x4004);
  eslapi::KUInterface* interface = nullptr;
  kt::KUMOMap map;
  ethernet.device->populateKUMOMap(map, "");
  for (const auto& [name, found] : map) interface = name.find("slave") == name.npos ? found : interface;
  auto* view = dynamic_cast<eslapi::KUMO*>(interface);
  ASSERT_TRUE(view);
  uint32_t count = 0;
  std::vector<eslapi::KUMORegDesc_t> registers(40);
  view->KUMORegGetMap(eslapi::kNone, 0, 40, &count, registers.data());
  std::map<std::string, uint32_t> values;
  for (uint32_t i = 0; i < count; ++i) {
    eslapi::KUMORegValue_t value{.regNumber = registers[i].regNumber};
    uint32_t done = 0;
    view->KUMORegRead(1, &value, &done, false);
    values[std::string(std::string_view(registers[i].name))] = value.bytes[0] | value.bytes[1] << 8;
  }
  EXPECT_EQ(values["CONFIG"], 0xA0B1u);
  EXPECT_EQ(values["IA4_5"], 0x0C0Au);
  EXPECT_EQ(values["DATA"], 0x6261u);
  EXPECT_EQ(values["BANK"], 0x3302u);
  EXPECT_EQ(ethernet.read8(Data), 'a');
}

/// A packet server for one client.
struct PacketServer {
  std::shared_ptr<kt::SocketConnection> client;  // only for the loop's thread
  std::string heard;                             // guarded by the mutex
  std::mutex mutex;
  kt::SocketLoop loop{"server"};  // its thread uses the others until it ends
  uint16_t port = loop.listen(20000, 30000, kt::SocketLoop::Reach::ThisHost, [this](auto connection) {
    client = connection;
    client->onData = [this] {
      const std::lock_guard lock(mutex);
      heard += std::exchange(client->input, {});
    };
  });

  void send(const std::string& message) {
    loop.post([this, message] {
      for (const char byte : message) client->send(std::string(1, byte));
    });
  }
  /// Waits for this number of bytes, and removes and returns them.
  std::string hear(size_t size) {
    for (int i = 0; i < 60'000; ++i) {
      {
        const std::lock_guard lock(mutex);
        if (heard.size() >= size) return std::exchange(heard, heard.substr(size)).substr(0, size);
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return "nothing";
  }
};

TEST(SMSC_91C111, SpeaksToAPacketServer) {
  PacketServer server;
  setenv("QUARNEL_SMSC_INTERFACE", ("pipe:" + std::to_string(server.port)).c_str(), 1);
  EthernetBench ethernet;
  unsetenv("QUARNEL_SMSC_INTERFACE");
  const auto setup = [](char receives) {
    return std::string("S\1\34\0\1\0\0\0\34\0\0\0\0", 13) + receives + std::string(9, '\0') +
           "\2\4\6\x08\x0A\x0C" + std::string(3, '\0');
  };
  EXPECT_EQ(server.hear(32), setup(0));
  ethernet.write16(ReceiveControl, 0x0100);
  EXPECT_EQ(server.hear(32), setup(1));

  ethernet.write16(TransmitControl, 1);
  ethernet.select(2);
  ethernet.writePacket({'h', 'e', 'l', 'l', 'o'});
  ethernet.write16(Command, Enqueue);
  EXPECT_EQ(server.hear(11), std::string("S\3\7\0\0\0hello", 11));

  server.send(std::string("S\3\6\0\0\0lost", 10) + std::string("S\2\0\0", 4) + std::string("S\5\1\0?", 5) +
              std::string("S\3\6\0\0\4kept", 10));
  const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(60);
  EXPECT_TRUE(kt::TaskQueue::instance().serveUntil(
      [&ethernet] { return ethernet.read8(ReceivedPacket) != 0x80; }, patience));
  EXPECT_EQ(ethernet.readReceived(8), (Frame{0, 4, 10, 0, 'k', 'e', 'p', 't'}));

  server.send(std::string("S\3\6\0\0\0late", 10));
  server.loop.serve([] {});
  ethernet.device->reset(0);
  ethernet.select(2);
  EXPECT_FALSE(
      kt::TaskQueue::instance().serveUntil([&ethernet] { return ethernet.read8(ReceivedPacket) != 0x80; },
                                           std::chrono::steady_clock::now() + std::chrono::milliseconds(50)))
      << "sent before the reset";
}

TEST(SMSC_91C111, TakesTurnsWithAPacketServer) {
  kt::SocketLoop loop("server");
  std::promise<kt::FileDescriptor> accepted;
  const uint16_t port = loop.listen(
      kt::SocketLoop::Reach::ThisHost, 0,
      [&accepted](uint32_t, uint16_t, kt::FileDescriptor client) { accepted.set_value(std::move(client)); });
  int arrivals = 0;
  kt::FrameQueue arrived([&arrivals] { ++arrivals; });
  const auto pipe = smsc::PktPipe::connect(std::to_string(port), arrived);
  const kt::FileDescriptor server = accepted.get_future().get();
  ASSERT_EQ(send(server.get(), "S\2\0\0S\3\3\0\0\0x", 11, 0), 11);  // its host now confirms packets late
  for (int i = 0; i < 100; ++i) pipe->send(Frame{1});
  pipe->catchUp();
  char messages[1000];
  EXPECT_EQ(recv(server.get(), messages, sizeof messages, MSG_DONTWAIT), 700);
  EXPECT_EQ(arrivals, 1);
}

TEST(SMSC_91C111, StaysConnectedToASlowPacketServer) {
  PacketServer server;
  kt::FrameQueue arrived([] {});
  const auto pipe = smsc::PktPipe::connect(std::to_string(server.port), arrived);
  pipe->send(Frame{1});
  server.hear(7);
  const auto letItRead = [&server](size_t most) {
    server.loop.post([&server, most] { server.client->inputLimit = most; });
  };
  letItRead(0);
  const Frame frame(2000, 2);
  for (int i = 0; i < 50'000; ++i) pipe->send(frame);
  letItRead(1 << 20);
  const std::string last = "afterwards";
  for (int i = 0; i < 60'000; ++i) {
    pipe->send({reinterpret_cast<const uint8_t*>(last.data()), last.size()});
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const std::lock_guard lock(server.mutex);
    if (server.heard.ends_with(last)) return;
  }
  FAIL() << "no frame arrived";
}

TEST(SMSC_91C111, SaysWhyThereIsNoPacketServer) {
  for (const auto& [choice, problem] :
       {std::pair("pipe:1023", "the port isn't between 1024 and 65535"),
        std::pair("pipe:127.0.0.1:1024", "Failed to connect to port 1024 (Connection refused)"),
        std::pair("pipe:no.such.host.invalid:", "Failed to get address for no.such.host.invalid ("),
        std::pair("pope", "not vep, pipe or none")}) {
    setenv("QUARNEL_SMSC_INTERFACE", choice, 1);
    testing::internal::CaptureStdout();
    EthernetBench ethernet;
    EXPECT_NE(testing::internal::GetCapturedStdout().find(problem), std::string::npos) << choice;
    unsetenv("QUARNEL_SMSC_INTERFACE");
  }
}

TEST(SMSC_91C111, WarnsOfAGroupAddress) {
  for (const auto& [address, warns] :
       {std::pair("01:02:03:04:05:06", true), std::pair("02:02:03:04:05:06", false)}) {
    testing::internal::CaptureStdout();
    EthernetBench ethernet({{"enabled", "1"}, {"mac_address", address}});
    EXPECT_EQ(testing::internal::GetCapturedStdout().find("group address") != std::string::npos, warns);
  }
}

TEST(SMSC_91C111, SurvivesAnySoftware) {
  EthernetBench ethernet({{"enabled", "1"}, {"cache_size", "8193"}});
  std::minstd_rand random(1);
  for (int i = 0; i < 300'000; ++i) {
    const uint64_t address = random() % 18;
    const auto value = static_cast<uint32_t>(random() * 7);
    uint32_t word;
    uint16_t half;
    switch (random() % 6) {
      case 0:
        ethernet.bus->write8(address, static_cast<uint8_t>(value));
        break;
      case 1:
        ethernet.bus->write16(address & ~1, static_cast<uint16_t>(value));
        break;
      case 2:
        ethernet.bus->write32(address & ~3, value);
        break;
      case 3:
        ethernet.bus->read32(address & ~3, word);
        break;
      case 4:
        ethernet.bus->read16(address & ~1, half);
        break;
      case 5:
        ethernet.arrive(Frame(value % 2200));
        break;
    }
    if (i % 4 == 0) ethernet.select(value & 3);
  }
  ethernet.device->reset(0);
  ethernet.select(0);
  EXPECT_EQ(ethernet.read16(MemoryInformation), 0x0505);
}

TEST(MacAddresses, AreReadFromAnyUsualText) {
  const struct {
    const char* text;
    const char* address;
  } cases[] = {{"01:23:45:67:89:ab", "01:23:45:67:89:ab"},
               {"01-23-45-67-89-AB", "01:23:45:67:89:ab"},
               {"0123456789ab", "01:23:45:67:89:ab"},
               {"a:b", "0a:0b:ff:ff:ff:ff"},
               {"", "ff:ff:ff:ff:ff:ff"},
               {"Auto", "0a:00:00:ff:ff:ff"}};
  for (const auto& [text, expected] : cases) {
    MacAddress address;
    address.fill(0xFF);
    readMacAddress(text, address);
    EXPECT_EQ(toText(address), expected) << text;
  }
  MacAddress random{};
  readMacAddress("auto", random);
  EXPECT_EQ(random[0] & 3, 2);
}

}  // namespace
