#include "peripherals/spi/qs417_ssp.h"

#include <vector>

#include "components/view/interface.h"
#include "peripherals/device_bench.h"

namespace {

constexpr uint32_t kData = 0x08, kStatus = 0x0C, kMask = 0x14, kRaw = 0x18, kMasked = 0x1C, kClear = 0x20;

struct Ssp : testing::Test, DeviceBench {
  Ssp() : DeviceBench(QS417_SSP_KALU2::type()) {
    line.setValue.addBinding([this](uint32_t value) { sent.push_back(value); });
    port<kt::Value>("txd").connectTo(line);
    start();
  }
  void receive(uint32_t count) {
    for (uint32_t i = 1; i <= count; ++i) port<kt::Value>("rxd").setValue(i);
  }

  kt::Value line;
  std::vector<uint32_t> sent;
};

TEST_F(Ssp, SendsAtOnceAndKeepsWhatItReceives) {
  EXPECT_EQ(read(kRaw), 8u);
  for (const uint32_t value : {0x70u, 0x00u, 0x12345u}) write(kData, value);
  EXPECT_EQ(sent, (std::vector<uint32_t>{0x70, 0x00, 0x2345}));
  EXPECT_EQ(read(kStatus), 7u);
  EXPECT_EQ(read(kData), 0u);
  EXPECT_EQ(read(kStatus), 3u) << "drivers empty the receiver before they begin";
  EXPECT_EQ(read(kStatus), 7u);
  read(kData);
  write(kData, 0);
  EXPECT_EQ(read(kStatus), 7u);
  receive(8);
  EXPECT_EQ(read(kStatus), 15u);
  for (uint32_t i = 1; i <= 8; ++i) EXPECT_EQ(read(kData), i);
  EXPECT_EQ(read(kData), 0u);
  write(0x10, 0x1FF);
  EXPECT_EQ(read(0x10), 0xFEu);
}

TEST_F(Ssp, ShowsDebuggersItsStatusWithoutChangingIt) {
  kt::KUMOMap views;
  device->populateKUMOMap(views, "");
  eslapi::KUMORegValue_t status{.regNumber = 3};
  uint32_t value = 0, count = 0;
  read(kData);
  eslapi::obtain<eslapi::KUMO>(views["device"])->KUMORegRead(1, &status, &count, false);
  EXPECT_EQ(status.bytes[0], 3);
  EXPECT_TRUE(bus->read32(kStatus, value, true));
  EXPECT_EQ(value, 3u);
  EXPECT_EQ(read(kStatus), 3u) << "software hasn't read it yet";
}

TEST_F(Ssp, InterruptsUntilTheCauseIsGone) {
  SignalProbe any(port<kt::Signal>("intr")), overrun(port<kt::Signal>("rorintr")),
      received(port<kt::Signal>("rxintr"));
  write(kMask, 5);
  receive(3);
  EXPECT_EQ(any.changes, "");
  receive(6);
  EXPECT_EQ(read(kMasked), 5u);
  write(kClear, 1);
  EXPECT_EQ(overrun.changes, "+-");
  EXPECT_TRUE(any.isActive);
  for (int i = 0; i < 5; ++i) read(kData);
  EXPECT_EQ(received.changes, "+-");
  EXPECT_EQ(any.changes, "+-");
}

TEST_F(Ssp, ReportsAccessesToUnknownAddresses) {
  testing::internal::CaptureStdout();
  EXPECT_EQ(read(0x40), 0u);
  write(0x44, 1);
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("device: Access(read) Error: Invalid address 0x40"), std::string::npos) << output;
  EXPECT_NE(output.find("device: Access(write) Error: Invalid address 0x44"), std::string::npos) << output;
}

}  // namespace
