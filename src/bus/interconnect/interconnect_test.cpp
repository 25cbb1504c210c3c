#include <gtest/gtest.h>

#include "bus/bus_slave.h"
#include "bus/interconnect/attribution_unit.h"
#include "bus/interconnect/bus_decoder.h"
#include "bus/interconnect/bus_mapper.h"
#include "bus/interconnect/exclusive_monitor.h"
#include "bus/masters/transaction_generator.h"

namespace tq {
namespace {

/// A master in front of a decoder or a mapper, and three memories that contain their own numbers.
struct InterconnectTest : testing::Test {
  void build(const kt::ComponentType& type) {
    middle = type.instantiate("middle");
    master->lookupPort("tqbus_m")->connectTo(*middle->lookupPort("tqbus_s"));
    masterControl.connectTo(*master->lookupPort("control"));
    bus.reset(masterControl.createTransactionGenerator());
    for (uint32_t i = 0; i < 3; ++i) {
      memories[i] = BusSlave::type().instantiate("memory" + std::to_string(i));
      BusSlaveControl control;
      control.connectTo(*memories[i]->lookupPort("control"));
      control.setAccess(0, ~uint64_t{0}, accessType::ReadWrite, accessMode::Memory);
      control.setFillPattern(i, i);
    }
  }
  /// The number of the memory that answers, or -1.
  int target(uint64_t address) {
    uint32_t value;
    return bus->read32(address, value) ? static_cast<int>(value) : -1;
  }

  std::unique_ptr<kt::WroughtComponent> master = BusMaster::type().instantiate("master"), middle, memories[3];
  TransactionMasterControl masterControl;
  std::unique_ptr<TransactionGenerator> bus;
};

TEST_F(InterconnectTest, DecoderTakesTheNewestRange) {
  build(BusDecoder::type());
  auto& map = dynamic_cast<AddressMapControl&>(*middle->lookupPort("tqbus_m_range"));
  auto add = [&](uint64_t first, uint64_t last, int memory) {
    kt::Port* port = map.mapRange(first, last, 0, 0);
    port->connectTo(*memories[memory]->lookupPort("tqbus_s"));
    return port;
  };
  EXPECT_EQ(target(0x1000), -1);
  kt::Port* first = add(0x0000, 0xFFFF, 0);
  EXPECT_EQ(first->getName(), "tqbus_m_range[0..ffff]");
  EXPECT_EQ(target(0x1000), 0);
  add(0x1000, 0x2FFF, 1);
  kt::Port* newest = add(0x2000, 0x2FFF, 2);
  EXPECT_EQ(target(0x0000), 0);
  EXPECT_EQ(target(0x1000), 1);
  EXPECT_EQ(target(0x2000), 2);
  map.unmapRange(newest);
  EXPECT_EQ(target(0x2000), 1);

  EXPECT_EQ(target(~uint64_t{3}), -1);
  map.mapDefault()->connectTo(*memories[2]->lookupPort("tqbus_s"));
  EXPECT_EQ(target(0x10000), 2);
  EXPECT_EQ(target(~uint64_t{3}), 2) << "up to the last byte of the address space";
  map.unmapRange(first);
  EXPECT_EQ(target(0x1000), 1);
  EXPECT_EQ(target(0x0000), 2);
  map.mapRange(0, 0x7FF, 0x800, 0xFFF)->connectTo(*memories[1]->lookupPort("tqbus_s"));
  EXPECT_EQ(target(0x10), 1) << "though the memory's page begins before address 0";
  EXPECT_EQ(map.mapRange(5, 4, 0, 0), nullptr);
}

TEST_F(InterconnectTest, EachAccessToAnUnconnectedRangeFails) {
  build(TQBusExclusiveMonitor::type());  // it is on the route of every write
  auto decoder = BusDecoder::type().instantiate("decoder");
  middle->lookupPort("tqbus_m")->connectTo(*decoder->lookupPort("tqbus_s"));
  dynamic_cast<AddressMapControl&>(*decoder->lookupPort("tqbus_m_range")).mapRange(0, 0xFFF, 0, 0);
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(bus->write32(0, 1));
  testing::internal::GetCapturedStdout();
  const std::string errors = testing::internal::GetCapturedStderr();
  EXPECT_NE(errors.find("Call to undefined behaviour"), errors.npos);
}

TEST_F(InterconnectTest, MapperRoutesAsItsControllerSays) {
  build(TQBusMapper::router());
  for (int i : {0, 1, 2}) {
    middle->lookupPort("tqbus_m", i * 20)->connectTo(*memories[i]->lookupPort("tqbus_s"));
  }
  EXPECT_EQ(target(0), 0) << "without a controller, everything goes to the first output";
  TQBusMapperControl control;
  middle->lookupPort("control")->connectTo(control);
  uint32_t answer = 20;
  control.remap.addBinding([&](RemapRequest&) { return answer; });
  control.allBusMapChanging();
  EXPECT_EQ(target(0), 1);
  middle->init();  // from now on, it prints its messages
  testing::internal::CaptureStdout();
  for (auto [next, expected] : {std::pair{40u, 2}, {64u, -1}, {3u, -1}, {kBusError, -1}, {kReadAsZero, 0}}) {
    answer = next;
    control.allBusMapChanging();
    EXPECT_EQ(target(0), expected) << next;
  }
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: middle: accesses end in a bus error: nothing is connected to tqbus_m[3]\n");
}

TEST(CrossBar, TellsItsInputsApart) {
  const auto bar = TQBusMapper::crossBar().instantiate("bar");
  const auto master = BusMaster::type().instantiate("master"),
             memory = BusSlave::type().instantiate("memory");
  master->lookupPort("tqbus_m")->connectTo(*bar->lookupPort("tqbus_s", 3));
  bar->lookupPort("tqbus_m", 256)->connectTo(*memory->lookupPort("tqbus_s"));
  TransactionMasterControl masterControl;
  masterControl.connectTo(*master->lookupPort("control"));
  BusSlaveControl memoryControl;
  memoryControl.connectTo(*memory->lookupPort("control"));
  memoryControl.setAccess(0, ~uint64_t{0}, accessType::ReadWrite, accessMode::Memory);
  TQBusMapperControl control;
  bar->lookupPort("control")->connectTo(control);
  std::vector<uint32_t> inputs;
  control.remap.addBinding([&](RemapRequest& request) {
    inputs.push_back(request.input);
    return 256;
  });
  std::unique_ptr<TransactionGenerator> bus(masterControl.createTransactionGenerator());
  EXPECT_TRUE(bus->write32(0, 1));
  EXPECT_TRUE(bus->write32(4, 1));
  EXPECT_EQ(inputs, std::vector<uint32_t>{3});
  for (uint32_t input : {2, 3, 256}) control.sendAllBusMapChangingToUpstreamPort(input);
  EXPECT_TRUE(bus->write32(0, 1));
  EXPECT_EQ(inputs, (std::vector<uint32_t>{3, 3}));
}

TEST_F(InterconnectTest, AttributionUnitAnswersRegionsInBeatsOfAnyWidth) {
  build(IDAU::type());
  const AttributedRegion defined{
      .first = 0x1000, .last = 0x1FFF, .attributes = AttributedRegion::kValid | 7, .reserved = 3};
  EXPECT_TRUE(bus->writeBurst(0, &defined, 3, 4));
  for (int widthCode : {0, 2, 3, 4}) {
    AttributedRegion region;
    EXPECT_TRUE(bus->readBurst(0x1020, &region, widthCode, sizeof region >> widthCode));
    EXPECT_TRUE(region.isSecure()) << widthCode;
    EXPECT_EQ(region.last, 0x1FFFu) << widthCode;
    EXPECT_EQ(region.attributes, defined.attributes) << widthCode;
  }
}

}  // namespace
}  // namespace tq
