#include "framework/connector.h"

#include <gtest/gtest.h>

#include "framework/component.h"
#include "framework/ports.h"

namespace kt {
namespace {

TEST(Connector, RunsWhatItsRoleReaches) {
  std::string ran;
  auto says = [&ran](char c) { return [&ran, c](int n) { return ran += c, n; }; };
  SlaveConnector<int(int)> near, middle, far;
  near.addBinding(says('n'));
  far.addBinding(says('f'));
  ASSERT_TRUE(near.bind(middle) && middle.bind(far));
  EXPECT_EQ(near(7), 7);
  EXPECT_EQ(ran, "nf") << "own implementations come first";
  ran.clear(), middle(1);
  EXPECT_EQ(ran, "f") << "a slave behaviour is implemented along the connection";

  const Delegate late = far.addBinding(says('l'));
  ran.clear(), near(1);
  EXPECT_EQ(ran, "nfl") << "a change far away is seen by the next call";
  far.removeBinding(late);
  middle.setLocal(true);
  ran.clear(), near(1);
  EXPECT_EQ(ran, "n");

  MasterConnector<int(int)> source, target;
  source.addBinding(says('s'));
  EXPECT_FALSE(source.isCompatible(near));
  ASSERT_TRUE(source.bind(target));
  ran.clear(), target(1);
  EXPECT_EQ(ran, "s") << "a master behaviour is implemented against the connection";
  source.unbind(target);
  EXPECT_TRUE(target.isUnbound());
}

TEST(Connector, PeersAreOneNet) {
  int calls = 0;
  PeerConnector<void()> a, b, c;
  for (auto* peer : {&a, &b, &c}) peer->addBinding([&calls] { ++calls; });
  a.bind(b), b.bind(c);
  c();
  EXPECT_EQ(calls, 3);
  {
    PeerConnector<void()> passing;
    passing.bind(c);
    passing.addBinding([&calls] { calls += 10; });
    a();
    EXPECT_EQ(calls, 16);
  }
  a();
  EXPECT_EQ(calls, 19) << "a connector that is destroyed leaves its net";
  b.unbind(c);
  c();
  EXPECT_EQ(calls, 20);
}

TEST(Connector, KeepsTheStateOfAFunction) {
  SlaveConnector<size_t()> counter;
  counter.addBinding([calls = size_t{0}]() mutable { return ++calls; });
  counter();
  EXPECT_EQ(counter(), 2u);
}

TEST(Connector, AnImplementationMayChangeTheListThatRuns) {
  PeerConnector<void()> a, b;
  int calls = 0;
  a.bind(b);
  a.addBinding([&] { b.addBinding([&calls] { calls += 100; }), ++calls; });
  a.addBinding([&] { a.unbind(b), ++calls; });
  a();
  EXPECT_EQ(calls, 2);
}

TEST(Port, ConnectsBehavioursByName) {
  Signal source;
  StateSignal target;
  int events = 0;
  Signal::State last = Signal::State::Clear;
  target.portConnectionChanged().addBinding([&events] { ++events; });
  target.setValue.addBinding([&last](Signal::State state) { last = state; });
  source.connectTo(target);
  EXPECT_EQ(events, 1);
  source.drive(true);
  EXPECT_EQ(last, Signal::State::Set);
  source.disconnectFrom(target);
  EXPECT_EQ(events, 2);
  source.drive(false);
  EXPECT_EQ(last, Signal::State::Set);
}

TEST(Port, ReportsWhatDoesNotFit) {
  Component component("board:uart");
  Signal signal;
  ClockSignal clock;
  component.publishPeerPort("done", signal);
  component.publishPeerPort("clk_in", clock);
  testing::internal::CaptureStdout();
  EXPECT_FALSE(component.findPort("doen").connectTo(signal));
  EXPECT_FALSE(signal.connectTo(component.findPort("done2")));
  EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with(
      "findPort() failed for 'doen' in board.uart (kt::Component)\nPublished ports are:\n"
      "\t$control\tkt::KTControlProtocol\n\tclk_in\tkt::ClockSignal\n\tdone\tkt::Signal\n"));

  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  EXPECT_EQ(clock.rateInHz(), 0.0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "*** Call to undefined behaviour:\n");
  EXPECT_TRUE(
      testing::internal::GetCapturedStdout().starts_with("PeerConnector: board.uart.clk_in.rateInHz("));

  struct Other : Port {
    SlaveConnector<void()> setValue{this, "setValue"};
  } other;
  EXPECT_EXIT(
      {
        dup2(2, 1);
        signal.connectTo(other);
      },
      testing::ExitedWithCode(1),
      "Connecting 'setValue' from board.uart.done.setValue to \\(unpublished port\\).setValue : FAILED\n\n"
      "\\*\\*\\* ERROR: incompatible 'setValue' behavior in port protocols.\n");
}

TEST(Connector, PassesTheIdOfACall) {
  struct Protocol : Port {
    Protocol() : Port("ZURN::test.Counted") {}
    SlaveConnector<int(int)> twice{this, "twice"};
  } caller, callee;
  std::vector<uint64_t> ids;
  callee.twice.addBinding([](int value) { return 2 * value; });
  const Delegate counted = callee.twice.addCallIdBinding([&](const CallId& id, int) {
    EXPECT_EQ(id.connector, &caller.twice);
    ids.push_back(id.sequence);
    return 0;
  });
  caller.connectTo(callee);
  for (int i = 1; i <= 3; ++i) EXPECT_EQ(caller.twice(i), 2 * i);
  EXPECT_EQ(ids, (std::vector<uint64_t>{1, 2, 3}));
  std::ostringstream dump;
  caller.twice.dump(dump);
  EXPECT_NE(dump.str().find("1 normal behaviours\n1 call id behaviours"), std::string::npos) << dump.str();
  callee.twice.removeBinding(counted);
  EXPECT_EQ(caller.twice(4), 8);
  EXPECT_EQ(ids.size(), 3u);

  const std::unique_ptr<Port> copy = callee.clone();
  EXPECT_EQ(copy->getProtocolId(), "ZURN::test.Counted");
  ASSERT_TRUE(copy->isCompatible(callee));
  EXPECT_TRUE(copy->findBehaviour("twice")->isUnbound());
  auto& own = static_cast<SlaveConnector<int(int)>&>(*copy->findBehaviour("twice"));
  const Delegate otherwise = own.addDefaultBinding([](int) { return 7; });
  EXPECT_EQ(own(1), 7);
  own.removeDefaultBinding(otherwise);
  EXPECT_TRUE(own.isUnbound());
  EXPECT_EQ(Port("no name").getProtocolId(), "");
}

TEST(Component, WithdrawsWhatItPublished) {
  Component board("board");
  Component& uart = board.addChild(std::make_unique<Component>("board:uart"));
  struct Line : Port {
    Line() : Port("ZURN::kt.Signal") {}
  } lines[5], reset;
  for (const uint32_t index : {0, 1, 2, 3, 5}) uart.publishPeerPort("irq", index, lines[index % 5]);
  uart.publishPeerPort("reset", reset);
  std::ostringstream list;
  uart.printPorts(list);
  EXPECT_EQ(list.str(), "Ports:-\n" + std::string(4 + 29, ' ') + "irq[5, 3-0] : ZURN::kt.Signal\n" +
                            std::string(4 + 35, ' ') + "reset : ZURN::kt.Signal\n");
  uart.unpublishPortArray("irq", 4);
  EXPECT_EQ(uart.unpublishPort("reset"), &reset);
  EXPECT_FALSE(uart.unpublishPort(reset));
  EXPECT_EQ(uart.ports().size(), 1u);

  eslapi::KUInterfaceRegistry view("view");
  uart.registerKUMO("view", &view);
  EXPECT_EQ(uart.unregisterKUMO("view"), &view);
  EXPECT_EQ(uart.unregisterKUMO("view"), nullptr);

  testing::internal::CaptureStdout();
  uart.error() << "lost " << 3 << std::endl;
  uart.warning() << "unflushed";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "ERROR: uart: lost 3\n");
  const std::unique_ptr<Component> taken = board.removeControlClient(uart);
  EXPECT_EQ(taken.get(), &uart);
  EXPECT_TRUE(board.children().empty());

  using Chunks = std::vector<std::string_view>;
  EXPECT_EQ(cutIntoChunks("abcdefg", 3, true), (Chunks{"abc", "def", "g"}));
  EXPECT_EQ(cutIntoChunks("ab\n\ncd", 3, true), (Chunks{"ab", "", "cd"}));
  EXPECT_EQ(cutIntoChunks("ab\ncd", 3, false), (Chunks{"ab", "\ncd"}));
  EXPECT_EQ(cutIntoChunks("ab\ncd", 0, true), (Chunks{"ab\ncd"}));
}

TEST(Component, MessagesGoUpAndWaitUntilInit) {
  struct Uart : Component {
    explicit Uart(const char* name) : Component(name) { bufferMessages(); }
  };
  Component board("board");
  auto& uart = board.addChild(std::make_unique<Uart>("board:uart"));
  uart.printMessage(MessageLevel::Warning, "%d bytes lost", 3);
  std::string heard;
  KTControlProtocol engine;
  engine.message.addBinding(
      [&heard](const std::string& text, int level) { heard += text + std::to_string(level); });
  engine.connectTo(board.control());
  EXPECT_EQ(heard, "");
  engine.init();
  EXPECT_EQ(heard, "uart: 3 bytes lost0");

  testing::internal::CaptureStdout();
  Component alone("alone");
  alone.sendMessage("no one listens", MessageLevel::Info);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "INFO: no one listens\n");
  EXPECT_DEATH((dup2(2, 1), alone.sendMessage("burnt", MessageLevel::Fatal)), "FATAL ERROR: burnt");
}

}  // namespace
}  // namespace kt
