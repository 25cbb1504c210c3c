#include "debug/kumo/server.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <random>
#include <thread>

#include "components/view/kumo_base.h"
#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"

namespace kumo {
namespace {

using namespace eslapi;
using std::chrono::steady_clock;

/// A simulation with one target. `story` records what debuggers do to it.
struct Board final : KUMOSimulation, KUMOBroker {
  Board() {
    cpu.AddMemorySpace({.name = "ram",
                        .maxAddress = 0xFFFF,
                        .blocks = {{.name = "ram",
                                    .size = 6,
                                    .read =
                                        [this](uint64_t address, uint8_t* data, size_t size, uint32_t, bool) {
                                          return memory.copy(reinterpret_cast<char*>(data), size, address);
                                        }}},
                        .isProgramMemory = true});
  }
  KUInterface* ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) override {
    return answerAs<KUMOSimulation, KUMOBroker>(this, name, minRevision, actualRevision);
  }
  void Release(bool shutdown) override { story += shutdown ? "shutdown " : "left "; }
  void AddCallbackObject(KUMOSimulationCallback* callback) override { listener = callback; }
  void RemoveCallbackObject(KUMOSimulationCallback*) override { listener = nullptr; }
  KUMOReturn_t GetTargetInfos(uint32_t start, uint32_t desired, KUMOTargetInfo_t* infos,
                              uint32_t* actual) override {
    return copyPage(1, start, desired, actual, infos, [](size_t, auto& info) {
      info.targetName = "Core";
      info.instanceName = "cpu0";
    });
  }
  KUMO* GetTarget(uint32_t) override { return &cpu; }
  void Release() override {}
  KUMOReturn_t GetSimulationFactories(uint32_t, uint32_t, uint32_t*, KUMOSimulationFactory**) override {
    return KUMO_STATUS_CmdNotSupported;
  }
  KUMOReturn_t GetSimulationInfos(uint32_t, uint32_t, KUMOSimulationInfo_t*, uint32_t*) override {
    return KUMO_STATUS_OK;
  }
  KUMOSimulation* SelectSimulation(uint32_t, KUMOErrorCallback* callback, KUMOSimulationCallback*) override {
    errors = callback;
    story += "selected ";
    return this;
  }

  std::string memory = "abcdef";
  kt::KUMOBase cpu;
  KUMOSimulationCallback* listener = nullptr;
  KUMOErrorCallback* errors = nullptr;
  std::string story;
};

/// The calls and callbacks that the tests use, by their numbers in the tables of calls.
enum Number : uint32_t {
  Heartbeat = 3,
  AddCallback = 4,
  RemoveCallback = 5,
  Bypass = 6,
  Stop = 18,
  ReadMemory = 25,
  NotifyInput = 107,
  GetPC = 115,
  ShutDown = 161,
  SelectSimulation = 163,
  GetTargetInfos = 164,
  Instantiate = 171,
};

/// The first words are a PacketKind and the number of a call or callback.
PacketWriter packet(std::initializer_list<uint32_t> words, uint32_t version = kFirstVersion) {
  PacketWriter packet(version);
  for (const uint32_t word : words) packet.put(word);
  return packet;
}

/// A debugger on a thread of its own, or on the simulation's, which then serves the queue while it waits.
class Debugger {
 public:
  explicit Debugger(uint16_t port, const std::string& target = {}) : client_(port) {
    channel = receive().substr(4);
    if (target.empty()) return;
    EXPECT_EQ(ask(packet({AttachPacket}).text(target)), packet({AttachPacket, 0}).all());
  }

  void send(const PacketWriter& packet) { client_.send(frame(packet.all())); }
  void sendBytes(std::string_view bytes) { client_.send(bytes); }
  void endSending() { shutdown(client_.descriptor(), SHUT_WR); }
  /// Returns an empty text if the connection has ended.
  std::string receive() {
    auto& tasks = kt::TaskQueue::instance();
    while (tasks.isSimulationThread() && !hasInput())
      tasks.serveUntil([] { return false; }, steady_clock::now() + std::chrono::milliseconds(1));
    const std::string length = client_.receive(4);
    return length.size() < 4 ? "" : client_.receive(PacketReader(length, kFirstVersion).get());
  }
  std::string ask(const PacketWriter& packet) {
    send(packet);
    return receive();
  }
  bool hasInput() {
    pollfd input{client_.descriptor(), POLLIN, 0};
    return poll(&input, 1, 0) != 0;
  }

  std::string channel;

 private:
  kt::SocketTestClient client_;
};

struct KUMOServer : testing::Test {
  KUMOServer() { kt::TaskQueue::instance().open(); }

  Board board;
  std::optional<Server> server{std::in_place, board, board};
  const uint16_t port = server->listen("localhost", 7000, 7999);
};

TEST_F(KUMOServer, LeadsDebuggersToTheirTarget) {
  Debugger first(port), second(port);
  EXPECT_EQ(first.channel + second.channel, packet({1, 2}).all());
  EXPECT_EQ(first.ask(packet({CallPacket, Heartbeat})), packet({CallPacket, Heartbeat, 0}).all());
  EXPECT_EQ(first.ask(packet({CallPacket, 7})), packet({CallPacket, 7, 2}).all()) << "no such request";
  first.send(packet({AttachPacket}).text("cpu1"));
  EXPECT_EQ(first.ask(packet({AttachPacket}).text("cpu0")), packet({AttachPacket, 0}).all())
      << "a second try after a wrong name";
  EXPECT_EQ(first.ask(packet({CallPacket, 101})), packet({CallPacket, 101, 2}).all()) << "no such call";
}

TEST_F(KUMOServer, AnswersADebuggerThatHasStoppedSending) {
  Debugger debugger(port, "cpu0");
  debugger.send(packet({CallPacket, Stop}));
  debugger.endSending();
  EXPECT_EQ(debugger.receive(), packet({CallPacket, Stop, KUMO_STATUS_CmdNotSupported}).all());
  EXPECT_EQ(debugger.receive(), "");
}

TEST_F(KUMOServer, AnswersCallsThatThrow) {
  board.cpu.AddMemorySpace(
      {.name = "broken",
       .maxAddress = 0xFFFF,
       .blocks = {{.name = "broken", .size = 6, .read = [](auto...) -> size_t { throw "anything"; }}}});
  Debugger debugger(port, "cpu0");
  EXPECT_EQ(debugger.ask(packet({CallPacket, ReadMemory, 0, 1, 2, 3, 1, 0})),
            packet({CallPacket, ReadMemory, KUMO_STATUS_GeneralError}).all());
}

TEST_F(KUMOServer, SpeaksEachDebuggersVersion) {
  Debugger old(port, "cpu0"), newer(port, "cpu0"), newest(port, "cpu0");
  const auto announce = [](const std::string& version) {
    return packet({CallPacket, Bypass, 64}).text("PRVO_VERSION " + version).put(uint32_t{0});
  };
  EXPECT_EQ(old.ask(announce("2.0")), packet({CallPacket, Bypass, 0}).all());
  EXPECT_EQ(newer.ask(announce("6.0")), packet({CallPacket, Bypass, 0}).all());
  EXPECT_EQ(newest.ask(announce("7.1")), packet({CallPacket, Bypass, 0}).all());
  EXPECT_EQ(old.ask(packet({CallPacket, GetPC})), packet({CallPacket, GetPC, 0}).all());
  EXPECT_EQ(newer.ask(packet({CallPacket, GetPC})), packet({CallPacket, GetPC, 0, 0}).all());
  EXPECT_EQ(newest.ask(packet({TaggedPacket, 17, CallPacket, GetPC})),
            packet({TaggedPacket, 17, CallPacket, GetPC, 0, 0}).all())
      << "with its number";
}

TEST_F(KUMOServer, ServesADebuggerThatItWaitsFor) {
  Debugger debugger(port, "cpu0");
  EXPECT_EQ(debugger.ask(packet({CallPacket, AddCallback}).bytes(std::string(14, '\1'))),
            packet({CallPacket, AddCallback, 0}).all());
  std::jthread other([&] {
    EXPECT_EQ(debugger.receive(), packet({CallbackPacket, KUMO_CB_AppliOutput, 1, 2}).bytes("hi").all());
    EXPECT_EQ(debugger.ask(packet({CallPacket, ReadMemory, 0, 0, 2, 3, 1, 0})),
              packet({CallPacket, ReadMemory, 3}).bytes("cde").put(0).all());
    debugger.send(packet({AnswerPacket, KUMO_CB_AppliOutput, 2}));
  });
  uint32_t taken = 0;
  board.cpu.callbacks.appliOutput(1, 2, &taken, "hi");
  EXPECT_EQ(taken, 2u);
}

TEST_F(KUMOServer, WaitsForADebuggerThatReadsSlowly) {
  constexpr int kCount = 80;
  const std::string text((1 << 20) - 1, '.');
  Debugger debugger(port, "cpu0");
  debugger.ask(packet({CallPacket, AddCallback}).bytes(std::string(14, '\1')));
  std::jthread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    for (int i = 0; i < kCount; ++i) EXPECT_EQ(debugger.receive().size(), text.size() + 9);
  });
  for (int i = 0; i < kCount; ++i) board.cpu.callbacks.doString(text.c_str());
}

TEST_F(KUMOServer, AsksForInputAsTheProgramNeedsIt) {
  std::optional<Debugger> debugger(std::in_place, port, "cpu0");
  debugger->ask(packet({CallPacket, Bypass, 64}).text("AcceptsAppliInput:T").put(uint32_t{0}));
  debugger->ask(packet({CallPacket, AddCallback}).bytes(std::string(14, '\0')));
  std::jthread other([&] {
    EXPECT_EQ(debugger->receive(), packet({CallbackPacket, KUMO_CB_AppliInput, 0, 1}).all());
    debugger->send(packet({AnswerPacket, KUMO_CB_AppliInput, 0}));
    EXPECT_EQ(debugger->ask(packet({CallPacket, NotifyInput, kNone})),
              packet({CallPacket, NotifyInput, 0}).all())
        << "the user has typed";
    EXPECT_EQ(debugger->receive(), packet({CallbackPacket, KUMO_CB_AppliInput, 0, 1}).all());
    debugger->send(packet({AnswerPacket, KUMO_CB_AppliInput, 3}).bytes("yes"));
    debugger->receive();
    debugger.reset();
  });
  std::string typed;
  uint32_t count = 0;
  for (char character; typed.size() < 3; typed.append(&character, count))
    board.cpu.callbacks.appliInput(0, 1, &count, &character);
  EXPECT_EQ(typed, "yes");
  char character;
  count = kNone;
  board.cpu.callbacks.appliInput(0, 1, &count, &character);
  EXPECT_EQ(count, kNone) << "the debugger has left, and somebody else has to be asked";
}

TEST_F(KUMOServer, AsksForInputNoLongerThanTheProgramNeedsIt) {
  Debugger debugger(port, "cpu0");
  debugger.ask(packet({CallPacket, Bypass, 64}).text("AcceptsAppliInput:T").put(uint32_t{0}));
  debugger.ask(packet({CallPacket, AddCallback}).bytes(std::string(14, '\0')));
  bool isReset = false;
  std::jthread other([&] {
    EXPECT_EQ(debugger.receive(), packet({CallbackPacket, KUMO_CB_AppliInput, 0, 1}).all());
    debugger.send(packet({AnswerPacket, KUMO_CB_AppliInput, 0}));
    kt::TaskQueue::instance().post([&] { isReset = true; });
  });
  const kt::TaskQueue::AnswerWait wait([&] { return isReset; });
  char character;
  uint32_t count = kNone;
  board.cpu.callbacks.appliInput(0, 1, &count, &character);
  EXPECT_EQ(count, kNone);
}

TEST_F(KUMOServer, CountsWhoHasSelectedTheSimulation) {
  std::optional<Debugger> debugger(std::in_place, port, "_BROKER_CHANNEL_");
  Debugger wrong(port, "cpu0");
  const PacketWriter select = packet({CallPacket, SelectSimulation, 0, 1, 2}).bytes("\1\1\1");
  EXPECT_EQ(wrong.ask(select), packet({CallPacket, SelectSimulation, 0}).all());
  EXPECT_EQ(wrong.ask(packet({CallPacket, GetTargetInfos, 0, 0, 1})),
            packet({CallPacket, GetTargetInfos, 1, 0}).all());
  EXPECT_NE(debugger->ask(select), packet({CallPacket, SelectSimulation, 0}).all());
  EXPECT_TRUE(debugger->ask(packet({CallPacket, GetTargetInfos, 1, 0, 5}))
                  .starts_with(packet({CallPacket, GetTargetInfos, 0, 1}).all()));
  board.listener->simShutdown();
  EXPECT_EQ(debugger->receive(), packet({CallbackPacket, SimulationShutdown, 2}).all());
  debugger->ask(packet({CallPacket, RemoveCallback}));
  board.listener->simMessage("Nobody hears this");
  board.errors->Error(1, 2, 3, "Nor this");
  EXPECT_EQ(debugger->ask(packet({CallPacket, NotifyInput, 0})),
            packet({CallPacket, NotifyInput, KUMO_STATUS_CmdNotSupported}).all());
  debugger.reset();
  kt::TaskQueue::instance().serveUntil([&] { return board.story == "selected left "; },
                                       steady_clock::now() + std::chrono::seconds(10));
  EXPECT_EQ(board.story, "selected left ");
  EXPECT_FALSE(board.listener);
}

TEST_F(KUMOServer, LetsDebuggersShareTheSimulation) {
  Debugger first(port, "_BROKER_CHANNEL_"), second(port, "_BROKER_CHANNEL_");
  first.ask(packet({CallPacket, SelectSimulation, 0, 1, 2}).bytes("\1\1\1"));
  EXPECT_EQ(second.ask(packet({CallPacket, Instantiate, 0, 3, 4}).bytes("\1\1\1")),
            packet({CallPacket, Instantiate, 1}).all());
  for (const uint32_t shutdown : {0, 0, 1}) second.send(packet({CallPacket, ShutDown, shutdown}));
  second.ask(packet({CallPacket, Stop}));
  EXPECT_EQ(board.story, "selected left shutdown ") << "one selection is released once";
  board.listener->simShutdown();
  EXPECT_EQ(first.receive(), packet({CallbackPacket, SimulationShutdown, 2}).all());
  EXPECT_EQ(second.receive(), packet({CallbackPacket, SimulationShutdown, 4}).all())
      << "also the one that has asked for the end";
}

TEST_F(KUMOServer, TellsEachDebuggerOnceThatTheSimulationHasEnded) {
  Debugger debugger(port, "cpu0");
  debugger.ask(packet({CallPacket, AddCallback}).bytes(std::string(14, '\0')));
  server.reset();
  EXPECT_EQ(debugger.receive(), packet({CallbackPacket, KUMO_CB_KillInterface}).all());
  EXPECT_EQ(debugger.receive(), "");
}

/// Whatever one debugger sends, the others must be served.
TEST_F(KUMOServer, SurvivesNonsense) {
  Debugger good(port, "cpu0");
  std::mt19937 random;
  for (uint32_t call = 0; call < 174; ++call) {
    Debugger bad(port, call % 8 ? "cpu0" : "_BROKER_CHANNEL_");
    for (const uint32_t version : {2, 6, 7}) {
      bad.ask(
          packet({CallPacket, Bypass, 64}).text("PRVO_VERSION " + std::to_string(version)).put(uint32_t{0}));
      bad.send(packet({CallPacket, call}));
      bad.send(packet({CallPacket, call, kNone, kNone, kNone, kNone, kNone, kNone}));
      PacketWriter noise = packet({CallPacket, call});
      for (int i = 0; i < 40; ++i) noise.put(random() % 3 ? random() % 4 : static_cast<uint32_t>(random()));
      bad.send(noise);
    }
    EXPECT_EQ(good.ask(packet({CallPacket, Stop})),
              packet({CallPacket, Stop, KUMO_STATUS_CmdNotSupported}).all())
        << "after call " << call;
  }
  Debugger endless(port);
  endless.sendBytes("\xFF\xFF\xFF\xFFxxxx");
  EXPECT_EQ(endless.receive(), "") << "a frame of 4 GiB";
  EXPECT_EQ(good.ask(packet({CallPacket, Stop})),
            packet({CallPacket, Stop, KUMO_STATUS_CmdNotSupported}).all());
}

}  // namespace
}  // namespace kumo
