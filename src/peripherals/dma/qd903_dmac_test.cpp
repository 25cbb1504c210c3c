#include "peripherals/dma/qd903_dmac.h"

#include "bus/interconnect/bus_decoder.h"
#include "peripherals/device_bench.h"
#include "peripherals/memory/ram_device.h"

namespace {

constexpr uint32_t kRegisters = 0x10000;  // the memory is below; there is nothing above

/// A bus with a memory and the controller. The test uses the same bus as the controller.
const kt::ComponentType& board() {
  static const kt::ComponentType type{
      .name = "Board",
      .ports = {kt::ownPort<tq::Bus>("tqbus"), kt::ownPort<kt::ClockSignal>("clock")},
      .children = {{"dmac", QD903_DMAC::type()},
                   {"decoder", tq::BusDecoder::type()},
                   {"memory", RAMDevice::type(), {{"size", 0x10000}}}},
      .wires = {{"tqbus", "decoder.tqbus_s"},
                {"dmac.tqbus{0..1}_m", "decoder.tqbus_s"},
                {"clock", "dmac.clk_in"}},
      .addressRanges = {{"decoder", 0, 0xFFFF, "memory.tqbus"},
                        {"decoder", kRegisters, kRegisters + 0xFFF, "dmac.tqbus_s"}},
      .make = kt::make<kt::WroughtComponent>};
  return type;
}

// Fields of the channels' registers.
constexpr uint32_t kBytes = 0, kHalfwords = 1, kWords = 2;
constexpr uint32_t widths(uint32_t source, uint32_t destination) { return source << 18 | destination << 21; }
constexpr uint32_t bursts(uint32_t source, uint32_t destination) { return source << 12 | destination << 15; }
constexpr uint32_t kBothCount = 3 << 26, kInterrupt = 1u << 31, kToMaster1 = 1 << 25;
constexpr uint32_t kOn = 1, kErrorEnable = 1 << 14, kEndEnable = 1 << 15, kHalt = 1 << 18;
constexpr uint32_t flow(uint32_t code, uint32_t source = 0, uint32_t destination = 0) {
  return code << 11 | source << 1 | destination << 6;
}

struct Dma : DeviceBench {
  explicit Dma(kt::Params params = {}) : DeviceBench(board(), std::move(params)) {
    connectClock("clock", 1000);
    start();
    reg(0x30, 1);
    for (uint32_t i = 0; i < 64; ++i) write(0x1000 + 4 * i, source(i));
  }

  static uint32_t source(uint32_t word) { return 0x03020100 + 0x04040404 * word; }
  uint32_t reg(uint32_t offset) { return read(kRegisters + offset); }
  void reg(uint32_t offset, uint32_t value) { write(kRegisters + offset, value); }
  void begin(uint32_t channel, uint32_t from, uint32_t to, uint32_t control, uint32_t config,
             uint32_t next = 0) {
    const uint32_t words[] = {from, to, next, control, config | kOn};
    for (uint32_t i = 0; i < 5; ++i) reg(0x100 + 0x20 * channel + 4 * i, words[i]);
  }
  /// Requests a transfer, as a peripheral does.
  void request(uint32_t line, uint32_t kinds) { requestPort(line).request(kinds); }
  QD903_DMAC_DmaPortProtocol& requestPort(uint32_t line) {
    return dynamic_cast<QD903_DMAC_DmaPortProtocol&>(
        *device->lookupPort("dmac.dma_port[" + std::to_string(line) + "]"));
  }
};

/// The peripheral's end of a request line.
struct Peripheral : QD903_DMAC_DmaPortProtocol {
  Peripheral(Dma& dma, uint32_t line) {
    response.addBinding([this](uint32_t value) { responses.push_back(value); });
    connectTo(dma.requestPort(line));
  }
  std::vector<uint32_t> responses;
};

TEST(QD903_DMAC, CopiesMemoryInEveryWidthAndByteOrder) {
  struct Case {
    uint32_t control;
    uint32_t bigEndian;
    uint32_t first, second;  // words at the destination
  };
  for (const Case& c : {
           Case{2 | widths(kWords, kWords) | kBothCount, 0, 0x03020100, 0x07060504},
           Case{8 | widths(kBytes, kWords) | kBothCount | bursts(2, 0), 0, 0x03020100, 0x07060504},
           Case{2 | widths(kWords, kBytes) | kBothCount | bursts(1, 7), 0, 0x03020100, 0x07060504},
           Case{5 | widths(kBytes, kHalfwords) | kBothCount | bursts(1, 1), 0, 0x03020100, 0},
           Case{4 | widths(kHalfwords, kHalfwords) | 2 << 26, 0, 0x01000100, 0x01000100},  // from one address
           Case{2 | widths(kWords, kWords) | kBothCount | kToMaster1, 4, 0x00010203, 0x04050607},
           Case{8 | widths(kBytes, kBytes) | kBothCount | kToMaster1, 4, 0x00010203, 0x04050607},
           Case{4 | widths(kHalfwords, kHalfwords) | kBothCount | kToMaster1, 4, 0x00010203, 0x04050607},
           Case{2 | widths(kWords, kWords) | kBothCount, 2, 0x03020100, 0x07060504},  // swapped twice
       }) {
    Dma dma;
    dma.write(0x2000, 0);
    dma.write(0x2004, 0);
    dma.reg(0x30, 1 | c.bigEndian);
    dma.begin(3, 0x1000, 0x2000, c.control | kInterrupt, 0);
    dma.advance(100);
    EXPECT_EQ(dma.read(0x2000), c.first) << std::hex << c.control;
    EXPECT_EQ(dma.read(0x2004), c.second) << std::hex << c.control;
    EXPECT_EQ(dma.reg(0x14), 8u);
    EXPECT_EQ(dma.reg(0x1C), 0u) << "the channel has switched itself off";
  }
}

TEST(QD903_DMAC, MovesAnElementInATickAndKeepsItsDelay) {
  Dma dma({{"dmac.max_transfer", "4"}, {"dmac.activate_delay", "10"}});
  dma.write(0x2000, 0);
  dma.begin(0, 0x1000, 0x2000, 32 | widths(kWords, kWords) | kBothCount | bursts(1, 1) | kInterrupt, 0);
  dma.advance(9);
  EXPECT_EQ(dma.read(0x2000), 0u);
  dma.advance(40);
  EXPECT_EQ(dma.reg(0x1C), 1u);
  EXPECT_GT(dma.reg(0x104), 0x2020u) << "the destination's address follows the transfer";
  dma.advance(45);
  EXPECT_EQ(dma.reg(0x1C), 0u);
  EXPECT_EQ(dma.read(0x207C), Dma::source(31));
}

TEST(QD903_DMAC, InterruptsAsItsMasksSay) {
  Dma dma;
  SignalProbe end(dma.port<kt::Signal>("dmac.inttc")), error(dma.port<kt::Signal>("dmac.interr")),
      any(dma.port<kt::Signal>("dmac.intr"));
  const uint32_t control = 4 | widths(kWords, kWords) | kBothCount | kInterrupt;
  dma.begin(2, 0x1000, 0x2000, control, 0);
  EXPECT_EQ(dma.reg(0x14), 0u) << "the transfer starts after software has continued";
  dma.advance(25);
  EXPECT_EQ(dma.reg(0x14), 4u);
  EXPECT_EQ(any.changes, "");
  dma.reg(0x150, kEndEnable);
  EXPECT_EQ(dma.reg(0x00), 4u);
  dma.reg(0x08, 4);
  EXPECT_EQ(end.changes, "+-");
  EXPECT_EQ(any.changes, "+-");

  dma.begin(1, 0x1000, 0x20000, control, kErrorEnable);  // there is nothing at this address
  dma.advance(100);
  EXPECT_EQ(dma.reg(0x0C), 2u);
  EXPECT_EQ(dma.reg(0x1C), 0u);
  EXPECT_TRUE(error.isActive);
  dma.device->reset(0);
  EXPECT_EQ(error.changes, "+-");
  EXPECT_EQ(dma.reg(0x18) | dma.reg(0x30) | dma.reg(0x130), 0u);
}

TEST(QD903_DMAC, ServesPeripheralsAsTheyAsk) {
  struct Case {
    const char* what;
    uint32_t flow;
    uint32_t left;  // elements, if the DMA controller counts them
    uint32_t sourceRequest, destinationRequest;
    uint32_t lastRequest;  // sent later, on both lines
    uint32_t moved;        // words in total
    std::vector<uint32_t> sourceResponses, destinationResponses;
  };
  for (const Case& c : {
           Case{"to a peripheral", 1, 8, 0, 1, 0, 8, {}, {2, 3}},
           Case{"to a peripheral that asks for single elements only", 1, 8, 0, 2, 0, 0, {}, {}},
           Case{"from a peripheral", 2, 8, 1, 0, 0, 8, {2, 3}, {}},
           Case{"from a peripheral, one by one", 2, 2, 2, 0, 0, 2, {2, 3}, {}},
           Case{"between two", 3, 8, 1, 1, 0, 8, {2, 3}, {2, 3}},
           Case{"to one that ends it", 5, 0, 0, 0, 4, 4, {}, {3}},
           Case{"to one that ends it with a single element", 5, 0, 0, 0, 8, 1, {}, {3}},
           Case{"from one that ends it", 6, 0, 0, 0, 4, 4, {3}, {}},
           Case{"from one that ends it with a single element", 6, 0, 0, 0, 8, 1, {3}, {}},
           Case{"between two, the source ends it", 7, 0, 0, 1, 5, 4, {3}, {3}},
           Case{"between two, the destination ends it", 4, 0, 1, 0, 5, 4, {3}, {3}},
       }) {
    Dma dma({{"dmac.generate_clear", "1"}});
    Peripheral source(dma, 5), destination(dma, 9);
    for (uint32_t i = 0; i < 16; ++i) dma.write(0x2000 + 4 * i, 0);
    dma.request(5, c.sourceRequest);
    dma.request(9, c.destinationRequest);
    dma.begin(0, 0x1000, 0x2000, c.left | widths(kWords, kWords) | kBothCount | bursts(1, 1) | kInterrupt,
              flow(c.flow, 5, 9));
    dma.advance(100);
    if (c.lastRequest) {
      EXPECT_EQ(dma.reg(0x1C), 1u) << c.what;
      dma.request(5, c.lastRequest);
      dma.request(9, c.lastRequest);
      dma.advance(100);
    }
    for (uint32_t i = 0; i < 16; ++i) {
      EXPECT_EQ(dma.read(0x2000 + 4 * i), i < c.moved ? Dma::source(i) : 0) << c.what << ", word " << i;
    }
    EXPECT_EQ(dma.reg(0x14), c.moved ? 1u : 0u) << c.what;
    EXPECT_EQ(source.responses, c.sourceResponses) << c.what;
    EXPECT_EQ(destination.responses, c.destinationResponses) << c.what;
  }
}

TEST(QD903_DMAC, SoftwareCanMakeAPeripheralsRequest) {
  Dma dma;
  dma.begin(4, 0x1000, 0x2000, 4 | widths(kWords, kWords) | kBothCount, flow(2, 7));
  EXPECT_EQ(dma.reg(0x1C), 0x10u);
  dma.reg(0x20, 1 << 7);
  dma.advance(50);
  EXPECT_EQ(dma.read(0x200C), Dma::source(3));
  EXPECT_EQ(dma.reg(0x20), 0u) << "the request ends with the transfer";
  dma.request(7, 2);
  EXPECT_EQ(dma.reg(0x24), 1u << 7);
}

TEST(QD903_DMAC, FollowsALinkedList) {
  const uint32_t control = 3 | widths(kBytes, kHalfwords) | kBothCount;
  Dma dma;
  const uint32_t items[] = {0x1010, 0x2010, 0x3010, control, 0x1020, 0x2020, 0, control | kInterrupt};
  for (uint32_t i = 0; i < 8; ++i) dma.write(0x3000 + 4 * i, items[i]);
  for (const uint32_t place : {0x2000, 0x2010, 0x2020}) dma.write(place, 0);
  dma.begin(0, 0x1000, 0x2000, control, 0, 0x3000);
  dma.advance(100);
  EXPECT_EQ(dma.read(0x2000), Dma::source(0) & 0xFFFF);
  EXPECT_EQ(dma.read(0x2010), Dma::source(4) & 0xFFFF) << "the odd byte before it isn't part of this item";
  EXPECT_EQ(dma.read(0x2020), Dma::source(8) & 0xFFFF);
  EXPECT_EQ(dma.reg(0x14), 1u);

  for (const uint32_t config : {0u, kErrorEnable}) {
    dma.begin(1, 0x1000, 0x2000, control, config, 0x20000);
    dma.advance(100);
    EXPECT_EQ(dma.reg(0x1C), 0u);
    EXPECT_EQ(dma.reg(0x18), config ? 2u : 0u) << "an item that can't be read";
  }
}

TEST(QD903_DMAC, ServesTheLowestChannelFirstAndHalts) {
  Dma dma({{"dmac.max_transfer", "8"}});
  const uint32_t control = 32 | widths(kWords, kWords) | kBothCount | bursts(1, 1) | kInterrupt;
  dma.begin(3, 0x1000, 0x2000, control, 0);
  dma.begin(1, 0x1000, 0x3000, control, 0);
  while (!dma.reg(0x14)) dma.advance(1);
  EXPECT_EQ(dma.reg(0x14), 2u);
  dma.reg(0x170, kOn | kHalt);
  dma.advance(100);
  const uint32_t halted = dma.reg(0x164);
  EXPECT_EQ(halted - 0x2000, dma.reg(0x160) - 0x1000) << "what was read has been written";
  EXPECT_LT(halted, 0x2080u);
  EXPECT_EQ(dma.reg(0x170), kOn | kHalt);
  dma.reg(0x170, kOn);
  dma.advance(100);
  EXPECT_EQ(dma.reg(0x14), 10u);
  EXPECT_EQ(dma.read(0x207C), Dma::source(31));
}

TEST(QD903_DMAC, TakesTheNextTransferAsSoonAsOneHasEnded) {
  Dma dma({{"dmac.max_transfer", "4"}});
  for (uint32_t words = 1; words < 16; ++words) {
    dma.begin(0, 0x1000, 0x2000, words | widths(kWords, kWords) | kBothCount | kInterrupt, 0);
    for (int i = 0; i < 100 && !dma.reg(0x14); ++i) dma.advance(1);
    EXPECT_EQ(dma.reg(0x14), 1u) << words;
    dma.reg(0x08, 1);
  }
}

TEST(QD903_DMAC, EndsAnEmptyTransfer) {
  Dma dma;
  dma.begin(0, 0x1000, 0x2000, widths(kWords, kWords) | kInterrupt, 0);
  dma.begin(1, 0x1000, 0x2000, 1 | widths(kWords, kWords) | kInterrupt, 0);
  dma.advance(30);
  EXPECT_EQ(dma.reg(0x14), 3u) << "it mustn't hold up the channels after it";
}

}  // namespace
