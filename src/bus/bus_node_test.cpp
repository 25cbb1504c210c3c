#include "bus/bus_node.h"

#include <gtest/gtest.h>

#include "bus/test_board.h"
#include "time/manual_scheduler.h"

namespace tq {
namespace {

/// Two decoders, a gate and two memories, which each test wires as it likes.
struct BusTopologyTest : testing::Test {
  std::unique_ptr<kt::WroughtComponent> make(const kt::ComponentType& type, const char* name,
                                             kt::Params params = {}) {
    auto component = type.instantiate(std::string("board.") + name, &simulation, std::move(params));
    component->init();  // from now on, it prints its messages
    return component;
  }
  AddressMapControl& mapOf(kt::WroughtComponent& decoder) {
    return dynamic_cast<AddressMapControl&>(*decoder.lookupPort("tqbus_m_range"));
  }
  /// What the first reset prints.
  std::string reset() {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    master->reset(0);
    return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
  }
  Tx_Result read(uint64_t address) {
    uint32_t value;
    TransactionMasterControl control;
    control.connectTo(*master->lookupPort("control"));
    std::unique_ptr<TransactionGenerator> bus(control.createTransactionGenerator());
    bus->read32(address, value);
    return bus->lastResult();
  }

  kt::ManualSimulation simulation;
  std::unique_ptr<kt::WroughtComponent> master = make(BusMaster::type(), "cpu.master"),
                                        outer = make(BusDecoder::type(), "outer"),
                                        inner = make(BusDecoder::type(), "inner"),
                                        gate = make(test::TestGate::type(), "gate"),
                                        ram = make(BusSlave::type(), "ram.slave", {{"size", "0x10000"}}),
                                        other = make(BusSlave::type(), "other.slave");
};

TEST_F(BusTopologyTest, KnowsTheNeighboursOfEachNode) {
  master->lookupPort("tqbus_m")->connectTo(*outer->lookupPort("tqbus_s"));
  mapOf(*outer).mapRange(0x1000, 0x1FFF, 0, 0xFFF)->connectTo(*gate->lookupPort("tqbus_s"));
  mapOf(*outer).mapRange(0x2000, 0x2FFF, 0, 0xFFF)->connectTo(*ram->lookupPort("tqbus_s"));
  gate->lookupPort("tqbus_m")->connectTo(*ram->lookupPort("tqbus_s"));
  EXPECT_EQ(reset(), "");

  std::string text;
  for (const BusNode* node : BusTopology::of(&simulation)->nodes()) {
    text += node->nodeName() + ": " + node->details();
    for (const BusNode::Link* link : node->outgoing()) text += " -> " + link->target->shortNodeName();
    text += "\n";
  }
  EXPECT_EQ(text,
            "board.cpu:  -> outer\n"
            "board.outer: ports = 2 -> gate -> ram\n"
            "board.gate:  -> ram\n"
            "board.ram: size = 0x0000000000010000\n"
            "Link-0: Range = [0x0000000000000000, 0xffffffffffffffff]\n"
            "Link-1: Range = [0x0000000000002000, 0x0000000000002fff]\n");
}

TEST_F(BusTopologyTest, WarnsOnceOfALoopAndAnswersAccessesIntoItWithAnError) {
  for (const bool hasGate : {false, true}) {
    SCOPED_TRACE(hasGate);
    auto& target = hasGate ? gate : inner;
    master->lookupPort("tqbus_m")->connectTo(*outer->lookupPort("tqbus_s"));
    mapOf(*outer).mapRange(0, 0xFFFF, 0, 0xFFFF)->connectTo(*target->lookupPort("tqbus_s"));
    mapOf(*inner).mapRange(0, 0xFFFF, 0, 0xFFFF)->connectTo(*outer->lookupPort("tqbus_s"));
    if (hasGate) gate->lookupPort("tqbus_m")->connectTo(*inner->lookupPort("tqbus_s"));
    const std::string text = reset();
    if (!hasGate) {
      EXPECT_NE(text.find("Bus loop detected near component 'board.outer'\n"), text.npos) << text;
    }
    EXPECT_EQ(text.find("Bus loop", text.find("Bus loop") + 1), text.npos) << text;
    EXPECT_EQ(read(0x100), Tx_Result::SLVERR);
  }
}

TEST_F(BusTopologyTest, WarnsOfAPortWithTwoTargets) {
  master->lookupPort("tqbus_m")->connectTo(*ram->lookupPort("tqbus_s"));
  master->lookupPort("tqbus_m")->connectTo(*other->lookupPort("tqbus_s"));
  const std::string text = reset();
  EXPECT_NE(text.find("Illegal bus fan out detected master=board.cpu slave=board.ram node=board.other\n"),
            text.npos)
      << text;
}

TEST_F(BusTopologyTest, SuppressesMessagesByKind) {
  auto topology = BusTopology::of(&simulation);
  auto post = [&](BusTopology::Message kind) {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    topology->post(kind, "text\n");
    return testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
  };
  EXPECT_NE(post(BusTopology::Message::Warning).find("text"), std::string::npos);
  topology->suppressKind(BusTopology::Message::ExitRequest);
  EXPECT_NE(post(BusTopology::Message::ExitRequest).find("has been denied"), std::string::npos);
  topology->suppressKind(BusTopology::Message::Warning);
  EXPECT_EQ(post(BusTopology::Message::ExitRequest), "");
}

TEST_F(BusTopologyTest, RefusesWhatIsNotRoutedByItsAddress) {
  mapOf(*outer).mapDefault()->connectTo(*ram->lookupPort("tqbus_s"));
  Bus port;
  port.connectTo(*outer->lookupPort("tqbus_s"));
  TransactionAttributes attributes{.requestFlags = TransactionAttributes::kNotRoutedByAddress};
  DataTransferRecord record{.beats = 0, .attributes = &attributes};
  testing::internal::CaptureStdout();
  EXPECT_EQ(port.read({0, &record}), Tx_Result::SLVERR);
  EXPECT_NE(testing::internal::GetCapturedStdout().find("marked as not being routed"), std::string::npos);
}

}  // namespace
}  // namespace tq
