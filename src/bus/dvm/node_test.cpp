#include "bus/dvm/node.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "bus/dvm/device_port.h"
#include "bus/interconnect/bus_mapper.h"
#include "bus/test_board.h"

namespace tq {
namespace {

/// Records what it receives: the port's index and the message or the snoop.
struct Owner : DVMPortOwner {
  bool handleDVMMessage(uint32_t port, DVM::Message& message) override {
    heard.push_back(std::to_string(port) + " " + message.toText());
    return accepts;
  }
  void handleSnoopRequest(uint32_t port, KWO::SnoopRequest& request, bool debug) override {
    heard.push_back(std::to_string(port) + (debug ? " debug" : "") + " snoop");
    request.response |= KWO::SnoopRequest::kIsShared;
  }
  std::vector<std::string> take() { return std::exchange(heard, {}); }

  std::vector<std::string> heard;
  bool accepts = true;
};

using Heard = std::vector<std::string>;

Bus& busPort(kt::Component& component, const char* name) {
  return dynamic_cast<Bus&>(*component.lookupPort(name));
}

TEST(MaintenanceNetwork, ReachesAcrossDecodersAndGates) {
  auto board = test::TestBoard::create();
  Owner above, below;
  Bus& memory = busPort(*board->findChild("ram"), "tqbus_s");
  DVMPort master(busPort(*board->findChild("master"), "tqbus_m"), DVMPort::Side::Master, 35, above);
  DVMPort slave(memory, DVMPort::Side::Slave, 4, below);

  DVMPort(memory, DVMPort::Side::Slave, 5, below);  // destroyed at once, so nobody finds it

  DVM::Sync sync;
  EXPECT_TRUE(master.sendDVMMessage(sync)) << "it knows nobody yet";
  for (int searches = 0; searches < 2; ++searches) master.discoverDVMNodes();
  EXPECT_TRUE(master.sendDVMMessage(sync));
  EXPECT_EQ(below.take(), Heard{"4 sync"});
  DVMNode twoPorts("two ports");
  for (const uint32_t port : {0, 1}) twoPorts.searchDownstream(memory, port);
  twoPorts.sendDVMMessageDownstream(sync);
  EXPECT_EQ(below.take(), Heard{"4 sync"}) << "once, though both lead there";
  below.accepts = false;
  EXPECT_FALSE(master.sendDVMMessage(sync));

  testing::internal::CaptureStdout();
  slave.printDVMReachability();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "tqbusslave_t: ===================  port_index 4 : item 4 -> 1\n");
  EXPECT_TRUE(slave.sendDVMMessage(sync));
  EXPECT_EQ(above.take(), Heard{"35 sync"});

  KWO::SnoopRequest snoop;
  memory.kwoSnoopRequest(&snoop);
  memory.debugKWOSnoopRequest(&snoop);
  EXPECT_EQ(above.take(), (Heard{"35 snoop", "35 debug snoop"}));
  EXPECT_EQ(snoop.response, KWO::SnoopRequest::kIsShared);
}

/// A mapper between a master's port and a slave's, with the parameters that a test gives it.
struct MapperMessagesTest : testing::Test {
  void build(const std::string& messages, const std::string& snoops) {
    mapper = TQBusMapper::modifierx2().instantiate("top:mapper", nullptr,
                                                   {{"handling_of_dvm_messages_from_upstream", messages},
                                                    {"handling_of_dvm_messages_from_downstream", messages},
                                                    {"handling_of_upstream_snoop_requests", snoops}});
    mapper->lookupPort("control")->connectTo(control);
    above.connectTo(*mapper->lookupPort("tqbus_s"));
    mapper->lookupPort("tqbus_m", 1)->connectTo(below);
  }
  std::string print() {
    std::ostringstream out;
    control.printDVMNodes(out, "> ");
    return out.str();
  }

  Bus above, below;
  Owner masters, slaves;
  DVMPort master{above, DVMPort::Side::Master, 0, masters}, slave{below, DVMPort::Side::Slave, 0, slaves};
  TQBusMapperControl control;
  std::unique_ptr<kt::WroughtComponent> mapper;
  DVM::Hint hint;
  KWO::SnoopRequest snoop;
};

TEST_F(MapperMessagesTest, ForwardsThem) {
  build("forward", "forward");
  std::vector<DVMNodeRecord> up, down;
  EXPECT_FALSE(control.getDVMNodesCanSendTo(up, down));
  EXPECT_NE(print().find("Upstream nodes:-\n>     uninitialised\n"), std::string::npos);
  for (int resets = 0; resets < 2; ++resets) mapper->reset(0);
  EXPECT_TRUE(control.getDVMNodesCanSendTo(up, down));
  ASSERT_EQ(up.size(), 1u);
  ASSERT_EQ(down.size(), 1u);
  EXPECT_EQ(down[0].port, 1u);
  EXPECT_EQ(control.sendDVMMessage(down[0], &hint), DVM::error_response_t::ok);
  EXPECT_EQ(slaves.take(), Heard{"0 hint"});
  master.discoverDVMNodes();
  master.sendDVMMessage(hint);
  EXPECT_EQ(slaves.take(), Heard{"0 hint"});
}

TEST_F(MapperMessagesTest, EndsThem) {
  build("terminate", "terminate");
  master.discoverDVMNodes();
  slave.discoverDVMNodes();
  EXPECT_TRUE(master.sendDVMMessage(hint) && slave.sendDVMMessage(hint));
  EXPECT_TRUE(below.kwoSnoopRequest.isUnbound());
  EXPECT_TRUE(masters.take().empty() && slaves.take().empty());
}

TEST_F(MapperMessagesTest, LetsTheControllerHandleThem) {
  build("handle", "handle");
  EXPECT_EXIT(mapper->reset(0), testing::ExitedWithCode(1),
              "top.mapper: \\*\\*\\* ERROR detected on what is bound to the control port.\n"
              "The parameter handling_of_dvm_messages_from_downstream is set to pass\n");
  void* sender = nullptr;
  control.handleDownstreamDVMMessageFromUpstream.addBinding(
      [&](uint32_t arc, void* from, DVM::Message* message) {
        EXPECT_EQ(arc, 0u);
        sender = from;
        std::vector<DVMNodeRecord> up, down;
        control.getDVMNodesCanSendTo(up, down);
        return control.sendDVMMessage(down.at(0), message);
      });
  control.handleUpstreamDVMMessageFromDownstream.addBinding([&](uint32_t arc, void*, DVM::Message*) {
    EXPECT_EQ(arc, 1u);
    return DVM::error_response_t::error;
  });
  mapper->reset(0);
  master.discoverDVMNodes();
  slave.discoverDVMNodes();
  slaves.accepts = false;
  EXPECT_FALSE(master.sendDVMMessage(hint));
  EXPECT_EQ(slaves.take(), Heard{"0 hint"});
  EXPECT_FALSE(slave.sendDVMMessage(hint));
  EXPECT_TRUE(masters.take().empty());
  const std::string listing = print();
  EXPECT_TRUE(listing.starts_with(
      "top.mapper: dvm_from_upstream:handle dvm_from_downstream:handle upstream_snoop_handling:handle upstream_busmapchanged_handling:forward handleUpstreamDVMMessage:implemented handleDownstreamDVMMessage:implemented\n"
      "> Upstream nodes:-\n"
      ">     port:  0 id:4294967295 arc:"))
      << listing;
  std::ostringstream identity;
  identity << sender;
  EXPECT_NE(listing.find(identity.str() + " name:Unknown\n"), std::string::npos);

  control.handleSnoopRequest.addBinding([&](KWO::SnoopRequest* request, bool debug) {
    for (uint32_t input : {0, 1}) control.injectSnoopRequestOnUpstreamPort(input, request, !debug);
    control.injectSnoopRequest(request, debug);
  });
  below.kwoSnoopRequest(&snoop);
  EXPECT_EQ(masters.take(), (Heard{"0 debug snoop", "0 snoop"}));
}

TEST_F(MapperMessagesTest, RefusesModesThatItDoesNotKnow) {
  EXPECT_DEATH(
      {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        build("Forward", "handle");
      },
      "Parameter 'handling_of_dvm_messages_from_upstream' is an unknown value 'Forward'\n"
      "Parameter 'handling_of_dvm_messages_from_downstream' is an unknown value 'Forward'\n"
      "Allowed values are:-\n");
}

/// Two nodes that forward messages, each upstream of the other.
TEST(MaintenanceNetwork, EndsSearchesAndMessagesThatGoRoundInCircles) {
  DVMNode first("first"), second("second");
  Bus ports[2];
  first.answerUpstreamSearches(ports[0]);
  second.answerUpstreamSearches(ports[1]);
  first.searchUpstream(ports[1], 0);
  second.searchUpstream(ports[0], 0);
  DVM::Sync sync;
  testing::internal::CaptureStderr();
  EXPECT_EQ(first.sendDVMMessageToAll(sync), DVM::error_response_t::ok);
  const std::string report = testing::internal::GetCapturedStderr();
  EXPECT_TRUE(report.starts_with("Potential infinite loop involving nodes:-\n    0x")) << report;
  EXPECT_NE(report.find(" : second\n"), std::string::npos);

  std::ostringstream out;
  second.printDVMNode(out, "  ");
  EXPECT_EQ(out.str(),
            "  DVMNode : second\n"
            "      Upstream-nodes:-\n"
            "                                   first : 0x1 : id:4294967295\n"
            "      Downstream-nodes:-\n");

  // A component that starts another search whenever one reaches it.
  Bus port;
  port.discoverDownstreamChildDVMNodes.addBinding(
      [&](DVM::DownstreamVisitor*) { first.searchDownstream(port, 7); });
  testing::internal::CaptureStderr();
  first.searchDownstream(port, 7);
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("Potential infinite loop"));
}

}  // namespace
}  // namespace tq
