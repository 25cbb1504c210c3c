// The whole board without its processor: a test uses the processor's buses in its place, and watches its
// lines.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <set>

#include "bus/dvm/device_port.h"
#include "bus/masters/transaction_generator.h"
#include "components/view/client.h"
#include "foundations/text.h"
#include "host/visualisation/kalu2_visualisation.h"
#include "host/visualisation/test_display.h"
#include "peripherals/device_bench.h"
#include "peripherals/display/two_wire_master.h"
#include "platform/top.h"
#include "time/manual_scheduler.h"

namespace {

using kt::Signal;

TEST(BoardViews, ListTheParametersThatUsersCanSet) {
  kt::ManualSimulation simulation;
  const auto platform = Platform::type().instantiate("top", &simulation);
  kt::KUMOMap views;
  platform->populateKUMOMap(views, "");
  for (const kt::DescribedInstance& instance : kt::describeInstances(Platform::type())) {
    const std::string path = instance.path.empty() ? "top" : "top." + instance.path;
    SCOPED_TRACE(path);
    ASSERT_TRUE(views.contains(path));
    auto& view = dynamic_cast<eslapi::KUMO&>(*views.at(path));
    std::vector<std::string> shown, expected;
    const auto textOf = [](const eslapi::KUMOParameterInfo_t& info) {
      return kt::formatText("%x %s=%lld '%s' %lld..%lld %s", info.id, info.name.c_str(),
                            static_cast<long long>(info.defaultValue), info.defaultString.c_str(),
                            static_cast<long long>(info.minValue), static_cast<long long>(info.maxValue),
                            info.description.c_str());
    };
    for (const auto& info : eslapi::readList<eslapi::KUMOParameterInfo_t>(
             [&](auto... page) { return view.KUMOGetParameters(page...); })) {
      shown.push_back(textOf(info));
    }
    if (instance.type->exposure == kt::Exposure::Full) {
      for (const kt::ParameterInfo& info : instance.parameters) expected.push_back(textOf(info.record()));
    }
    EXPECT_EQ(shown, expected);
  }
}

/// Everything that debuggers see of a board: the values of its parameters and registers.
std::map<std::string, std::string> look(kt::WroughtComponent& board) {
  std::map<std::string, std::string> seen;
  kt::KUMOMap views;
  board.populateKUMOMap(views, "");
  for (const auto& [path, interface] : views) {
    auto& view = dynamic_cast<eslapi::KUMO&>(*interface);
    uint32_t count = 0;
    for (const auto& record : eslapi::readList<eslapi::KUMOParameterInfo_t>(
             [&view = view](auto... page) { return view.KUMOGetParameters(page...); })) {
      const auto info = kt::ParameterInfo::of(record);
      auto value = info.record({});
      view.KUMOGetParameterValues(1, &count, &value);
      seen[path + "." + info.name] = info.valueOf(value).text;
    }
    for (const auto& info : eslapi::readList<eslapi::KUMORegDesc_t>(
             [&view = view](auto... page) { return view.KUMORegGetMap(eslapi::kNone, page...); })) {
      eslapi::KUMORegValue_t value{.regNumber = info.regNumber};
      view.KUMORegRead(1, &value, &count, false);
      seen[path + "." + info.name.str()] = std::string(value.bytes.begin(), value.bytes.end());
    }
  }
  return seen;
}

TEST(BoardParameters, ChangeNothingWhenTheirListedValuesAreGiven) {
  kt::Params listed;
  for (const kt::DescribedInstance& instance : kt::describeInstances(Platform::type()))
    for (const kt::ParameterInfo& parameter : instance.parameters)
      listed[kt::childName(instance.path, parameter.name)] = parameter.defaultText();
  std::map<std::string, std::string> boards[2];
  for (const bool isGiven : {false, true}) {
    kt::Params given = isGiven ? listed : kt::Params();
    given["zep_kalu2_board.smsc_91c111.enabled"] = "1";  // otherwise debuggers see nothing of it
    kt::ManualSimulation simulation;
    const auto platform = Platform::type().instantiate("top", &simulation, given);
    platform->configure(given);
    platform->init();
    platform->interconnect();
    platform->reset(0);
    boards[isGiven] = look(*platform);
  }
  EXPECT_GT(boards[0].size(), 1000u);
  for (const auto& [name, value] : boards[0]) {
    if (name.ends_with(".Port")) continue;  // each takes the next free one
    EXPECT_EQ(boards[1][name], value) << name;
  }
}

struct BoardTest : testing::Test {
  BoardTest() {
    const kt::ComponentType& type = Platform::type();
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    platform = type.instantiate("top", &simulation,
                                {{"zep_kalu2_board.kalu2_visualisation.rate_limit-enable", "0"},
                                 {"zep_kalu2_board.telnetterminal0.quiet", "1"},
                                 {"zep_kalu2_board.telnetterminal1.quiet", "1"},
                                 {"zep_kalu2_board.telnetterminal2.quiet", "1"}});
    platform->configure({});
    platform->init();
    platform->interconnect();
    platform->reset(0);
    startUp = testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr();
  }

  /// A bus master in place of the processor.
  struct Master {
    Master(BoardTest& test, const char* busPort)
        : component(tq::BusMaster::type().instantiate("master", &test.simulation)) {
      component->lookupPort("tqbus_m")->connectTo(*test.platform->lookupPort(busPort));
      control.connectTo(*component->lookupPort("control"));
      generator.reset(control.createTransactionGenerator());
      generator->setPrivileged(true);
      generator->setMasterId(0);
    }
    /// Makes the next access look for its way again.
    void forgetRoutes() {
      dynamic_cast<tq::Bus&>(*component->lookupPort("tqbus_m")).busMapChanged(0, ~uint64_t{0});
    }

    std::unique_ptr<kt::WroughtComponent> component;
    tq::TransactionMasterControl control;
    std::unique_ptr<tq::TransactionGenerator> generator;
  };

  template <class P>
  P& port(const std::string& path) {
    return dynamic_cast<P&>(platform->findPort(path));
  }

  kt::ManualSimulation simulation;
  std::unique_ptr<kt::WroughtComponent> platform;
  std::string startUp;
};

TEST_F(BoardTest, StartsWithoutAComplaint) { EXPECT_EQ(startUp, ""); }

struct Window {
  uint64_t first;
  uint64_t size;
  const char* port;       // its path below the board
  uint64_t offset = 0;    // the device's own number for the first address
  bool isAliased = true;  // also found 0x10000000 higher
};

/// Reads the first and the last word of a window, and expects both at the port.
void expectAt(BoardTest& test, BoardTest::Master& master, const Window& window, uint64_t alias) {
  auto& target = test.port<tq::Bus>(std::string("zep_kalu2_board.") + window.port);
  std::vector<uint64_t> seen;
  const kt::Delegate binding =
      target.doReadAccess.addBinding([&seen](tq::DownstreamRequest<tq::AccessRead>* request) {
        seen.push_back(request->address);
        return tq::Tx_Result::OK;
      });
  uint32_t value = 0;
  for (uint64_t place : {uint64_t{0}, window.size - 4}) {
    master.forgetRoutes();
    master.generator->read32(window.first + alias + place, value);
  }
  target.doReadAccess.removeBinding(binding);
  EXPECT_EQ(seen, (std::vector{window.offset, window.offset + window.size - 4}))
      << window.port << " at 0x" << std::hex << window.first + alias;
}

/// Between the processor and a memory that it sees at several addresses.
TEST_F(BoardTest, CarriesSnoopsAndMaintenanceMessages) {
  struct Owner : tq::DVMPortOwner {
    bool handleDVMMessage(uint32_t, DVM::Message&) override { return ++messages; }
    void handleSnoopRequest(uint32_t, KWO::SnoopRequest&, bool) override { ++snoops; }
    int messages = 0, snoops = 0;
  } processor, memory;
  Master master(*this, "zep_kalu2_board.tqbus");
  auto& top = dynamic_cast<tq::Bus&>(*master.component->lookupPort("tqbus_m"));
  auto& bottom = port<tq::Bus>("zep_kalu2_board.ssram2.tqbus");
  tq::DVMPort above(top, tq::DVMPort::Side::Master, 0, processor);
  tq::DVMPort below(bottom, tq::DVMPort::Side::Slave, 0, memory);
  above.discoverDVMNodes();
  DVM::Sync sync;
  EXPECT_TRUE(above.sendDVMMessage(sync));
  EXPECT_EQ(memory.messages, 1);
  KWO::SnoopRequest snoop;
  bottom.kwoSnoopRequest(&snoop);
  EXPECT_GT(processor.snoops, 0) << "one for each way";
}

TEST_F(BoardTest, EveryAddressRangeLeadsToItsDevice) {
  constexpr uint64_t K = 1024, M = K * K;
  const Window expansion[] = {
      {0x40100000, 4 * K, "GPIO0.tqbus"},           {0x40101000, 4 * K, "GPIO1.tqbus"},
      {0x40102000, 4 * K, "GPIO2.tqbus"},           {0x40103000, 4 * K, "GPIO3.tqbus"},
      {0x40110000, 4 * K, "dma0.tqbus_s"},          {0x40111000, 4 * K, "dma1.tqbus_s"},
      {0x40112000, 4 * K, "dma2.tqbus_s"},          {0x40113000, 4 * K, "dma3.tqbus_s"},
      {0x40200000, 4 * K, "UART0.tqbus"},           {0x40201000, 4 * K, "UART1.tqbus"},
      {0x40202000, 4 * K, "UART2.tqbus"},           {0x40203000, 4 * K, "stub0.tqbus"},
      {0x40204000, 4 * K, "stub1.tqbus"},           {0x40205000, 4 * K, "stub_spi0.tqbus"},
      {0x40206000, 4 * K, "qs417_ssp_kalu2.tqbus"}, {0x40207000, 4 * K, "touchscreen_interface.tqbus"},
      {0x40208000, 4 * K, "stub_i2c1.tqbus"},       {0x40209000, 20 * K, "stub_spi2.tqbus"},
      {0x40300000, 4 * K, "VGA_interface.leds"},    {0x40301000, 4 * K, "stub_i2s.tqbus"},
      {0x40302000, 4 * K, "fpga_sysctrl.tqBus"},    {0x41000000, 1280 * K, "VGA_interface.tqbus"},
      {0x42000000, 1 * M, "smsc_91c111.tqbus"},
  };
  const Window mainBus[] = {
      {0x21000000, 256 * K, "drx_710.mpc_kestr3_internal_sram0.tqbus_s", 0x21000000, false},
      {0x31000000, 256 * K, "drx_710.mpc_kestr3_internal_sram0.tqbus_s", 0x31000000, false},
      {0x21040000, 256 * K, "drx_710.mpc_kestr3_internal_sram1.tqbus_s", 0x21040000, false},
      {0x31040000, 256 * K, "drx_710.mpc_kestr3_internal_sram1.tqbus_s", 0x31040000, false},
      {0x28000000, 2 * M, "mpc_kestr3_ssram2.tqbus_s", 0x28000000},
      {0x28200000, 2 * M, "mpc_kestr3_ssram3.tqbus_s", 0x28200000},
      {0x4001F000, 4 * K, "drx_710.kestr3_cpuidentity.tqbus_s"},
      {0x40080000, 4 * K, "drx_710.secure_control_register_block.tqbus_nonsecure_kestr", 0, false},
      {0x50080000, 4 * K, "drx_710.secure_control_register_block.tqbus_secure_kestr", 0, false},
      {0x50083000, 4 * K, "drx_710.mpc_kestr3_internal_sram0.config_tqbus_s", 0, false},
      {0x50084000, 4 * K, "drx_710.mpc_kestr3_internal_sram1.config_tqbus_s", 0, false},
      {0x48000000, 4 * K, "drx_710.timer0.tqbus_base_s[0]"},
      {0x48001000, 4 * K, "drx_710.timer1.tqbus_base_s[0]"},
      {0x48002000, 4 * K, "drx_710.timer2.tqbus_base_s[0]"},
      {0x48003000, 4 * K, "drx_710.timer3.tqbus_base_s[0]"},
      {0x58008000, 4 * K, "mpc_kestr3_ssram2.config_tqbus_s", 0, false},
      {0x58009000, 4 * K, "mpc_kestr3_ssram3.config_tqbus_s", 0, false},
      {0x48020000, 4 * K, "drx_710.kestr3_systeminfo.tqbus_s"},
      {0x58021000, 4 * K, "drx_710.kestr3_systemcontrol.tqbus_s", 0, false},
      {0x58022000, 4 * K, "drx_710.sys_ppu.tqbus_s", 0, false},
      {0x58023000, 4 * K, "drx_710.cpu0core_ppu.tqbus_s", 0, false},
      {0x58027000, 4 * K, "drx_710.crypto_ppu.tqbus_s", 0, false},
      {0x58028000, 4 * K, "drx_710.mgmt_ppu.tqbus_s", 0, false},
      {0x58029000, 4 * K, "drx_710.dbg_ppu.tqbus_s", 0, false},
      {0x5802E000, 4 * K, "drx_710.s32k_watchdog.tqbus_s", 0, false},
      {0x5802F000, 4 * K, "drx_710.s32k_timer.tqbus", 0, false},
      {0x48040000, 4 * K, "drx_710.nonsecure_watchdog.ctl_tqbus_s", 0, false},
      {0x48041000, 4 * K, "drx_710.nonsecure_watchdog.ref_tqbus_s", 0, false},
      {0x58040000, 4 * K, "drx_710.secure_watchdog.ctl_tqbus_s", 0, false},
      {0x58041000, 4 * K, "drx_710.secure_watchdog.ref_tqbus_s", 0, false},
      {0x58100000, 4 * K, "drx_710.refcounter.tqbus_control_s", 0, false},
      {0x48101000, 4 * K, "drx_710.refcounter.tqbus_read_s"},
  };
  Master main(*this, "zep_kalu2_board.tqbus"), peripheral(*this, "zep_kalu2_board.qltp_s");
  auto expectBoth = [&](Master& master, const Window& window) {
    expectAt(*this, master, window, 0);
    if (window.isAliased) expectAt(*this, master, window, 0x10000000);
  };
  for (const Window& window : mainBus) expectBoth(main, window);
  for (const Window& window : expansion) {
    expectBoth(main, window);
    expectBoth(peripheral, window);
  }

  for (uint64_t hole :
       std::initializer_list<uint64_t>{0x00000000, 0x10000000, 0x20000000, 0x30000000, 0x58024000, 0x5802A000,
                                       0x48021000, 0x58007000, 0x60000000, 0xE0000000}) {
    uint32_t value = 0;
    EXPECT_FALSE(main.generator->read32(hole, value)) << std::hex << hole;
  }
}

TEST_F(BoardTest, InterruptsReachTheProcessor) {
  const struct {
    const char* source;
    int line;
  } cases[] = {
      {"drx_710.nonsecure_watchdog.WS1", 0},
      {"drx_710.nonsecure_watchdog.WS0", 1},
      {"drx_710.s32k_timer.irq_out", 2},
      {"drx_710.timer0.cntpsirq[0]", 3},
      {"drx_710.timer1.cntpsirq[0]", 4},
      {"drx_710.timer2.cntpsirq[0]", 5},
      {"drx_710.secure_control_register_block.mpc_out", 9},
      {"drx_710.secure_control_register_block.ppc_out", 10},
      {"drx_710.secure_control_register_block.msc_out", 11},
      {"drx_710.mgmt_ppu.irq", 14},
      {"drx_710.sys_ppu.irq", 15},
      {"drx_710.cpu0core_ppu.irq", 16},
      {"drx_710.crypto_ppu.irq", 20},
      {"drx_710.timer3.cntpsirq[0]", 27},
      {"UART0.rxInt", 32},
      {"UART0.txInt", 33},
      {"UART1.rxInt", 34},
      {"UART1.txInt", 35},
      {"UART2.rxInt", 36},
      {"UART2.txInt", 37},
      {"UART1.txOvrInt", 47},
      {"smsc_91c111.intr", 48},
      {"qs417_ssp_kalu2.intr", 52},
      {"dma0.interr", 56},
      {"dma0.inttc", 57},
      {"dma0.intr", 58},
      {"dma3.interr", 65},
      {"dma3.inttc", 66},
      {"dma3.intr", 67},
      {"GPIO0.GPIO_Intr", 68},
      {"GPIO3.GPIO_Intr", 71},
      {"drx_710.s32k_watchdog.irq_out", -1},
      {"drx_710.secure_watchdog.WS0", -1},
      {"talax_watchdog.irq_out", -1},
  };
  std::string heard;
  auto listen = [&heard](Signal& line, std::string name) {
    line.setValue.addBinding(
        [&heard, name](Signal::State state) { heard += name + (state == Signal::State::Set ? "+ " : "- "); });
  };
  for (int i = 0; i < 128; ++i)
    listen(port<Signal>("cpu0.irq[" + std::to_string(i) + "]"), std::to_string(i));
  listen(port<Signal>("cpu0.nmi"), "-1");
  for (const auto& [source, line] : cases) {
    heard.clear();
    auto& signal = port<Signal>(std::string("zep_kalu2_board.") + source);
    signal.drive(true);
    signal.drive(false);
    const std::string name = std::to_string(line);
    EXPECT_EQ(heard, name + "+ " + name + "- ") << source;
  }
}

TEST_F(BoardTest, ClocksTick) {
  const struct {
    const char* port;
    double hertz;
  } clocks[] = {{"cpu0.clk_in", 25e6},
                {"cpu0.stclk", 25e3},
                {"zep_kalu2_board.UART0.clock", 25e6},
                {"zep_kalu2_board.kalu2_visualisation.clock_50Hz", 50},
                {"zep_kalu2_board.drx_710.refcounter.clk_in", 100e6},
                {"zep_kalu2_board.drx_710.s32k_timer.clock", 32e3}};
  for (const auto& [name, hertz] : clocks) EXPECT_EQ(port<kt::ClockSignal>(name).rateInHz(), hertz) << name;
}

TEST_F(BoardTest, ASoftwareResetRestartsTheBoardOnceAndTellsItsCause) {
  std::string heard;
  port<Signal>("cpu0.sysreset").setValue.addBinding([&heard](Signal::State state) {
    heard += state == Signal::State::Set ? '+' : '-';
  });
  SignalProbe debugging(port<Signal>("cpu0.dbgen"));
  Master main(*this, "zep_kalu2_board.tqbus");
  constexpr uint64_t kSystemControl = 0x58021000;
  EXPECT_TRUE(main.generator->write32(kSystemControl + 0x008, 1));
  EXPECT_EQ(debugging.changes, "-");
  for (const char* expected : {"+-", "+-+-"}) {
    EXPECT_TRUE(main.generator->write32(kSystemControl + 0x108, 1u << 9));
    EXPECT_EQ(heard, expected) << "a second request works like the first";
  }
  EXPECT_TRUE(debugging.isActive) << "a reset lets debuggers in";
  uint32_t syndrome = 0;
  EXPECT_TRUE(main.generator->read32(kSystemControl + 0x100, syndrome));
  EXPECT_EQ(syndrome, 1u | 1u << 5);
}

TEST_F(BoardTest, AColdResetStartsTheProcessorWhereItsRegisterSays) {
  std::vector<std::string> heard;
  port<kt::Value>("cpu0.initsvtor").setValue.addBinding([&heard](uint32_t address) {
    heard.push_back(kt::formatText("%x", address));
  });
  port<Signal>("cpu0.poreset").setValue.addBinding([&heard](Signal::State state) {
    if (state == Signal::State::Set) heard.push_back("reset");
  });
  Master main(*this, "zep_kalu2_board.tqbus");
  const auto waitForWatchdogReset = [&] {
    main.generator->write32(0x58040008, 100);
    main.generator->write32(0x58040000, 1);
    simulation.scheduler.advanceSeconds(10e-6);
    return std::exchange(heard, {});
  };
  EXPECT_EQ(waitForWatchdogReset(), std::vector<std::string>{"reset"})
      << "the user may have chosen the place";
  main.generator->write32(0x58021110, 0x10200000);
  EXPECT_EQ(waitForWatchdogReset(), (std::vector<std::string>{"10200000", "10000000", "reset"}));
}

TEST_F(BoardTest, ATimerMayBeEnabledAfterItsTimeIsOver) {
  Master main(*this, "zep_kalu2_board.tqbus");
  main.generator->write32(0x58000028, 100);  // a microsecond, which passes before the timer is on
  simulation.scheduler.advanceSeconds(10e-6);
  main.generator->write32(0x5800002C, 1);
  uint32_t control = 0;
  main.generator->read32(0x5800002C, control);
  EXPECT_EQ(control, 5u);
}

TEST_F(BoardTest, AResetSilencesAllInterruptsButThoseOfRefusedAccesses) {
  struct Write {
    uint32_t address, value;
  };
  const std::vector<Write> devices[] = {
      {{0x50200008, 0x3F}, {0x50200000, 'a'}, {0x50200000, 'b'}},  // UARTs: sent, and an overrun
      {{0x50201008, 0x3F}, {0x50201000, 'a'}, {0x50201000, 'b'}},
      {{0x50202008, 0x3F}, {0x50202000, 'a'}, {0x50202000, 'b'}},
      {{0x50100030, 1}, {0x50100020, 1}},  // GPIO: a low level
      {{0x50103030, 1}, {0x50103020, 1}},
      {{0x50206014, 0xF}},  // serial port of the display: there is room
      {{0x50110030, 1},
       {0x5011010C, 1u << 31},
       {0x50110110, 0x8001},
       {0x50110120, 0x70000000},  // DMA
       {0x5011012C, 1},
       {0x50110130, 0x4001}},
      {{0x58000020, 1}, {0x5800002C, 1}},  // timers on the system counter
      {{0x58001020, 1}, {0x5800102C, 1}},
      {{0x58002020, 1}, {0x5800202C, 1}},
      {{0x58003020, 1}, {0x5800302C, 1}},
      {{0x5802F008, 1}, {0x5802F000, 9}},    // slow timer
      {{0x48040008, 100}, {0x48040000, 1}},  // watchdogs
      {{0x5802E000, 1}, {0x5802E008, 1}},
      {{0x58022000, 15}},  // power units: no such mode
      {{0x58023000, 15}},
      {{0x58027000, 15}},
      {{0x58028000, 15}},
      {{0x50083028, 1}, {0x50083034, 1}},  // a protection controller's test
  };
  std::set<std::string> active;
  auto watch = [this, &active](const std::string& line) {
    port<Signal>("cpu0." + line).setValue.addBinding([&active, line](Signal::State state) {
      if (state == Signal::State::Set)
        active.insert(line);
      else
        active.erase(line);
    });
  };
  for (int i = 0; i < 128; ++i) watch("irq[" + std::to_string(i) + "]");
  watch("nmi");
  port<kt::Value>("zep_kalu2_board.GPIO0.GPIO_In").setValue(0);  // or the pins have no level
  port<kt::Value>("zep_kalu2_board.GPIO3.GPIO_In").setValue(0);

  Master main(*this, "zep_kalu2_board.tqbus");
  std::set<std::string> raised;
  for (const auto& writes : devices) {
    for (const auto& [address, value] : writes) {
      EXPECT_TRUE(main.generator->write32(address, value)) << std::hex << address;
    }
    simulation.scheduler.advanceSeconds(100e-6);
    const size_t before = raised.size();
    raised.insert(active.begin(), active.end());
    EXPECT_GT(raised.size(), before) << std::hex << writes[0].address;
  }
  EXPECT_TRUE(main.generator->write32(0x58021108, 1u << 9));
  EXPECT_EQ(active, std::set<std::string>{"irq[9]"});
  simulation.scheduler.advanceSeconds(1e-3);
  EXPECT_EQ(active, std::set<std::string>{"irq[9]"});
  EXPECT_TRUE(main.generator->write32(0x50083024, 1));
  EXPECT_EQ(active, std::set<std::string>());
  // The line on which a watchdog has requested the reset doesn't stay active, either.
  for (const auto& [address, value] : {Write{0x58021104, 2}, Write{0x48040008, 100}, Write{0x48040000, 1}})
    EXPECT_TRUE(main.generator->write32(address, value));
  simulation.scheduler.advanceSeconds(100e-6);
  EXPECT_EQ(active, std::set<std::string>());
}

TEST_F(BoardTest, AResetForgetsWhateverSoftwareHasWritten) {
  const auto registers = [this] {
    std::map<std::string, uint64_t> values;
    kt::KUMOMap views;
    platform->populateKUMOMap(views, "");
    for (const auto& [path, interface] : views) {
      auto* view = dynamic_cast<eslapi::KUMO*>(interface);
      if (!view || path.starts_with("top.cpu0")) continue;
      if (path.ends_with("bus_bridge")) continue;  // counts all traffic since the start
      std::vector<eslapi::KUMORegDesc_t> descriptions(128);
      uint32_t count = 0, read = 0;
      view->KUMORegGetMap(0, 0, descriptions.size(), &count, descriptions.data());
      for (uint32_t i = 0; i < count; ++i) {
        eslapi::KUMORegValue_t value{.regNumber = descriptions[i].regNumber};
        view->KUMORegRead(1, &value, &read, false);
        std::memcpy(&values[path + "." + std::string(descriptions[i].name)], value.bytes.data(), 8);
      }
    }
    return values;
  };
  platform->reset(0);
  const auto fresh = registers();
  EXPECT_GT(fresh.size(), 500u);

  constexpr uint32_t devices[] = {0x50100000, 0x50101000, 0x50110000, 0x50111000, 0x50200000, 0x50201000,
                                  0x50206000, 0x50207000, 0x50300000, 0x50302000, 0x50080000, 0x50083000,
                                  0x50084000, 0x58000000, 0x58001000, 0x58003000, 0x58008000, 0x58009000,
                                  0x58021000, 0x58022000, 0x58023000, 0x58027000, 0x5802E000, 0x5802F000,
                                  0x48040000, 0x48041000, 0x58040000, 0x58041000, 0x58100000};
  Master main(*this, "zep_kalu2_board.tqbus");
  std::mt19937 random(1);
  testing::internal::CaptureStdout();  // the devices complain
  for (int i = 0; i < 20000; ++i) {
    const uint32_t address = devices[random() % std::size(devices)] + random() % 96 * 4;
    main.generator->write32(address, random() % 2 ? random() : random() % 256);
    if (random() % 16 == 0) simulation.scheduler.advance(random() % 10'000'000);
  }
  testing::internal::GetCapturedStdout();
  platform->reset(0);
  std::vector<std::string> remembered;
  for (const auto& [name, value] : registers()) {
    const std::string_view keptOnPurpose[] = {".INT_STAT", ".SECMPCINTSTATUS", ".CNTSCR",
                                              "talax_sysctrl.RESET"};
    if (value != fresh.at(name) &&
        std::ranges::none_of(keptOnPurpose, [&name = name](auto end) { return name.ends_with(end); }))
      remembered.push_back(name);
  }
  EXPECT_EQ(remembered, std::vector<std::string>());
}

struct WindowTest : TestDisplay, BoardTest {
  void update() { port<GUIPollCallback>("zep_kalu2_board.kalu2_visualisation.gui_callback").gui_callback(); }
  /// The colour that the window shows at a place.
  uint32_t look(int x, int y) {
    update();
    return *visualisation.panel().picture().at(x, y);
  }
  uint32_t read(uint64_t address) {
    uint32_t value = 0;
    EXPECT_TRUE(main.generator->read32(address, value));
    return value;
  }
  void write(uint64_t address, uint32_t value) { EXPECT_TRUE(main.generator->write32(address, value)); }

  Master main{*this, "zep_kalu2_board.tqbus"};
  KALU2_Visualisation& visualisation = dynamic_cast<KALU2_Visualisation&>(
      *platform->findChild("zep_kalu2_board")->findChild("kalu2_visualisation"));
};

TEST_F(WindowTest, ShowsWhatTheTargetWrites) {
  EXPECT_EQ(startUp, "");
  const uint32_t off = look(254, 34 + 2);
  write(0x40300004, 0x81);  // LEDs of the board's controller
  EXPECT_NE(look(254, 36), off);
  EXPECT_NE(look(254 + 7 * 15, 36), off);
  EXPECT_EQ(look(254 + 6 * 15, 36), off);
  EXPECT_EQ(look(104, 26), off);
  write(0x40302000, 1);  // user LEDs
  EXPECT_NE(look(104, 26), off);

  write(0x41100000 + 4 * (3 + 2 * 512), 0xF82);  // the fourth pixel of the third row
  EXPECT_EQ(look(64 + 3, 378 + 2), 0xF08020u);
  for (const char character : std::string("\n|")) write(0x41000000, character);
  EXPECT_EQ(look(80 + 3, 79 + 10 + 4), 0xC0C0C0u);

  const auto sendToDisplay = [&](const std::vector<uint32_t>& bytes) {
    write(0x4030204C, 1);  // selects it
    for (const uint32_t byte : bytes) write(0x40206008, byte);
    write(0x4030204C, 0);
  };
  sendToDisplay({0x70, 0, 0x07});
  sendToDisplay({0x72, 0, 239});  // the first row
  sendToDisplay({0x70, 0, 0x03});
  sendToDisplay({0x72, 0, 63});  // the low byte of the column; the high one follows
  sendToDisplay({0x70, 0, 0x02});
  sendToDisplay({0x72, 0, 1});
  sendToDisplay({0x70, 0, 0x22});
  sendToDisplay({0x72, 0x07, 0});
  EXPECT_EQ(look(160 + 319, 517 + 10 + 239), 0x00E000u);

  std::string messages;
  platform->control().message.addBinding(
      [&messages](const std::string& text, int) { messages += text + "\n"; });
  const std::vector<uint32_t> column(60, 0x72);  // its last pixels are below the display
  sendToDisplay(column);
  sendToDisplay(column);
  const std::string once =
      "zep_kalu2_board.kalu2_visualisation: OUT OF RANGE - LCD write x:319 y:260 data:7272\n";
  EXPECT_EQ(messages, once + once);

  write(0x4030204C, 1);
  write(0x40206008, 0x72);
  platform->reset(0);  // in the middle of a transfer
  EXPECT_EQ(look(104, 26), off);
  sendToDisplay({0x70, 0, 0x07});
  sendToDisplay({0x72, 0, 7});
  sendToDisplay({0x70, 0, 0x22});
  sendToDisplay({0x72, 0xF8, 0});
  EXPECT_EQ(look(160 + 319, 517 + 10 + 7) >> 16, 0xF8u);
}

TEST_F(WindowTest, TheUserReachesTheTarget) {
  constexpr uint64_t kButtons = 0x40302008, kSwitches = 0x4030000C;
  const auto click = [this](int x, int y) {
    visualisation.handle(mouseEvent(SDL_MOUSEBUTTONDOWN, x, y));
    visualisation.handle(mouseEvent(SDL_MOUSEBUTTONUP, x, y));
  };
  click(55, 25);
  simulation.scheduler.advanceSeconds(0.059);
  EXPECT_EQ(read(kButtons), 1u) << "software has time to see a short click";
  simulation.scheduler.advanceSeconds(0.002);
  EXPECT_EQ(read(kButtons), 0u);
  const uint32_t released = look(59, 43);
  visualisation.handle(keyEvent(SDL_KEYDOWN, SDL_SCANCODE_1));
  simulation.scheduler.advanceSeconds(0.1);
  EXPECT_EQ(read(kButtons), 2u);
  EXPECT_NE(look(59, 43), released) << "the window shows the button pushed";

  click(150 + 9 * 3, 33);
  EXPECT_EQ(read(kSwitches), 0x10u);
  click(150 + 9 * 3, 42);
  EXPECT_EQ(read(kSwitches), 0u);

  TwoWireMaster touch([this](uint32_t offset, uint32_t value) { write(0x40207000 + offset, value); },
                      [this] { return read(0x40207000); });
  EXPECT_EQ(touch.readRegister(0x51, 1), 0u);
  visualisation.handle(mouseEvent(SDL_MOUSEBUTTONDOWN, 160 + 100, 517 + 20));
  EXPECT_EQ(touch.readRegister(0x51, 1), 100u) << "the pen is down";
  EXPECT_EQ(touch.readRegister(0x4D, 2), 600u);
  EXPECT_EQ(touch.readRegister(0x4F, 2), 3740u - 1100u);

  const kt::Parameter& rateLimit = KALU2_Visualisation::type().parameters.front();
  EXPECT_EQ(rateLimit.get(visualisation).number, 0);
  click(420, 46);
  EXPECT_EQ(rateLimit.get(visualisation).number, 1) << "what the window shows is what scripts can change";

  bool ended = false;
  platform->control().quit.addBinding([&ended] { ended = true; });
  visualisation.handle(closeEvent());
  EXPECT_TRUE(ended);
}

}  // namespace
