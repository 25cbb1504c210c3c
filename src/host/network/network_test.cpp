// Tests the virtual network from the target's side: the tests send and receive the controller's frames.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <linux/rtnetlink.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <deque>
#include <filesystem>
#include <future>
#include <random>

#include "foundations/socket_connection.h"
#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"
#include "framework/ports.h"
#include "host/network/host_bridge.h"
#include "host/network/stack.h"
#include "host/network/user_net.h"
#include "host/network/vep_tun.h"
#include "time/manual_scheduler.h"

namespace {

using namespace UserNetProxy;

constexpr Address kTarget = 0xAC143301, kGateway = 0xAC1433FE, kRemote = 0xCB007101;
const Address kHost = kt::hostAddress();
constexpr MacAddress kTargetMac{2, 4, 6, 8, 10, 12};
constexpr uint8_t kEveryone[6] = {255, 255, 255, 255, 255, 255};

std::string textOf(Bytes bytes) { return {bytes.begin(), bytes.end()}; }
Bytes bytesOf(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

struct Packet {
  Address source, destination;
  Protocol protocol;
  std::vector<uint8_t> payload;
};

struct Engine : kt::Component, kt::ManualSimulation {
  Engine() : Component("engine") { publishPeerPort("kumoExec", port); }
  Component* getSimulationEngine() override { return this; }
  kt::KUMOExecutionControlProtocolWroughtTool port;
};

struct NetworkTest : testing::Test {
  void SetUp() override {
    if (!kHost) GTEST_SKIP() << "this host has no network";
  }
  NetworkTest() {
    bridge = HostBridgeComponent::type().instantiate("top.bridge", &engine, {{"userNetworking", "1"}});
    eth.connectTo(*bridge->lookupPort("eth"));
    state.connectTo(*bridge->lookupPort("state"));
    eth.sendToMaster.addBinding(
        [this](kt::EthernetFrame* frame) { frames.emplace_back(frame->bytes.begin(), frame->bytes.end()); });
    bridge->configure({});
    bridge->init();
    state.setValue(1);
    state.setValue(2);
  }

  void send(Bytes frame) {
    kt::EthernetFrame sent{frame};
    if (direct) {
      direct->sendFrame(frame);
    } else {
      eth.sendToSlave(&sent);
    }
  }
  void send(uint16_t type, Bytes payload) {
    PacketBuffer frame;
    send(frame.append(kEveryone).append(kTargetMac).u16(type).append(payload));
  }
  static PacketBuffer ipv4(Address destination, Protocol protocol, Bytes payload, uint16_t fragment = 0,
                           uint8_t timeToLive = 64, Address source = kTarget) {
    PacketBuffer packet;
    packet.u16(0x4500).u16(static_cast<uint16_t>(20 + payload.size())).u16(7).u16(fragment);
    packet.u8(timeToLive).u8(static_cast<uint8_t>(protocol)).u16(0).u32(source).u32(destination);
    packet.setU16(10, internetChecksum(packet));
    return packet.append(payload);
  }
  void sendPacket(Address destination, Protocol protocol, Bytes payload) {
    send(0x0800, ipv4(destination, protocol, payload));
  }
  void introduce() {
    PacketBuffer request;
    request.u16(1).u16(0x0800).u16(0x0604).u16(1).append(kTargetMac).u32(kTarget).zeros(6).u32(kGateway);
    send(0x0806, request);
    EXPECT_EQ(nextFrame().size(), 42u);
  }
  /// Returns an empty frame if none arrives. Meanwhile, simulated time passes as fast as real time.
  std::vector<uint8_t> nextFrame(std::chrono::milliseconds patience = std::chrono::seconds(60)) {
    const auto arrives = [this] { return !frames.empty(); };
    constexpr std::chrono::milliseconds kStep{1};
    for (auto time = std::chrono::steady_clock::now(); patience.count() > 0; patience -= kStep) {
      if (kt::TaskQueue::instance().serveUntil(arrives, time += kStep)) break;
      engine.scheduler.advanceSeconds(1e-3);
    }
    if (frames.empty()) return {};
    std::vector<uint8_t> frame = std::move(frames.front());
    frames.pop_front();
    return frame;
  }
  Packet nextPacket() {
    const std::vector<uint8_t> frame = nextFrame();
    if (frame.size() < 34) return {};
    Cursor cursor(Bytes(frame).subspan(14 + 9));
    const auto protocol = static_cast<Protocol>(cursor.u8());
    cursor.u16();
    const Address source = cursor.u32(), destination = cursor.u32();
    return {source, destination, protocol, {frame.begin() + 34, frame.end()}};
  }
  bool isSilent() { return nextFrame(std::chrono::milliseconds(50)).empty(); }

  Engine engine;
  std::unique_ptr<kt::WroughtComponent> bridge;
  kt::VirtualEthernet eth;
  kt::ValueState_64 state;
  std::deque<std::vector<uint8_t>> frames;
  VEPBackend* direct = nullptr;  // instead of the bridge's own
};

PacketBuffer ping(std::string_view data) {
  PacketBuffer message;
  message.u8(8).u8(0).u16(0).u32(0x00120034).append(bytesOf(data));
  message.setU16(2, internetChecksum(message));
  return message;
}

PacketBuffer datagram(uint16_t from, uint16_t to, Bytes data) {
  PacketBuffer result;
  return result.u16(from).u16(to).u16(static_cast<uint16_t>(8 + data.size())).u16(0).append(data);
}

TEST_F(NetworkTest, ClaimsEveryAddressExceptTheTargets) {
  const auto ask = [this](Address wanted) {
    PacketBuffer request;
    request.u16(1).u16(0x0800).u16(0x0604).u16(1).append(kTargetMac).u32(kTarget).zeros(6).u32(wanted);
    send(0x0806, request);
  };
  ask(kTarget + 1);
  ask(0xAC1433FF);
  ask(kRemote);
  const std::vector<uint8_t> reply = nextFrame();
  PacketBuffer expected;
  const MacAddress ours{0x0A, 0x3C, 0x51, 0xEF, 0xFF, 0xFF};
  expected.append(kTargetMac).append(ours).u16(0x0806).u16(1).u16(0x0800).u16(0x0604).u16(2);
  expected.append(ours).u32(kRemote).append(kTargetMac).u32(kTarget);
  EXPECT_TRUE(std::ranges::equal(reply, Bytes(expected)));
}

TEST_F(NetworkTest, AnswersPingsAndReportsProblems) {
  introduce();
  sendPacket(kGateway, Protocol::ICMP, ping("ping"));
  Packet answer = nextPacket();
  EXPECT_EQ(answer.source, kGateway);
  EXPECT_EQ(answer.payload[0], 0);
  EXPECT_EQ(internetChecksum(answer.payload), 0);
  EXPECT_EQ(textOf(Bytes(answer.payload).subspan(8)), "ping");

  const struct {
    PacketBuffer packet;
    uint16_t problem;
  } cases[] = {{ipv4(kRemote, Protocol::ICMP, ping("x")), 0x0302},
               {ipv4(kRemote, Protocol{2}, {}), 0x0302},
               {ipv4(kRemote, Protocol::UDP, {}, 0, 0), 0x0B00}};
  for (const auto& [packet, problem] : cases) {
    send(0x0800, packet);
    answer = nextPacket();
    EXPECT_EQ(answer.source, kGateway);
    EXPECT_EQ(answer.payload[0] << 8 | answer.payload[1], problem);
    EXPECT_TRUE(std::ranges::equal(Bytes(answer.payload).subspan(8), Bytes(packet)));
  }
  PacketBuffer echoReply;
  send(0x0800, ipv4(kGateway, Protocol::ICMP, echoReply.zeros(8), 0, 0));
  EXPECT_TRUE(isSilent()) << "no message about a message";
}

TEST_F(NetworkTest, KeepsFewPacketsForATargetThatUsesManyAddresses) {
  constexpr uint32_t kClaims = 1000;
  for (uint32_t i = 0; i < kClaims; ++i) {
    send(0x0800, ipv4(kGateway, Protocol::ICMP, ping("?"), 0, 64, kRemote + i));
    ASSERT_EQ(nextFrame().size(), 42u) << "asks for the hardware address";
  }
  for (uint32_t i = 0; i <= kClaims; ++i) {
    PacketBuffer answer;  // the last one is a request
    answer.u16(1).u16(0x0800).u16(0x0604).u16(i < kClaims ? 2 : 1);
    send(0x0806, answer.append(kTargetMac).u32(kRemote + i).zeros(6).u32(kGateway));
  }
  uint32_t kept = 0;
  while (nextFrame().size() == 43) ++kept;  // answers to pings
  EXPECT_EQ(kept, 256u);
}

TEST_F(NetworkTest, CombinesFragmentsAndSendsThem) {
  introduce();
  const std::string data(4000 - 8, 'x');
  const PacketBuffer whole = ping(data);
  const Bytes bytes = whole;
  send(0x0800, ipv4(kGateway, Protocol::ICMP, bytes.subspan(2960), 370));
  send(0x0800, ipv4(kGateway, Protocol::ICMP, bytes.first(1480), 0x2000));
  send(0x0800, ipv4(kGateway, Protocol::ICMP, bytes.subspan(1400, 1600), 0x2000 | 175));
  size_t total = 0;
  for (const size_t size : {1480, 1480, 1040}) {
    const Packet part = nextPacket();
    EXPECT_EQ(part.payload.size(), size);
    total += part.payload.size();
  }
  EXPECT_EQ(total, 4000u);
}

/// The network of a host with two name servers. Only the host itself can reach the first one.
struct NetworkWithNameServer final : VEPBackend {
  using VEPBackend::VEPBackend;
  ~NetworkWithNameServer() override { stop(); }
  bool onFrame(Bytes frame) override {
    stack->ethernet.input(frame);
    return true;
  }
  void onStart() override {
    stack.emplace(loop(), scheduler, Subnet(), NameSettings{{0x7F000002, kHost}, {}}, "", 0,
                  [this](Bytes frame) { toTarget_.push(frame); });
  }
  kt::ManualScheduler scheduler;
  std::optional<Stack> stack;
};

std::vector<uint8_t> dhcpMessage(uint8_t type, Bytes options, uint8_t client = 12) {
  PacketBuffer message;
  message.u8(1).u16(0x0106).u8(0).u32(0x1234).zeros(20).append(Bytes(kTargetMac).first(5)).u8(client);
  message.zeros(202).u32(0x63825363).u8(53).u8(1).u8(type).append(options).u8(255);
  const PacketBuffer all = datagram(68, 67, message);
  return {Bytes(all).begin(), Bytes(all).end()};
}

TEST_F(NetworkTest, GivesTheTargetItsAddress) {
  NetworkWithNameServer network(*bridge,
                                [this](Bytes frame) { frames.emplace_back(frame.begin(), frame.end()); });
  network.start();
  direct = &network;
  const auto ask = [this](const std::vector<uint8_t>& message) {
    send(0x0800, ipv4(~0u, Protocol::UDP, message, 0, 64, 0));
    const Packet answer = nextPacket();
    const Address yours = answer.payload.size() < 250 ? 0 : Cursor(Bytes(answer.payload).subspan(24)).u32();
    return std::pair(yours, std::vector(answer.payload.begin() + 248, answer.payload.end()));
  };
  EXPECT_EQ(ask(dhcpMessage(1, {})).first, kTarget);
  const uint8_t wanted[] = {50, 4, 172, 20, 51, 1, 55, 4, 119, 3, 1, 99};
  const auto [address, options] = ask(dhcpMessage(3, wanted));
  EXPECT_EQ(address, kTarget);
  EXPECT_EQ(options, (std::vector<uint8_t>{53,  1, 5, 54,  4,   172, 20, 51, 254, 51,  4,  0,  1,   81,
                                           128, 1, 4, 255, 255, 255, 0,  3,  4,   172, 20, 51, 254, 255}));
  EXPECT_EQ(ask(dhcpMessage(1, {}, 13)).first, kTarget + 1) << "for another client";
  const uint8_t outside[] = {50, 4, 172, 20, 51, 200};
  EXPECT_EQ(ask(dhcpMessage(3, outside)).second[2], 6);
  EXPECT_EQ(ask(dhcpMessage(3, wanted, 13)).second[2], 6) << "the address is taken";
  const uint8_t otherServer[] = {54, 4, 10, 0, 0, 1};
  send(0x0800, ipv4(~0u, Protocol::UDP, dhcpMessage(3, otherServer)));
  EXPECT_TRUE(isSilent());
  direct = nullptr;
}

TEST(UserNet, UsesNoAddressOfATargetForNameServers) {
  kt::SocketLoop loop("network");
  const Subnet subnet{.network = 0x0A000000, .prefix = 29};
  kt::ManualScheduler scheduler;
  const Stack stack(loop, scheduler, subnet, {{1, 2, 3}, {}}, "", 0, {});
  EXPECT_EQ(stack.ipv4.nameServerAliases(), (std::vector<Address>{0x0A000006, 0x0A000004}));
  for (uint32_t i = 0; i < subnet.poolSize(); ++i) {
    EXPECT_EQ(stack.ipv4.classify(subnet.firstTarget() + i), Place::Target) << i;
  }
}

TEST_F(NetworkTest, RelaysDatagrams) {
  kt::FileDescriptor peer(socket(AF_INET, SOCK_DGRAM, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(peer.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(peer.get(), reinterpret_cast<sockaddr*>(&address), &size);
  const uint16_t port = ntohs(address.sin_port);

  for (const Address nowhere : {kGateway, Address{INADDR_LOOPBACK}, Address{INADDR_ANY}})
    sendPacket(nowhere, Protocol::UDP, datagram(1000, port, bytesOf("lost")));
  sendPacket(kHost, Protocol::UDP, datagram(1000, port, bytesOf("question")));
  char question[100];
  const ssize_t length =
      recvfrom(peer.get(), question, sizeof question, 0, reinterpret_cast<sockaddr*>(&address), &size);
  EXPECT_EQ(std::string(question, std::max<ssize_t>(length, 0)), "question");
  sendto(peer.get(), "answer", 6, 0, reinterpret_cast<sockaddr*>(&address), size);
  EXPECT_EQ(nextFrame().size(), 42u) << "first asks for the target's hardware address";
  introduce();
  const Packet answer = nextPacket();
  EXPECT_EQ(answer.source, kHost);
  EXPECT_EQ(IPv4::checksum(answer.source, answer.destination, Protocol::UDP, answer.payload), 0);
  Cursor cursor(answer.payload);
  EXPECT_EQ(cursor.u16(), port);
  EXPECT_EQ(cursor.u16(), 1000);
  EXPECT_EQ(textOf(cursor.rest().subspan(4)), "answer");

  // The host may take turns with the target.
  for (int i = 0; i < 3; ++i) sendto(peer.get(), "answer", i, 0, reinterpret_cast<sockaddr*>(&address), size);
  engine.port.callbackModeChangeRun();
  EXPECT_EQ(frames.size(), 3u) << "all that was sent before the turn, even without data";
  sendPacket(kHost, Protocol::UDP, datagram(1000, port, bytesOf("last")));
  engine.port.callbackModeChangeStop();
  EXPECT_EQ(recv(peer.get(), question, sizeof question, MSG_DONTWAIT), 4) << "before the turn ends";

  frames.clear();
  sendto(peer.get(), "answer", 6, 0, reinterpret_cast<sockaddr*>(&address), size);
  EXPECT_TRUE(isSilent()) << "while the target stands still";
  engine.port.callbackModeChangeRun();
  EXPECT_EQ(frames.size(), 1u);
}

/// A service of the host that sends each datagram back.
struct DatagramEcho {
  DatagramEcho(Address host, uint16_t port) {
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(host)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    isThere = bind(socket.get(), reinterpret_cast<sockaddr*>(&address), size) == 0;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
    this->port = ntohs(address.sin_port);
  }
  void serve() {
    char data[100];
    sockaddr_in peer{};
    socklen_t size = sizeof peer;
    const ssize_t count =
        recvfrom(socket.get(), data, sizeof data, 0, reinterpret_cast<sockaddr*>(&peer), &size);
    sendto(socket.get(), data, std::max<ssize_t>(count, 0), 0, reinterpret_cast<sockaddr*>(&peer), size);
  }

  kt::FileDescriptor socket{::socket(AF_INET, SOCK_DGRAM, 0)};
  bool isThere;
  uint16_t port;
};

TEST_F(NetworkTest, AnswersComeFromTheAddressThatTheTargetAsked) {
  DatagramEcho first(0x7F000002, 53), second(kHost, 53), other(kHost, 0);
  if (!first.isThere || !second.isThere) GTEST_SKIP() << "not allowed to listen on port 53, or it's taken";
  NetworkWithNameServer network(*bridge,
                                [this](Bytes frame) { frames.emplace_back(frame.begin(), frame.end()); });
  network.start();
  direct = &network;
  introduce();
  const struct {
    DatagramEcho& server;
    Address asked;
  } questions[] = {
      {other, kHost}, {first, kGateway}, {other, kHost}, {second, kGateway - 2}, {second, kHost}};
  for (const auto& [server, asked] : questions) {
    sendPacket(asked, Protocol::UDP, datagram(1000, server.port, bytesOf("?")));
    server.serve();
    EXPECT_EQ(nextPacket().source, asked);
  }
  direct = nullptr;
}

ptrdiff_t openFiles() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

TEST_F(NetworkTest, EndsTheLongestIdleFlowForANewOne) {
  introduce();
  DatagramEcho server(kHost, 0);
  const auto before = openFiles();
  for (uint16_t port = 1000; port < 1500; ++port) {
    sendPacket(kHost, Protocol::UDP, datagram(port, server.port, bytesOf("?")));
    server.serve();
    ASSERT_EQ(nextPacket().payload.size(), 9u) << port;
  }
  EXPECT_LE(openFiles(), before + 200);
}

/// The target's end of a connection. It ignores segments that aren't in order.
struct Connection {
  NetworkTest& network;
  Address remote;
  uint16_t port;
  uint16_t ownPort = 2000;
  uint32_t sequence = 1000;
  uint32_t next = 0;  // the sequence number that we expect
  uint16_t window = 8192;
  std::string received = {};
  uint8_t flags = 0;  // of the last segment
  uint16_t urgent = 0;

  void send(uint8_t flags, std::string_view data = {}) {
    PacketBuffer segment;
    segment.u16(ownPort).u16(port).u32(sequence).u32(next).u8(0x50).u8(flags).u16(window).u16(0).u16(urgent);
    segment.append(bytesOf(data));
    segment.setU16(16, IPv4::checksum(kTarget, remote, Protocol::TCP, segment));
    network.sendPacket(remote, Protocol::TCP, segment);
    sequence += static_cast<uint32_t>(data.size()) + ((flags & (Segment::SYN | Segment::FIN)) != 0);
  }
  /// Receives one segment. Returns false if none arrives.
  bool receive() {
    const Packet packet = network.nextPacket();
    if (packet.protocol != Protocol::TCP) return false;
    EXPECT_EQ(IPv4::checksum(packet.source, packet.destination, Protocol::TCP, packet.payload), 0);
    Cursor cursor(packet.payload);
    port = cursor.u16();
    ownPort = cursor.u16();
    const uint32_t start = cursor.u32();
    acknowledged = cursor.u32();
    const size_t header = 4 * (cursor.u8() >> 4);
    flags = cursor.u8();
    cursor.u32();
    urgent = cursor.u16();
    if (flags & Segment::RST) return true;
    const Bytes data = Bytes(packet.payload).subspan(header);
    if (flags & Segment::SYN) next = start + 1;
    if (start != next) return true;
    received += textOf(data);
    next += static_cast<uint32_t>(data.size()) + (flags & Segment::FIN ? 1 : 0);
    return true;
  }
  /// Sends this many bytes. Each segment waits until the previous one is confirmed.
  void sendConfirmed(size_t count) {
    for (size_t sent = 0; sent < count; sent += 8000) {
      send(Segment::ACK | Segment::PSH, std::string(8000, 'x'));
      while (acknowledged != sequence) ASSERT_TRUE(receive());
    }
  }
  void open() {
    send(Segment::SYN);
    EXPECT_TRUE(receive());
    EXPECT_EQ(flags, Segment::SYN | Segment::ACK);
    send(Segment::ACK);
  }
  uint32_t acknowledged = 0;
};

/// A server of the host that sends everything back, and ends a connection after "end".
struct EchoServer {
  kt::SocketLoop loop{"echo"};
  uint16_t port = loop.listen(0, 0, kHost, [](auto connection) {
    connection->onData = [self = connection.get()] {
      self->send(self->input);
      if (self->input.ends_with("end")) self->close();
      self->input.clear();
    };
  });
};

TEST_F(NetworkTest, ConnectsTheTargetWithServersOfTheHost) {
  introduce();
  EchoServer server;
  Connection connection{*this, kHost, server.port};
  connection.open();
  connection.send(Segment::ACK | Segment::PSH, "hello");
  while (connection.received != "hello") ASSERT_TRUE(connection.receive());
  connection.send(Segment::ACK, " in parts");  // without PSH, this is sent a little later
  while (connection.received != "hello in parts") ASSERT_TRUE(connection.receive());
  EXPECT_EQ(connection.acknowledged, connection.sequence);
  connection.sequence += 10;
  connection.send(Segment::ACK | Segment::PSH, "after a gap");
  while (connection.acknowledged != connection.sequence - 21) ASSERT_TRUE(connection.receive());
  connection.sequence -= 21;
  connection.send(Segment::ACK | Segment::PSH, "end");
  while (!(connection.flags & Segment::FIN)) ASSERT_TRUE(connection.receive());
  EXPECT_EQ(connection.received, "hello in partsend");
  connection.send(Segment::ACK | Segment::FIN);
  while (connection.acknowledged != connection.sequence) ASSERT_TRUE(connection.receive());

  Connection again{*this, kHost, server.port};
  again.open();
}

TEST_F(NetworkTest, AnswersWithoutWaitingForTheHostsThreads) {
  introduce();
  EchoServer server;
  for (uint16_t i = 0; i < 100; ++i) {
    Connection connection{*this, kHost, server.port, i};
    connection.send(Segment::SYN);
    kt::TaskQueue::instance().serve();
    ASSERT_EQ(frames.size(), 1u) << "otherwise, runs would differ";
    frames.clear();
  }
}

TEST_F(NetworkTest, ServersThatTakeTurnsFindEverythingAtTheStop) {
  introduce();
  kt::SocketLoop loop("server");
  std::promise<kt::FileDescriptor> accepted;
  const uint16_t port = loop.listen(kHost, 0, [&accepted](uint32_t, uint16_t, kt::FileDescriptor client) {
    accepted.set_value(std::move(client));
  });
  Connection connection{*this, kHost, port};
  connection.window = 500;
  connection.open();
  const kt::FileDescriptor server = accepted.get_future().get();
  char data[300];
  for (int turn = 1; turn <= 4; ++turn) {
    engine.port.callbackModeChangeRun();
    for (int i = 0; i < 50; ++i) connection.send(Segment::ACK | (i % 3 ? Segment::PSH : 0), "x");
    engine.port.callbackModeChangeStop();
    EXPECT_EQ(recv(server.get(), data, sizeof data, MSG_DONTWAIT | MSG_PEEK), 50 * turn);
  }
  recv(server.get(), data, sizeof data, 0);
  engine.port.callbackModeChangeRun();
  connection.send(Segment::RST);
  engine.port.callbackModeChangeStop();
  EXPECT_EQ(recv(server.get(), data, sizeof data, MSG_DONTWAIT), -1);
  EXPECT_EQ(errno, ECONNRESET) << "the end, too";
}

TEST_F(NetworkTest, LetsTheHostWaitUntilTheTargetHasRoom) {
  introduce();
  kt::SocketLoop loop("server");
  std::string all;
  for (int i = 0; i < 40'000; ++i) all += std::to_string(i % 10000 + 10000);
  const uint16_t port = loop.listen(0, 0, kHost, [&all](auto connection) {
    connection->send(all);
    connection->close();
  });
  Connection connection{*this, kHost, port};
  connection.window = 500;
  connection.open();
  bool closed = false;
  while (!(connection.flags & Segment::FIN)) {
    const size_t before = connection.received.size();
    ASSERT_TRUE(connection.receive()) << before;
    ASSERT_LE(connection.received.size() - before, 536u);
    if (!closed && connection.received.size() > 100'000) {
      closed = true;
      connection.window = 0;
      connection.send(Segment::ACK);
      ASSERT_TRUE(connection.receive());
      connection.window = 8000;
    }
    connection.send(Segment::ACK);
  }
  EXPECT_TRUE(connection.received == all);
}

TEST_F(NetworkTest, EndsWhenTheTargetHasRoomForIt) {
  introduce();
  kt::SocketLoop loop("server");
  const uint16_t port = loop.listen(0, 0, kHost, [](auto connection) {
    connection->send("last");
    connection->close();
  });
  Connection connection{*this, kHost, port};
  connection.window = 4;
  connection.open();
  while (connection.received != "last") ASSERT_TRUE(connection.receive());
  EXPECT_TRUE(isSilent()) << "the target would ignore the end, and get it again only 3 s later";
  connection.window = 0;
  connection.send(Segment::ACK);
  ASSERT_TRUE(connection.receive());
  EXPECT_TRUE(connection.flags & Segment::FIN) << "asks again and again whether there is room";
}

TEST_F(NetworkTest, BuffersNoMoreForTheTargetThanItsWindow) {
  introduce();
  kt::SocketLoop loop("server");
  std::promise<std::shared_ptr<kt::SocketConnection>> accepted;
  const uint16_t port = loop.listen(0, 0, kHost, [&accepted](auto connection) {
    connection->send(std::string(4'000'000, 'x'));
    accepted.set_value(connection);
  });
  Connection connection{*this, kHost, port};
  connection.open();
  while (connection.received.empty()) ASSERT_TRUE(connection.receive());
  nextFrame(std::chrono::milliseconds(200));
  const auto server = accepted.get_future().get();
  // The server's own socket has its own buffer. The rest of the data is in our buffers.
  int ownBuffer = 0;
  socklen_t size = sizeof ownBuffer;
  getsockopt(server->descriptor(), SOL_SOCKET, SO_SNDBUF, &ownBuffer, &size);
  EXPECT_LT(4'000'000 - server->unsentBytes(), ownBuffer + 80'000u);
  loop.stop(std::chrono::milliseconds(0));
}

/// A slow server, whose socket has only a small buffer.
struct SlowServer {
  SlowServer() {
    const int buffer = 1;
    setsockopt(listener.get(), SOL_SOCKET, SO_RCVBUF, &buffer, sizeof buffer);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(kHost)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(listener.get(), reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(listener.get(), 1), 0);
    getsockname(listener.get(), reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }
  /// Returns how many bytes arrive until the connection ends.
  size_t receiveAll() {
    const kt::FileDescriptor client(accept(listener.get(), nullptr, nullptr));
    size_t received = 0;
    char block[4096];
    ssize_t count;
    while ((count = recv(client.get(), block, sizeof block, 0)) > 0) received += count;
    wasReset = count < 0;
    return received;
  }

  bool wasReset = false;
  kt::FileDescriptor listener{socket(AF_INET, SOCK_STREAM, 0)};
  uint16_t port;
};

TEST_F(NetworkTest, LosesNothingThatItHasConfirmed) {
  introduce();
  constexpr size_t kAll = 32'000;
  for (const bool closes : {true, false}) {
    SlowServer server;
    Connection connection{*this, kHost, server.port};
    connection.open();
    connection.sendConfirmed(kAll);
    if (closes) {
      connection.send(Segment::ACK | Segment::FIN);
      ASSERT_TRUE(connection.receive());
      EXPECT_EQ(connection.acknowledged, connection.sequence - 1) << "the host doesn't have everything";
      connection.send(Segment::ACK);
      EXPECT_TRUE(isSilent()) << "otherwise, two ends could confirm each other's confirmations forever";
      auto received = std::async(std::launch::async, [&server] { return server.receiveAll(); });
      while (!(connection.flags & Segment::FIN)) ASSERT_TRUE(connection.receive());
      EXPECT_EQ(received.get(), kAll);
      EXPECT_EQ(connection.acknowledged, connection.sequence);
    } else {
      const auto end = std::async(std::launch::async, [this] { bridge->terminate(); });
      EXPECT_EQ(server.receiveAll(), kAll);
    }
    EXPECT_EQ(server.wasReset, !closes) << "only the target can say that this is everything";
  }
}

TEST_F(NetworkTest, RestartsWithoutWaitingForAServerThatReadsNothing) {
  introduce();
  SlowServer server;
  Connection connection{*this, kHost, server.port};
  connection.open();
  connection.sendConfirmed(32'000);
  const auto start = std::chrono::steady_clock::now();
  for (const uint64_t value : {1, 2}) state.setValue(value);  // as a reset of the board does
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
}

TEST_F(NetworkTest, ConfirmsEverySecondSegmentAtOnce) {
  UserNet network(*bridge, [this](Bytes frame) { frames.emplace_back(frame.begin(), frame.end()); },
                  engine.scheduler, {"172.20.51.0/24", "", "tcp.dack=100000"});
  network.start();
  direct = &network;
  introduce();
  SlowServer server;
  Connection connection{*this, kHost, server.port};
  connection.open();
  for (int i = 0; i < 2; ++i) connection.send(Segment::ACK, "x");
  ASSERT_TRUE(connection.receive());
  EXPECT_EQ(connection.acknowledged, connection.sequence);
  direct = nullptr;
}

TEST_F(NetworkTest, KeepsTheTargetsTime) {
  introduce();
  SlowServer server;
  Connection connection{*this, kHost, server.port};
  connection.send(Segment::SYN);
  ASSERT_TRUE(connection.receive());
  std::vector<int> repeated;  // in which seconds, since the target doesn't answer
  for (int second = 1; second <= 1000; ++second) {
    engine.scheduler.advanceSeconds(1);
    kt::TaskQueue::instance().serve();
    if (!frames.empty()) repeated.push_back(second);
    frames.clear();
  }
  EXPECT_EQ(repeated, (std::vector{3, 9, 21, 45, 93, 189}));
}

TEST_F(NetworkTest, RefusesConnectionsToPortsWithoutAServer) {
  introduce();
  uint16_t freePort;
  {
    EchoServer server;
    freePort = server.port;
  }
  kt::SocketLoop loop("server");
  const uint16_t ownPort = loop.listen(0, 0, kt::SocketLoop::Reach::ThisHost, [](auto) {});
  const std::pair<Address, uint16_t> places[] = {
      {kHost, freePort}, {kGateway, 80}, {INADDR_LOOPBACK, ownPort}, {INADDR_ANY, ownPort}};
  for (const auto& [remote, port] : places) {
    Connection connection{*this, remote, port};
    connection.send(Segment::SYN);
    ASSERT_TRUE(connection.receive());
    EXPECT_EQ(connection.flags, Segment::RST | Segment::ACK);
    EXPECT_EQ(connection.acknowledged, connection.sequence);
  }
  Connection unknown{*this, kHost, 80};
  unknown.send(Segment::RST);
  unknown.window = 1;
  EXPECT_TRUE(isSilent());
}

TEST_F(NetworkTest, ForwardsAPortOfTheHostToTheTarget) {
  UserNet network(*bridge, [this](Bytes frame) { frames.emplace_back(frame.begin(), frame.end()); },
                  engine.scheduler, {"172.20.51.0/24", "127.0.0.1:0=80", ""});
  network.start();
  direct = &network;
  introduce();
  const std::string ports = network.actualPorts();
  ASSERT_TRUE(ports.ends_with("=80")) << ports;
  kt::SocketTestClient client(static_cast<uint16_t>(std::stoi(ports)));
  EXPECT_EQ(nextFrame().size(), 42u) << "first tells the target where to send its answers";
  Connection connection{*this, kGateway - 1, 0};
  ASSERT_TRUE(connection.receive());
  EXPECT_EQ(connection.flags, Segment::SYN);
  EXPECT_EQ(connection.ownPort, 80);
  connection.send(Segment::SYN | Segment::ACK);
  ASSERT_TRUE(connection.receive());
  connection.send(Segment::ACK | Segment::PSH, "welcome");
  EXPECT_EQ(client.receive(7), "welcome");
  for (int i = 0; i < 2; ++i) {
    client.send("?");
    while (connection.received != "?") ASSERT_TRUE(connection.receive());
    int unconfirmed = -1;
    EXPECT_EQ(ioctl(client.descriptor(), SIOCOUTQ, &unconfirmed), 0);
    EXPECT_EQ(unconfirmed, 0) << "the client's host would hold back another piece";
    connection.received.clear();
    connection.send(Segment::ACK | Segment::PSH, "!");
    EXPECT_EQ(client.receive(1), "!");
  }
  connection.urgent = 2;
  connection.send(Segment::ACK | Segment::PSH | Segment::URG, "a!b");
  EXPECT_EQ(client.receive(1), "a");
  char urgent = 0;
  EXPECT_EQ(recv(client.descriptor(), &urgent, 1, MSG_OOB), 1);
  EXPECT_EQ(urgent, '!');
  EXPECT_EQ(client.receive(1), "b");
  ::send(client.descriptor(), "stop!", 5, MSG_OOB);
  while (connection.received != "stop!") ASSERT_TRUE(connection.receive());
  EXPECT_EQ(connection.flags & Segment::URG, Segment::URG);
  EXPECT_EQ(connection.urgent, 1);
  connection.send(Segment::RST);
  EXPECT_EQ(recv(client.descriptor(), &urgent, 1, 0), -1);
  EXPECT_EQ(errno, ECONNRESET) << "the data aren't complete";
  direct = nullptr;
}

TEST_F(NetworkTest, ClientsThatComeTogetherAllReachATargetThatHasntSentAnything) {
  UserNet network(*bridge, [this](Bytes frame) { frames.emplace_back(frame.begin(), frame.end()); },
                  engine.scheduler, {"172.20.51.0/24", "127.0.0.1:0=80", ""});
  network.start();
  direct = &network;
  const auto port = static_cast<uint16_t>(std::stoi(network.actualPorts()));
  kt::SocketTestClient first(port), second(port);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(nextFrame().size(), 42u) << "asks for the target's hardware address";
  introduce();
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(isSilent()) << "the target would be asked again after 3 s";
  direct = nullptr;
}

TEST_F(NetworkTest, KeepsFewClientsWaitingForATargetThatDoesNotAnswer) {
  UserNet network(*bridge, [](Bytes) {}, engine.scheduler, {"172.20.51.0/24", "127.0.0.1:0=80", ""});
  network.start();
  const auto port = static_cast<uint16_t>(std::stoi(network.actualPorts()));
  const auto before = openFiles();
  for (int i = 1; i <= 600; ++i) {
    kt::SocketTestClient client(port);
    if (i % 50 == 0) network.resume();  // serves them
  }
  EXPECT_EQ(openFiles(), before + 500);
}

TEST_F(NetworkTest, SaysWhichPortsItCantForward) {
  testing::internal::CaptureStdout();
  UserNet network(*bridge, {}, engine.scheduler,
                  {"172.20.51.0/24", "70000=22,,8022=x:80,203.0.113.1:80=80", ""});
  network.start();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: bridge: Unable to parse IP & Port specification '70000'\n"
            "WARNING: bridge: Unable to find '=' in port specification ''\n"
            "WARNING: bridge: Unable to parse IP & Port specification 'x:80'\n"
            "WARNING: bridge: Unable to bind to '203.0.113.1:80': Cannot assign requested address\n");
}

TEST_F(NetworkTest, LeavesWorkToTheControllerThatOffersIt) {
  const auto set = [this](uint64_t number, uint64_t value) {
    state.setValue(number);
    state.setValue(value);
  };
  set(2, 0x15);
  state.setValue(2);
  EXPECT_EQ(state.getValue(), 5u);
  set(1, 2);  // restarts the network
  introduce();
  EchoServer server;
  Connection connection{*this, kHost, server.port};
  connection.send(Segment::SYN);
  const Packet answer = nextPacket();
  ASSERT_EQ(answer.payload.size(), 28u);
  EXPECT_EQ(answer.payload[24 + 2], 3) << "the shift of the window";
}

TEST(UserNet, ReadsItsSettings) {
  const struct {
    const char* text;
    const char* expected;  // network, prefix
  } subnets[] = {{"192.168.7.77/24", "c0a80700/24"},
                 {"10.1/16", "0a010000/16"},
                 {"10/8", "0a000000/8"},
                 {"10.0.0.0/0", "0a000000/24"},
                 {"10.0.0.0/31", "0a000000/29"},
                 {"300.1.2.3/24", "2c010200/24"},
                 {"192.168.0.0", "none"},
                 {"", "none"}};
  for (const auto& [text, expected] : subnets) {
    const auto subnet = UserNet::parseSubnet(text);
    char found[32] = "none";
    if (subnet) std::snprintf(found, sizeof found, "%08x/%d", subnet->network, subnet->prefix);
    EXPECT_STREQ(found, expected) << text;
  }
  const NameSettings names = UserNet::parseNameSettings(
      "# hosts\ndomain old\nnameserver 10.0.0.1\nnameserver ::1\nnameserver 10.0.0.2 # second\nsearch a.b c\n");
  EXPECT_EQ(names.servers, (std::vector<Address>{0x0A000001, 0x0A000002}));
  EXPECT_EQ(names.searchList, (std::vector<std::string>{"a.b", "c"}));

  const auto domains = encodeDomains({"a.example.com", "b.example.com", std::string(64, 'x') + ".com"});
  EXPECT_EQ(textOf(domains), std::string("\1a\7example\3com\0\1b\xC0\2", 19));

  const TCPOptions options =
      TCPOptions::parse(" TCP.DACK = Off , tcp.recv_buffer=64K, tcp.send_buffer:1, other");
  EXPECT_EQ(options.acknowledgeDelay, 0u);
  EXPECT_EQ(options.receiveBuffer, 65536u);
  EXPECT_EQ(options.sendBuffer, 256u);
  EXPECT_EQ(TCPOptions::parse("tcp.recv_buffer=4g").receiveBuffer, 32768u) << "more than 32 bits";
  EXPECT_EQ(TCPOptions::parse("tcp.recv_buffer=64x").receiveBuffer, 256u);
}

/// A TAP device in the test's own network namespace, which the host doesn't notice. This needs privileges.
struct TapDevice {
  TapDevice() {
    if (unshare(CLONE_NEWNET) == 0) make();
  }
  ~TapDevice() { setns(ownNetwork.get(), CLONE_NEWNET); }

  void make() {
    const kt::FileDescriptor maker(open("/dev/net/tun", O_RDWR));
    ifreq request{};
    std::strcpy(request.ifr_name, "tap0");
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    if (ioctl(maker.get(), TUNSETIFF, &request) || ioctl(maker.get(), TUNSETPERSIST, 1)) return;
    const sockaddr_ll address{
        .sll_family = AF_PACKET, .sll_protocol = htons(kType), .sll_ifindex = int(if_nametoindex("tap0"))};
    wire = kt::FileDescriptor(socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, htons(kType)));
    turn(IFF_UP);
    isThere = bind(wire.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  }

  void turn(short upOrDown) {
    ifreq request{};
    std::strcpy(request.ifr_name, "tap0");
    request.ifr_flags = upOrDown;
    ioctl(wire.get(), SIOCSIFFLAGS, &request);
  }

  void remove() {
    const struct {
      nlmsghdr header;
      ifinfomsg device;
    } request{{.nlmsg_len = sizeof request, .nlmsg_type = RTM_DELLINK, .nlmsg_flags = NLM_F_REQUEST},
              {.ifi_index = int(if_nametoindex("tap0"))}};
    const kt::FileDescriptor kernel(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE));
    ::send(kernel.get(), &request, sizeof request, 0);
  }

  static constexpr uint16_t kType = 0x88B5;  // for experiments
  const kt::FileDescriptor ownNetwork{open("/proc/thread-self/ns/net", O_RDONLY)};
  kt::FileDescriptor wire;
  bool isThere = false;
};

TEST_F(NetworkTest, PassesFramesToATapDevice) {
  const auto receive = [this](Bytes frame) {
    if (frame[12] == TapDevice::kType >> 8) frames.emplace_back(frame.begin(), frame.end());
  };
  TapDevice tap;
  if (!tap.isThere) GTEST_SKIP() << "not allowed to make a TAP device";
  VEPTun backend(*bridge, receive, "tap0");
  ASSERT_TRUE(backend.open());
  backend.start();
  backend.setOffload(2);
  EXPECT_EQ(backend.offload(), 0u) << "a TAP device has no such settings";
  direct = &backend;
  send(TapDevice::kType, bytesOf("to the host"));
  char frame[100];
  const ssize_t size = recv(tap.wire.get(), frame, sizeof frame, 0);
  ASSERT_EQ(size, 14 + 11);
  EXPECT_EQ(std::string(frame + 14, 11), "to the host");
  std::strcpy(frame + 14, "to the target");
  const auto arrives = [&] {
    std::vector<uint8_t> received;
    // The host takes a moment to see that the device is in use.
    for (int i = 0; i < 100 && received.empty(); ++i) {
      ::send(tap.wire.get(), frame, 14 + 13, 0);
      received = nextFrame(std::chrono::milliseconds(50));
    }
    return textOf(received).ends_with("to the target");
  };
  EXPECT_TRUE(arrives());
  tap.remove();
  tap.make();
  EXPECT_TRUE(arrives()) << "through the device that has replaced the first one";

  tap.turn(0);
  testing::internal::CaptureStdout();
  send(TapDevice::kType, bytesOf("lost"));
  send(TapDevice::kType, bytesOf("lost, too"));
  EXPECT_EQ(
      testing::internal::GetCapturedStdout(),
      "WARNING: bridge: Frames are lost, because TAP 'tap0' is down; 'ip link set tap0 up' starts it\n");
  direct = nullptr;
}

TEST_F(NetworkTest, SaysWhichTapDeviceIsMissing) {
  testing::internal::CaptureStdout();
  VEPTun backend(*bridge, {}, "tap99");
  EXPECT_FALSE(backend.open());
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "ERROR: bridge: Failed to open TAP at tap99, Error=19 (No such device)\n");
}

TEST_F(NetworkTest, SurvivesAnyFrame) {
  introduce();
  std::minstd_rand random(1);
  EchoServer server;
  const std::vector<uint8_t> dhcp = dhcpMessage(3, {});
  for (int i = 0; i < 20'000; ++i) {
    std::vector<uint8_t> payload;
    Protocol protocol = Protocol::UDP;
    if (i % 3 == 0) {
      payload = dhcp;
    } else {
      payload.resize(random() % 100);
      std::ranges::generate(payload, [&] { return static_cast<uint8_t>(random() >> 8); });
      protocol = i % 3 == 1 ? Protocol::TCP : Protocol::ICMP;
    }
    for (int changes = random() % 4; changes > 0 && !payload.empty(); --changes) {
      payload[random() % payload.size()] = static_cast<uint8_t>(random() >> 8);
    }
    if (protocol == Protocol::ICMP && payload.size() > 4) {
      payload[0] = random() % 2 ? 3 : 8;
      payload[2] = payload[3] = 0;
      const uint16_t sum = internetChecksum(payload);
      payload[2] = static_cast<uint8_t>(sum >> 8);
      payload[3] = static_cast<uint8_t>(sum);
    }
    if (protocol == Protocol::TCP && payload.size() > 20) {
      payload[0] = 0, payload[1] %= 16;  // few connections get many segments each
      payload[2] = static_cast<uint8_t>(server.port >> 8);
      payload[3] = static_cast<uint8_t>(server.port);
      payload[12] = static_cast<uint8_t>(random() % 3 ? 0x60 : payload[12]);
      payload[16] = payload[17] = 0;
      const uint16_t sum = IPv4::checksum(kTarget, kHost, protocol, payload);
      payload[16] = static_cast<uint8_t>(sum >> 8);
      payload[17] = static_cast<uint8_t>(sum);
    }
    const uint16_t fragment = random() % 8 ? 0 : static_cast<uint16_t>(random() >> 4);
    const PacketBuffer packet =
        ipv4(protocol == Protocol::TCP ? kHost : kGateway, protocol, payload, fragment);
    std::vector<uint8_t> frame(Bytes(packet).begin(), Bytes(packet).end());
    if (random() % 16 == 0) frame.resize(random() % frame.size());
    send(random() % 16 ? 0x0800 : 0x0806, frame);
    if (i % 100 == 0) kt::TaskQueue::instance().serve();
  }
  frames.clear();
  Packet answer;
  do {  // a network that is still busy may drop a ping
    sendPacket(kGateway, Protocol::ICMP, ping("still there"));
    answer = nextPacket();
  } while (!answer.payload.empty() && !textOf(answer.payload).ends_with("still there"));
  EXPECT_FALSE(answer.payload.empty());
}

}  // namespace
