// Tests the ports through which components use the engine, and models that must be told to run and stop.
#include <chrono>
#include <thread>

#include "components/component_type.h"
#include "runtime/platform_module.h"
#include "runtime/simulation_fixture.h"

namespace scx {
namespace {

using namespace eslapi;

struct Idler final : kt::WroughtComponent {
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;
  void onBuilt() override {
    calls = 0;
    control().idle.addBinding([] { ++calls; });
  }
  static inline std::atomic<int> calls;
};
const kt::ComponentType& Idler::type() {
  static const kt::ComponentType type{.name = "Idler", .make = kt::make<Idler>};
  return type;
}

const kt::ComponentType& boardType() {
  static const kt::ComponentType group{
      .name = "Group", .children = {{"idler", Idler::type()}}, .make = kt::make<kt::WroughtComponent>};
  static const kt::ComponentType type{
      .name = "Board", .children = {{"group", group}}, .make = kt::make<kt::WroughtComponent>};
  return type;
}

/// A model that reaches its debug point when the test wants it to.
struct Model final : kt::ControlTarget {
  bool run() override { return ++runs; }
  bool step(uint32_t count) override { return steps += count; }
  bool debug_stop() override { return isSlow; }
  bool is_debuggable() override { return false; }
  int runs = 0;
  uint32_t steps = 0;
  bool isSlow = true;
};

struct ExecutionPortsTest : Simulation {
  ExecutionPortsTest() : Simulation({{"QN_SCX_DISABLE_BANNER", "1"}, {"PX_SCX_STOP_TIMEOUT_SEC", "1"}}) {
    SimulationEngine::create("board", *controller);
    module = std::make_unique<PlatformModule>("board", boardType());
    port.connectTo(*engine().getSimulationEngine()->lookupPort("kumoExec"));
  }
  ~ExecutionPortsTest() override {
    port.unbindAll();
    module.reset();
    SimulationEngine::destroy();
  }
  SimulationEngine& engine() { return getSimulationEngine(); }

  std::unique_ptr<PlatformModule> module;
  kt::KUMOExecutionControlProtocolWroughtTool port;
};

TEST_F(ExecutionPortsTest, ImplementEveryBehaviour) {
  EXPECT_EQ(port.run(), KUMO_STATUS_OK);
  EXPECT_EQ(port.stop(), KUMO_STATUS_OK);
  EXPECT_EQ(port.stepCycle(1), KUMO_STATUS_CmdNotSupported);
  EXPECT_EQ(port.reset(1), KUMO_STATUS_IllegalArgument);
  EXPECT_EQ(port.getSystemProperty("name"), "");
  EXPECT_EQ(port.getTargetInfo(nullptr, nullptr), KUMO_STATUS_IllegalArgument);
  EXPECT_EQ(port.getExecMode(), KUMO_EXECMODE_Stop);
  EXPECT_EQ(port.lockSimState(), nullptr);
  port.releaseSimState(nullptr);

  struct Work final : kt::Runnable {
    void run() override { thread = std::this_thread::get_id(); }
    std::thread::id thread;
  } work;
  EXPECT_FALSE(port.getProxyingOK());
  EXPECT_EQ(port.runRunnable(work), KUMO_STATUS_OK);
  EXPECT_EQ(work.thread, std::this_thread::get_id());
  std::jthread([this, &work] {
    EXPECT_TRUE(port.getProxyingOK());
    scx_register_synchronous_thread(std::this_thread::get_id());
    EXPECT_FALSE(port.getProxyingOK());
    EXPECT_EQ(port.runRunnable(work), KUMO_STATUS_OK);
    EXPECT_EQ(work.thread, std::this_thread::get_id());
  }).join();

  std::string heard;
  port.callbackMessage.addBinding([&](const std::string& text) { heard = text; });
  kt::SimExecutionControlProtocolWrought models;
  models.connectTo(*engine().getSimulationEngine()->lookupPort("simExec"));
  testing::internal::CaptureStdout();
  models.simMessage("a text");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "\na text\n");
  EXPECT_EQ(heard, "a text");
}

TEST_F(ExecutionPortsTest, APauseMakesComponentsIdle) {
  engine().enableDebug(false, false, true);
  std::jthread user([this] {
    while (Idler::calls < 3) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    engine().requestShutdown();
  });
  sc_core::sc_start();
  EXPECT_GE(Idler::calls, 3);
}

TEST_F(ExecutionPortsTest, AModelCanDelayAStopOnlyForALimitedTime) {
  Model model;
  kt::SimulationContext& context = engine();
  testing::internal::CaptureStdout();
  context.registerControlTarget(model, "board.model");
  context.registerControlTarget(model, "board.model");
  model.isSlow = false;  // for the pause before the start
  auto begin = scheduler->createTimer("begin", [&] {
    context.stepControlTarget(model, 7);
    port.run();
    model.isSlow = true;
    port.stop();
    return 0;
  });
  begin->set(1);
  auto busy = scheduler->createTimer("busy", [] { return 1'000'000; });
  busy->set(1);
  const auto start = std::chrono::steady_clock::now();
  sc_core::sc_start();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  EXPECT_GT(time.count(), 0.9);
  EXPECT_LT(time.count(), 10);
  const std::string output = testing::internal::GetCapturedStdout();
  EXPECT_NE(output.find("control target already registered"), output.npos);
  const std::string warning =
      "stop at a debug point failed: Simulation suspended before these target(s) could reach debug point: board.model;";
  EXPECT_NE(output.find(warning), output.npos) << output;
  EXPECT_EQ(output.find(warning), output.rfind(warning));
  EXPECT_GE(model.runs, 1);
  EXPECT_EQ(model.steps, 7u);
}

}  // namespace
}  // namespace scx
