// A debugger on the whole platform. It works on its own thread, like those of the debug servers.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>

#include "components/checkpoint.h"
#include "components/core_control.h"
#include "components/view/client.h"
#include "debug/sorel/json_text.h"
#include "debug/sorel/services/events.h"
#include "debug/sorel/services/resources.h"
#include "debug/sorel/simulation_access.h"
#include "foundations/file_descriptor.h"
#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"
#include "foundations/test_folder.h"
#include "platform/top.h"
#include "runtime/platform_module.h"
#include "runtime/simulation_engine.h"
#include "runtime/simulation_fixture.h"

extern "C" int sc_main(int, char**) { return 0; }

namespace {

using namespace eslapi;

/// Is notified of stops on the simulation thread, and lets the debugger's thread wait for them.
class Debugger final : public KUMOCallbackObj {
 public:
  /// The id of the breakpoint that was hit since the last stop, or 0.
  uint32_t waitForStop() {
    std::unique_lock lock(mutex);
    changed.wait(lock, [&] { return stopped; });
    stopped = false;
    return std::exchange(breakpoint, 0);
  }

  void modeChange(uint32_t mode, uint32_t breakpointHit) override {
    std::lock_guard lock(mutex);
    if (mode == KUMO_EXECMODE_Bpt) breakpoint = breakpointHit;
    if (mode == KUMO_EXECMODE_Stop) stopped = true;
    changed.notify_all();
  }
  void appliOutput(uint32_t, uint32_t count, uint32_t* got, const char* text) override {
    output.append(text, *got = count);
    if (const auto work = std::exchange(whenPrinted, nullptr)) work();
  }

  uint32_t appliOpen(const char* name, const char*) override { return file.empty() ? kNone : name[0]; }
  void appliInput(uint32_t stream, uint32_t count, uint32_t* got, char* buffer) override {
    if (stream != 'l') return;
    if (const auto work = std::exchange(meanwhile, nullptr)) return work();
    *got = static_cast<uint32_t>(file.copy(buffer, count));
    file.erase(0, *got);
  }

  void refresh(uint32_t reason) override { refreshed |= reason; }

  std::atomic<uint32_t> refreshed = 0;
  std::string output;
  std::string file;
  std::function<void()> whenPrinted;
  std::function<void()> meanwhile;  // called instead of the first answer

 private:
  std::mutex mutex;
  std::condition_variable changed;
  bool stopped = false;
  uint32_t breakpoint = 0;
};

struct DebuggingTest : scx::Simulation {
  DebuggingTest() {
    setenv("QN_SCX_DISABLE_BANNER", "1", 1);
    scx::SimulationEngine::create("top", *controller);
    engine().enableDebug(false, true, true);
    module = std::make_unique<scx::PlatformModule>("top", Platform::type());
    for (const char* setting : {"zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0",
                                "zep_kalu2_board.telnetterminal0.start_telnet=0"}) {
      const std::string_view text = setting;
      engine().setParameter(std::string(text.substr(0, text.find('='))),
                            std::string(text.substr(text.find('=') + 1)));
    }
  }
  ~DebuggingTest() override {
    module.reset();
    scx::SimulationEngine::destroy();
  }
  static scx::SimulationEngine& engine() { return scx::getSimulationEngine(); }

  /// Stops the simulation when the program is loaded, and then runs the session on its own thread.
  void debug(const std::string& program, std::function<void()> session) {
    engine().loadApplicationAll(program);
    std::thread thread;
    const auto begin = scheduler->createTimer("begin", [&]() -> uint64_t {
      cpu = engine().targets().processors().at(0)->debugView;
      const uint8_t everything[KUMO_CB_Count] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
      cpu->KUMOXfaceAddCallback(&debugger, everything);
      cpu->KUMOExecStop();
      thread = std::thread([&] {
        debugger.waitForStop();
        session();
        cpu->KUMOXfaceRemoveCallback(&debugger);
        engine().requestShutdown();
      });
      return 0;
    });
    begin->set(0);
    sc_core::sc_start();
    thread.join();
  }

  uint32_t setBreakpoint(KUMOBptRequest_t request, uint64_t address) {
    request.address.location.addr = address;
    request.enabled = 1;
    uint32_t id = 0;
    EXPECT_EQ(cpu->KUMOBptSet(&request, &id), KUMO_STATUS_OK) << errorText(*cpu, KUMO_STATUS_GeneralError);
    return id;
  }
  uint32_t runToStop() {
    EXPECT_EQ(cpu->KUMOExecContinue(), KUMO_STATUS_OK);
    return debugger.waitForStop();
  }
  static uint64_t find(sorel::SorelInstance& client, const std::string& component) {
    return client
        .call<sorel::InstanceInfo>(0, "instanceRegistry_getInstanceInfoByName",
                                   {{"instName", "component.top." + component}})
        .instId;
  }
  static uint64_t processorOf(sorel::SorelInstance& client) { return find(client, "cpu0"); }
  static void listen(sorel::SorelInstance& client, const char* processorEvent) {
    const uint64_t processor = processorOf(client);
    const auto event =
        client.call<sorel::EventSourceInfo>(processor, "event_getEventSource", {{"name", processorEvent}});
    client.call(processor, "eventStream_create",
                {{"evSrcId", event.evSrcId}, {"ecInstId", client.info().instId}});
  }
  void letAMillisecondPass(sorel::SorelInstance& client) {
    client.call(processorOf(client), "step_setup", {{"steps", 25'000}, {"unit", "cycle"}});
    runToStop();
  }
  uint32_t memory(uint64_t address) {
    uint32_t word = 0, read = 0;
    const KUMOFullAddress_t from{.location = {0, address}};
    EXPECT_EQ(cpu->KUMOMemRead(from, 1, 4, reinterpret_cast<uint8_t*>(&word), &read, false), KUMO_STATUS_OK);
    return word;
  }

  std::unique_ptr<scx::PlatformModule> module;
  KUMO* cpu = nullptr;
  Debugger debugger;
};

TEST_F(DebuggingTest, StopsStepsAndLooksAround) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = cpu->KUMOGetPC();
    EXPECT_EQ(cpu->KUMOExecSingleStep(2, false, false), KUMO_STATUS_OK);
    EXPECT_EQ(debugger.waitForStop(), 0u);
    EXPECT_EQ(cpu->KUMOGetPC(), start + 8);

    // A program that is loaded into the whole platform goes to its processor.
    KUMO& platform = *engine().targets().find("top")->debugView;
    EXPECT_EQ(platform.KUMOExecLoadApplication("firmware/demo.elf", true, false, nullptr), KUMO_STATUS_OK);
    EXPECT_EQ(cpu->KUMOGetPC(), start);
    EXPECT_EQ(debugger.refreshed, 3u) << "memory and registers";
    const uint32_t first = setBreakpoint({}, start);
    EXPECT_EQ(runToStop(), first) << "the new program hasn't run yet";
    cpu->KUMOBptClear(first);

    // A range that ends beyond the memory is read up to there. The timer's words can also be read in bytes.
    std::array<uint8_t, 32> bytes{};
    uint32_t read = 0;
    cpu->KUMOMemRead({.location = {0, 0x303ffff0}}, 32, 1, bytes.data(), &read, false);
    EXPECT_EQ(read, 16u);
    cpu->KUMOMemRead({.location = {0, 0x02004002}}, 6, 1, bytes.data(), &read, false);
    EXPECT_EQ(read, 6u);
    EXPECT_EQ(std::count(bytes.begin(), bytes.end(), 0xff), 6) << "the timer is off";

    // The program writes its first character to the serial port, and doesn't read from there.
    const uint32_t written =
        setBreakpoint({.type = KUMO_BPT_MEMORY, .triggerType = KUMO_BPT_TRIGGER_ON_WRITE}, 0x50200000);
    setBreakpoint({.type = KUMO_BPT_MEMORY, .triggerType = KUMO_BPT_TRIGGER_ON_READ}, 0x50200000);
    EXPECT_EQ(runToStop(), written);
    EXPECT_EQ(memory(0x50200000), 'H');
    EXPECT_EQ(runToStop(), written);
    EXPECT_EQ(memory(0x50200000), 'e');
    EXPECT_EQ(cpu->KUMOBptClear(written), KUMO_STATUS_OK);

    // The program is in a loop, and returns to this instruction for each character.
    const uint64_t here = cpu->KUMOGetPC();
    const uint32_t inLoop = setBreakpoint({}, here);
    for (const char next : {'l', 'l', 'o'}) {
      EXPECT_EQ(runToStop(), inLoop);
      EXPECT_EQ(cpu->KUMOGetPC(), here);
      EXPECT_EQ(memory(0x50200000), static_cast<uint32_t>(next));
    }

    uint64_t before = 0, after = 0;
    cpu->KUMOBptClear(inLoop);
    cpu->KUMOGetCycleCount(before, false);
    EXPECT_EQ(cpu->KUMOExecSingleStep(100000, true, false), KUMO_STATUS_OK);
    debugger.waitForStop();
    cpu->KUMOGetCycleCount(after, false);
    EXPECT_EQ(after - before, 100000u);
  });
}

TEST_F(DebuggingTest, StepsToTheFirstInstructionOfAnInterruptHandler) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = 0x30001000, handler = 0;
    uint32_t code[] = {0x30446073, 0x30046073, 0x0000006f};  // csrsi mie, 8; csrsi mstatus, 8; j .
    uint32_t interrupt = 1, done = 0;
    cpu->KUMOMemWrite({.location = {0, start}}, 3, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    cpu->KUMOMemWrite({.location = {0, 0x02000000}}, 1, 4, reinterpret_cast<uint8_t*>(&interrupt), &done,
                      false);
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    for (const bool watchesRegisters : {false, true}) {
      if (watchesRegisters)
        client.call(processorOf(client), "breakpoint_set", {{"type", "register"}, {"rscId", 1}});
      EXPECT_EQ(setProgramCounter(*cpu, start), "");
      cpu->KUMOExecSingleStep(2, false, false);
      debugger.waitForStop();
      EXPECT_EQ(cpu->KUMOGetPC(), handler);
    }
    EXPECT_EQ(setProgramCounter(*cpu, start), "");
    cpu->KUMOExecSingleStep(2, true, false);
    debugger.waitForStop();
    EXPECT_EQ(cpu->KUMOGetPC(), start + 8) << "after cycles, a more urgent interrupt may still come first";
  });
}

TEST_F(DebuggingTest, SeesASleepingCoreAtThePresentTimeAndWakesIt) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = cpu->KUMOGetPC(), wfiAddress = 0x30001000;
    uint32_t wfi = 0x10500073, done = 0;
    cpu->KUMOMemWrite({.location = {0, wfiAddress}}, 1, 4, reinterpret_cast<uint8_t*>(&wfi), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, wfiAddress), "");
    EXPECT_EQ(cpu->KUMOExecContinue(), KUMO_STATUS_OK);
    uint64_t cycles = 0;
    while (cycles < 1000000) cpu->KUMOGetCycleCount(cycles, false);
    cpu->KUMOExecStop();
    debugger.waitForStop();
    const uint32_t timer = memory(0x0200bff8);
    cpu->KUMOGetCycleCount(cycles, false);
    EXPECT_EQ(timer, static_cast<uint32_t>(cycles));

    // If the user gives up a step because the core sleeps, that step must not end a later run.
    EXPECT_EQ(cpu->KUMOExecSingleStep(1, false, false), KUMO_STATUS_OK);
    cpu->KUMOExecStop();
    debugger.waitForStop();
    EXPECT_EQ(setProgramCounter(*cpu, start), "");
    const uint32_t breakpoint = setBreakpoint({}, start + 8);
    EXPECT_EQ(runToStop(), breakpoint);
  });
}

TEST_F(DebuggingTest, ReportsBreakpointsWhereTheProgramWasStoppedForAnotherReason) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = 0x30001000;
    // csrsi mie, 8; wfi; nop; j .
    uint32_t code[] = {0x30446073, 0x10500073, 0x00000013, 0x0000006f}, interrupt = 1, done = 0;
    cpu->KUMOMemWrite({.location = {0, start}}, 4, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    cpu->KUMOExecSingleStep(1, false, false);
    debugger.waitForStop();
    EXPECT_EQ(setProgramCounter(*cpu, start), "");

    // Somebody else may have set the breakpoint, and waits for it.
    const uint32_t steppedOn = setBreakpoint({}, start + 4);
    cpu->KUMOExecSingleStep(1, false, false);
    EXPECT_EQ(debugger.waitForStop(), steppedOn);

    const uint32_t afterSleep = setBreakpoint({}, start + 8);
    const uint32_t last = setBreakpoint({}, start + 12);
    cpu->KUMOExecSingleStep(1000, true, false);
    EXPECT_EQ(debugger.waitForStop(), 0u) << "the core still sleeps";
    cpu->KUMOExecContinue();
    cpu->KUMOMemWrite({.location = {0, 0x02000000}}, 1, 4, reinterpret_cast<uint8_t*>(&interrupt), &done,
                      false);
    EXPECT_EQ(debugger.waitForStop(), afterSleep);

    // The program goes on from a breakpoint, even if it was sent there or restored.
    EXPECT_EQ(setProgramCounter(*cpu, start + 4), "");
    EXPECT_EQ(runToStop(), afterSleep);
    const kt::TestFolder folder;
    const cp::Files files(folder.path.string(), "cpu0");
    auto* checkpoint = eslapi::obtain<cp::Checkpoint>(cpu);
    kt::TaskQueue::instance().run([&] {
      EXPECT_EQ(checkpoint->save(files), "");
      EXPECT_EQ(checkpoint->restore(files), "");
    });
    EXPECT_EQ(runToStop(), last);
  });
}

TEST_F(DebuggingTest, TakesALockedUpProcessorBackToACheckpoint) {
  debug("processor/programs/O2/lockup.elf", [&] {
    // A client saves the checkpoint. Then it is restored through the interface that the engine uses.
    const kt::TestFolder folder;
    const cp::Files files(folder.path.string(), engine().targets().find("cpu0")->info.instanceName);
    auto* checkpoint = eslapi::obtain<cp::Checkpoint>(cpu);
    std::string faults;
    const uint64_t start = cpu->KUMOGetPC();
    const uint32_t timer = memory(0x0200bff8);
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    client.call(processorOf(client), "checkpoint_save", {{"checkpointDir", folder.path.string()}});
    cpu->KUMOExecSingleStep(10000, true, false);
    debugger.waitForStop();
    EXPECT_EQ(cpu->KUMOGetPC(), 0x70000000u);
    // From now on, the serial port of the display interrupts, even after the checkpoint is restored.
    uint32_t transmit = 8, done = 0;
    cpu->KUMOMemWrite({.location = {0, 0x50206014}}, 1, 4, reinterpret_cast<uint8_t*>(&transmit), &done,
                      false);

    debugger.refreshed = 0;
    kt::TaskQueue::instance().run([&] { faults += checkpoint->restore(files); });
    EXPECT_EQ(faults, "");
    EXPECT_EQ(debugger.refreshed, 3u) << "memory and registers";
    EXPECT_EQ(memory(0x0200bff8), timer);
    EXPECT_EQ(memory(0x0c001004), 1u << (52 + 1) % 32) << "pending";
    cpu->KUMOExecSingleStep(2, false, false);
    debugger.waitForStop();
    EXPECT_EQ(cpu->KUMOGetPC(), start + 8);
  });
}

TEST_F(DebuggingTest, RestoresNoStartAddressThatTheBoardHasForgotten) {
  debug("firmware/demo.elf", [&] {
    const kt::TestFolder folder;
    const cp::Files files(folder.path.string(), "cpu0");
    auto* checkpoint = eslapi::obtain<cp::Checkpoint>(cpu);
    const auto write = [&](uint64_t address, uint32_t word) {
      uint32_t done = 0;
      cpu->KUMOMemWrite({.location = {0, address}}, 1, 4, reinterpret_cast<uint8_t*>(&word), &done, false);
    };
    const uint64_t startAddress = 0x58021110, softwareReset = 0x58021108;
    write(startAddress, 0x10200000);
    kt::TaskQueue::instance().run([&] { EXPECT_EQ(checkpoint->save(files), ""); });
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    client.call(0, "simulation_reset", {{"allowPartialReset", true}});
    kt::TaskQueue::instance().run([&] { EXPECT_EQ(checkpoint->restore(files), ""); });
    debugger.refreshed = 0;
    write(softwareReset, 0x200);
    EXPECT_EQ(debugger.refreshed, 3u) << "memory and registers";
    EXPECT_EQ(cpu->KUMOGetPC(), memory(startAddress));
    EXPECT_EQ(cpu->KUMOGetPC(), 0x10000000u);
  });
}

TEST_F(DebuggingTest, RestoresALaterStateInNoTime) {
  debugger.file = "one\n";
  debug("processor/programs/O2/file.elf", [&] {
    const kt::TestFolder folder;
    const cp::Files early(folder.path.string(), "early"), late(folder.path.string(), "late");
    auto* checkpoint = eslapi::obtain<cp::Checkpoint>(cpu);
    auto* control = eslapi::obtain<kt::CoreControl>(cpu);
    const auto atOnce = [](const auto& work) { kt::TaskQueue::instance().run(work); };
    atOnce([&] {
      EXPECT_EQ(checkpoint->save(early), "");
      control->enableExecution(false);
    });
    cpu->KUMOExecSingleStep(25'000'000, true, false);  // a second passes without the program
    debugger.waitForStop();
    atOnce([&] {
      EXPECT_EQ(checkpoint->save(late), "");
      EXPECT_EQ(checkpoint->restore(early), "");
      control->enableExecution(true);
    });
    debugger.meanwhile = [&] { EXPECT_EQ(checkpoint->restore(late), ""); };
    runToStop();
  });
  EXPECT_EQ(debugger.output, "> one\n");
  EXPECT_NEAR(sc_core::sc_time_stamp().to_seconds(), 1, 0.1);
}

TEST_F(DebuggingTest, ReportsBreakpointsOnlyWhereTheProgramIsWhenTimeHasFollowed) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = 0x30001000, end = start + 20;
    // li a0, 4; lui a1, 0x30002; the call that prints the text there; lb a0, 0(a1); j .
    uint32_t code[] = {0x00400513, 0x300025b7, 0x01f01013, 0x00100073, 0x40705013, 0x00058503, 0x0000006f};
    uint32_t text = '\n', done = 0;
    cpu->KUMOMemWrite({.location = {0, start}}, 7, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    cpu->KUMOMemWrite({.location = {0, 0x30002000}}, 1, 4, reinterpret_cast<uint8_t*>(&text), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, start), "");
    const uint32_t first = setBreakpoint({}, start), breakpoint = setBreakpoint({}, end);
    // The program reaches `end` before the task runs, but simulated time doesn't.
    debugger.whenPrinted = [&] { kt::TaskQueue::instance().post([&] { setProgramCounter(*cpu, start); }); };
    for (const uint32_t next : {first, first, breakpoint}) EXPECT_EQ(runToStop(), next);
    EXPECT_EQ(cpu->KUMOGetPC(), end);

    const auto pauseThere = [&](uint32_t expected, uint64_t place) {
      EXPECT_EQ(setProgramCounter(*cpu, start), "");
      debugger.whenPrinted = [&] { kt::TaskQueue::instance().post([&] { cpu->KUMOExecStop(); }); };
      EXPECT_EQ(runToStop(), expected);
      EXPECT_EQ(cpu->KUMOGetPC(), place);
      EXPECT_EQ(cpu->KUMOExecSingleStep(1, false, false), KUMO_STATUS_OK);
      EXPECT_EQ(debugger.waitForStop(), 0u);
      EXPECT_EQ(cpu->KUMOGetPC(), end + 4);
    };
    pauseThere(breakpoint, end);
    cpu->KUMOBptClear(breakpoint);
    const uint32_t read =
        setBreakpoint({.type = KUMO_BPT_MEMORY, .triggerType = KUMO_BPT_TRIGGER_ON_READ}, 0x30002000);
    pauseThere(read, end + 4);
  });
}

TEST_F(DebuggingTest, StopsWhenAVariableGetsAnotherValue) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = 0x30001000, variable = 0x30002000;
    // lui a1, 0x30002; sw zero, 0(a1); li a0, 1; sw a0, 0(a1); sw a0, 0(a1); sb a0, 1(a1); j .
    uint32_t code[] = {0x300025b7, 0x0005a023, 0x00100513, 0x00a5a023, 0x00a5a023, 0x00a580a3, 0x0000006f};
    uint32_t zero = 0, done = 0;
    cpu->KUMOMemWrite({.location = {0, start}}, 7, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    cpu->KUMOMemWrite({.location = {0, variable}}, 1, 4, reinterpret_cast<uint8_t*>(&zero), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, start), "");
    const KUMOBptRequest_t change{.type = KUMO_BPT_MEMORY, .triggerType = KUMO_BPT_TRIGGER_ON_MODIFY};
    const uint32_t first = setBreakpoint(change, variable), second = setBreakpoint(change, variable + 1);
    EXPECT_EQ(runToStop(), first);
    EXPECT_EQ(cpu->KUMOGetPC(), start + 16);
    EXPECT_EQ(runToStop(), second);
    EXPECT_EQ(cpu->KUMOGetPC(), start + 24);
  });
}

TEST_F(DebuggingTest, LetsScriptsChangeTheRunningProcessor) {
  debug("firmware/demo.elf", [&] {
    const uint64_t loop = 0x30001000;
    uint32_t code[] = {0x00150513, 0xffdff06f}, done = 0;  // addi a0, a0, 1; j .-4
    cpu->KUMOMemWrite({.location = {0, loop}}, 2, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, loop), "");

    std::atomic<int> hits = 0;
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    const uint64_t processor = processorOf(client);
    client.registerFunction("ec_SOREL_BREAKPOINT_HIT", [&](auto&) { ++hits; });
    listen(client, "SOREL_BREAKPOINT_HIT");
    const sorel::Members inLoop{{"type", "code"}, {"spaceId", 0}, {"address", loop}, {"dontStop", true}};
    auto breakpoint = client.call<uint64_t>(processor, "breakpoint_set", inLoop);
    for (int i = 0; i < 9; ++i) {
      cpu->KUMOExecSingleStep(1, false, false);
      debugger.waitForStop();
    }
    EXPECT_EQ(hits, 5) << "although steps end there";

    EXPECT_EQ(cpu->KUMOExecContinue(), KUMO_STATUS_OK);
    while (hits < 10000) {
      client.call(processor, "breakpoint_delete", {{"bptId", breakpoint}});
      breakpoint = client.call<uint64_t>(processor, "breakpoint_set", inLoop);
    }
  });
}

TEST_F(DebuggingTest, ReportsWhichInstructionResetsTheBoard) {
  debug("firmware/demo.elf", [&] {
    const uint64_t start = cpu->KUMOGetPC(), place = 0x30001000;
    uint32_t code[] = {0x580217b7, 0x20000713, 0x10e7a423}, done = 0;  // writes 0x200 to 0x58021108
    cpu->KUMOMemWrite({.location = {0, place}}, 3, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, place), "");

    std::string hit;
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    const uint64_t processor = processorOf(client);
    client.registerFunction("ec_SOREL_BREAKPOINT_HIT", [&](auto& request) {
      hit = printJson(request.template getArg<sorel::SorelValue>("fields").words(), sorel::JsonFormat::Log);
    });
    listen(client, "SOREL_BREAKPOINT_HIT");
    client.call(processor, "breakpoint_set",
                {{"type", "data"}, {"spaceId", 0}, {"address", 0x58021108}, {"size", 4}, {"rwMode", "w"}});
    EXPECT_NE(runToStop(), 0u);
    EXPECT_EQ(cpu->KUMOGetPC(), start);
    EXPECT_TRUE(hit.starts_with("{PC:805310476 /*0x3000100cu*/")) << hit;
  });
}

TEST_F(DebuggingTest, LetsAScriptTypeWhileTheProgramWaitsForTheUser) {
  int keyboard[2];
  ASSERT_EQ(pipe(keyboard), 0);
  const kt::FileDescriptor former(dup(STDIN_FILENO));
  dup2(keyboard[0], STDIN_FILENO);
  debug("processor/programs/O2/console.elf", [&] {
    cpu->KUMOXfaceAddCallback(&debugger, only({KUMO_CB_AppliOutput, KUMO_CB_ModeChange}).data());
    const auto waitFor = [&](const char* text) {
      const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
      for (bool isThere = false; !isThere && std::chrono::steady_clock::now() < limit;)
        kt::TaskQueue::instance().run([&] { isThere = debugger.output.ends_with(text); });
    };
    cpu->KUMOExecContinue();
    waitFor("> ");
    const uint32_t passed = setBreakpoint({}, cpu->KUMOGetPC());
    cpu->KUMOExecStop();
    EXPECT_EQ(debugger.waitForStop(), 0u) << "the program still waits behind it";
    cpu->KUMOExecContinue();
    cpu->KUMOBptClear(passed);
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    client.call(processorOf(client), "semihosting_provideInputData",
                {{"fDes", 0u}, {"data", sorel::Words{0x0a656e6f}}, {"size", 4u}});
    waitFor("one\n");
  });
  dup2(former.get(), STDIN_FILENO);
  for (const int end : keyboard) close(end);
  EXPECT_EQ(debugger.output, "> one\n");
}

TEST_F(DebuggingTest, ShowsAtAStopWhatTheProgramHasPrintedWithoutALineEnd) {
  const kt::TestFolder folder;
  engine().setParameter("zep_kalu2_board.UART0.out_file", folder / "out");
  debug("firmware/demo.elf", [&] {
    const auto runFor = [&](double seconds) {
      std::unique_ptr<kt::v1_scheduler::Timer> timer;
      kt::TaskQueue::instance().run([&] {
        timer = scheduler->createTimer("pause", [&]() -> uint64_t { return cpu->KUMOExecStop(), 0; });
        timer->set(kt::secondsToTicks(seconds, *scheduler));
      });
      runToStop();
      kt::TaskQueue::instance().run([&] { timer.reset(); });
    };
    runFor(100e-6);
    EXPECT_TRUE(kt::contentsOf(folder / "out").starts_with("Hello from"));

    const uint64_t place = 0x30001000;
    uint32_t code[] = {
        0x00300513, 0x300025b7,              // li a0, 3; lui a1, 0x30002
        0x01f01013, 0x00100073, 0x40705013,  // the call that prints a character
        0x0000006f,                          // j .
    };
    uint32_t text = 'x', done = 0;
    cpu->KUMOMemWrite({.location = {0, place}}, 6, 4, reinterpret_cast<uint8_t*>(code), &done, false);
    cpu->KUMOMemWrite({.location = {0, 0x30002000}}, 1, 4, reinterpret_cast<uint8_t*>(&text), &done, false);
    EXPECT_EQ(setProgramCounter(*cpu, place), "");
    runFor(10e-6);
    EXPECT_EQ(debugger.output, "x");
  });
}

TEST_F(DebuggingTest, AsksForInputAgainIfTheProgramWasHeldForAMoment) {
  debug("processor/programs/O2/console.elf", [&] {
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    const uint64_t processor = processorOf(client);
    const auto hold = [&](bool isHeld) {
      client.call(processor, "perInstanceExecution_setState", {{"enable", !isHeld}});
    };
    std::atomic<int> requests = 0;
    client.registerFunction("ec_SOREL_SEMIHOSTING_INPUT_REQUEST", [&](auto&) {
      if (++requests == 1) return hold(true);
      client.call(processor, "semihosting_provideInputData",
                  {{"fDes", 0u}, {"data", sorel::Words{0x0a656e6f}}, {"size", 4u}});
    });
    client.registerFunction("ec_SOREL_SEMIHOSTING_INPUT_UNBLOCKED", [&](auto&) { hold(false); });
    listen(client, "SOREL_SEMIHOSTING_INPUT_UNBLOCKED");
    listen(client, "SOREL_SEMIHOSTING_INPUT_REQUEST");
    cpu->KUMOExecContinue();
    while (requests < 3 && !engine().isEnding()) std::this_thread::yield();
    cpu->KUMOExecStop();
  });
  EXPECT_TRUE(debugger.output.starts_with("> one\n")) << debugger.output;
}

TEST_F(DebuggingTest, LetsTheModelOfADeviceTakeTurnsWithTheProgram) {
  engine().setParameter("zep_kalu2_board.telnetterminal0.mode", "raw");
  debug("firmware/demo.elf", [&] {
    sorel::SorelInstance client(sorel::findConnection(engine().getGlobalInterface()), "client");
    const auto port =
        client.call<sorel::ResourceReadResult>(find(client, "zep_kalu2_board.telnetterminal0"),
                                               "resource_read", {{"rscIds", std::vector<uint64_t>{0}}});
    kt::SocketTestClient device(static_cast<uint16_t>(port.data.at(0)));
    client.call(processorOf(client), "step_setup", {{"steps", 1}, {"unit", "instruction"}});
    letAMillisecondPass(client);
    ASSERT_EQ(memory(0x0200bff8), 25'000u) << "the turn must replace the step";
    device.receive(std::string_view("Hello from the board. Whatever you type comes back.\r\n").size());
    for (char said = 'a'; said <= 'z'; ++said) {
      if (said == 'z') {  // after a second of silence
        client.call(processorOf(client), "step_setup", {{"steps", 25'000'000}, {"unit", "cycle"}});
        runToStop();
      }
      for (int piece = 0; piece < 3; ++piece) device.send({&said, 1});
      letAMillisecondPass(client);
      char heard[4] = "";
      recv(device.descriptor(), heard, 3, MSG_DONTWAIT);
      EXPECT_EQ(heard, std::string(3, said)) << "not in this turn";
    }
  });
}

TEST_F(DebuggingTest, GivesTheProgramAFile) {
  debugger.file = "one\ntwo\n";
  debug("processor/programs/O2/file.elf", [&] { runToStop(); });
  EXPECT_EQ(debugger.output, "> one\n> two\n");
  EXPECT_EQ(engine().getModelExitRecords().at(0).exitCode, 0);
}

}  // namespace
