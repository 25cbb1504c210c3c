#include "runtime/simulation_engine.h"

#include "debug/sorel/components/adapter.h"
#include "debug/sorel/global_instance.h"
#include "debug/sorel/simulation_access.h"
#include "foundations/name_filter.h"
#include "foundations/test_folder.h"
#include "foundations/text.h"
#include "trace/component_trace.h"

#include "runtime/checkpoints.h"
#include "runtime/platform_module.h"
#include "runtime/simulation_fixture.h"

namespace scx {
namespace {

using eslapi::KUMO_STATUS_OK;

std::string story;  // what happened to the platform's components, in order

/// A processor without a program: it counts cycles and can be asked to end the run.
struct Core final : kt::WroughtComponent, eslapi::KUMO {
  static const kt::ComponentType& type();
  explicit Core(const kt::Creation& creation) : WroughtComponent(creation) {
    registerKUMO("", this);
    trace.registerEventSource(exitCode);
  }

  void onInit() override {
    if (speed == 98) throw std::runtime_error("too fast");
    story += getName() + ".init ";
  }
  void onReset(int) override {
    story += getName() + ".reset ";
    if (speed == 99) exitCode.fire(3, "semihosting", "done");
  }
  void onInterrupt() override { story += getName() + ".interrupt "; }
  void onTerminate() override {
    story += getName() + ".terminate ";
    if (speed == 97) throw std::runtime_error("too slow");
  }

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    auto* found = KUMO::ObtainInterface(name, minRevision, actualRevision);
    return found ? found : trace.ObtainInterface(name, minRevision, actualRevision);
  }
  Status KUMOXfaceGetFeatures(eslapi::KUMOTargetFeatures_t* features) override {
    features->nPCRegNum = 15;
    features->nrMemSpaces = 1;
    features->handledBreakpoints = 1;
    return KUMO_STATUS_OK;
  }
  Status KUMOXfaceBypass(uint32_t, const char* command, uint32_t, char*) override {
    story += getName() + "." + command + " ";
    pc = 0x1000;
    return KUMO_STATUS_OK;
  }
  Status KUMORegRead(uint32_t, eslapi::KUMORegValue_t* reg, uint32_t* count, bool) override {
    std::memcpy(reg->bytes.data(), &pc, sizeof pc);
    *count = 1;
    return KUMO_STATUS_OK;
  }
  Status KUMORegWrite(uint32_t, eslapi::KUMORegValue_t* reg, uint32_t* count, bool) override {
    std::memcpy(&pc, reg->bytes.data(), sizeof pc);
    story += getName() + kt::formatText(".pc=%llx ", (unsigned long long)pc);
    *count = 1;
    return KUMO_STATUS_OK;
  }

  uint64_t pc = 0;
  int64_t speed = 0;
  kt::ComponentTrace trace;
  kt::EventSource<int32_t, std::string_view, std::string_view> exitCode{
      "ArchMsg.Error.exit_code",
      "The program has ended",
      {{"EXITCODE", "Its result"}, {"KIND", "What ended it", 20}, {"REASON", "Why", 20}}};
};

const kt::ComponentType& Core::type() {
  static const kt::ComponentType type{.name = "Core",
                                      .description = "Runs nothing",
                                      .kind = "Core",
                                      .executesSoftware = true,
                                      .parameters = {{"speed", &Core::speed, 7, {1, 100}, "Cycles per tick"}},
                                      .make = kt::make<Core>};
  return type;
}

const kt::ComponentType& boardType() {
  static const kt::ComponentType type{.name = "Board",
                                      .description = "Two cores",
                                      .children = {{"cpu0", Core::type()}, {"cpu1", Core::type()}},
                                      .make = kt::make<kt::WroughtComponent>};
  return type;
}

struct Engine : Simulation {
  Engine() {
    setenv("QN_SCX_DISABLE_BANNER", "1", 1);
    story.clear();
    SimulationEngine::create("board", *controller);
    module = std::make_unique<PlatformModule>("board", boardType());
  }
  ~Engine() override {
    module.reset();
    SimulationEngine::destroy();
  }
  /// Ends the run at a simulated time, as a model would.
  void runFor(uint64_t ticks) {
    auto timer = scheduler->createTimer("end", [] { return getSimulationEngine().requestShutdown(), 0; });
    timer->set(ticks);
    sc_core::sc_start();
  }
  SimulationEngine& engine() { return getSimulationEngine(); }

  std::unique_ptr<PlatformModule> module;
};

TEST_F(Engine, DrivesThePlatformThroughItsLifeCycle) {
  EXPECT_STREQ(module->kind(), "scx_evs_Board");
  engine().loadApplicationAll("demo.elf");
  engine().settings.startAddresses = {{"cpu1", 0x80}};
  kt::TaskQueue::instance().post([] { story += "client "; });  // must wait until the program is loaded
  runFor(1000);
  EXPECT_EQ(scheduler->getCurrentTime(), 1000u);
  EXPECT_EQ(
      story,
      "cpu0.init cpu1.init cpu0.reset cpu1.reset cpu0.LoadApp:demo.elf cpu1.pc=1000 cpu1.pc=80 client cpu0.interrupt cpu1.interrupt cpu0.terminate cpu1.terminate ");
  EXPECT_EQ(engine().getModelErrorCount(), 0u);
}

TEST_F(Engine, CollectsExitCodesAndErrorsOfModels) {
  EXPECT_TRUE(engine().setParameter("cpu1.speed", "99"));
  runFor(10);
  ASSERT_EQ(engine().getModelExitRecords().size(), 1u);
  const auto& [code, component, kind, reason] = engine().getModelExitRecords()[0];
  EXPECT_EQ(code, 3);
  EXPECT_EQ(component + " " + kind + " " + reason, "board.cpu1 semihosting done");
}

TEST_F(Engine, EndsWithAPlatformThatCouldNotBeBuilt) {
  EXPECT_TRUE(engine().setParameter("cpu1.speed", "98"));
  engine().settings.memoryDumps = {{.instance = "cpu0", .file = "/dev/null", .size = 4}};
  engine().settings.statistics = true;
  EXPECT_ANY_THROW(sc_core::sc_start());
  module.reset();
  EXPECT_EQ(story, "cpu0.init cpu0.interrupt cpu1.interrupt cpu0.terminate cpu1.terminate ");
}

TEST_F(Engine, ShowsAnErrorAtTheEndAndContinues) {
  const kt::TestFolder folder;
  engine().settings.memoryDumps = {{.instance = "cpu9", .file = "/dev/null", .size = 4}};
  engine().settings.saveDirectory = folder.path;
  testing::internal::CaptureStdout();
  EXPECT_NO_THROW(runFor(10));  // SystemC throws errors and hides them unless it is told otherwise
  EXPECT_NE(testing::internal::GetCapturedStdout().find("'cpu9' not found"), std::string::npos);
  EXPECT_FALSE(std::filesystem::is_empty(folder.path)) << "the checkpoint is still saved";
  EXPECT_TRUE(story.ends_with("cpu0.terminate cpu1.terminate ")) << story;
}

TEST_F(Engine, EndsProperlyAlthoughAComponentFailsToEnd) {
  EXPECT_TRUE(engine().setParameter("cpu1.speed", "97"));
  engine().settings.statistics = true;
  testing::internal::CaptureStdout();
  EXPECT_ANY_THROW(runFor(10));
  EXPECT_NE(testing::internal::GetCapturedStdout().find("Simulated time"), std::string::npos);
}

TEST_F(Engine, SetsOnlyWhatTheProgramAroundItHasNotSet) {
  scheduler->setGlobalQuantum(0);  // as in a new process
  scheduler->setMinSyncLatency(10);
  engine().connect();
  EXPECT_EQ(scheduler->getGlobalQuantum(), 100'000'000u);
  EXPECT_EQ(scheduler->getMinSyncLatency(), 10u);
}

TEST_F(Engine, RestoresTheSchedulersSettingsUnlessTheUserHasSetThem) {
  const kt::TestFolder folder;
  const cp::Files files(folder.path, "engine");
  RunSettings settings;
  const auto checkpoint = makeEngineCheckpoint(*scheduler, settings);
  scheduler->setGlobalQuantum(1000);
  scheduler->setMinSyncLatency(10);
  EXPECT_EQ(checkpoint->save(files), "");
  scheduler->setGlobalQuantum(*(settings.globalQuantum = 500));
  scheduler->setMinSyncLatency(5);
  EXPECT_EQ(checkpoint->restore(files), "");
  EXPECT_EQ(scheduler->getGlobalQuantum(), 500u);
  EXPECT_EQ(scheduler->getMinSyncLatency(), 10u);
}

TEST_F(Engine, CanEndBeforeItHasStarted) {
  engine().requestShutdown();
  runFor(10);
  EXPECT_EQ(scheduler->getCurrentTime(), 0u);
}

TEST_F(Engine, EndsTheRunBeforeSimulatedTimeDoes) {
  auto timer = scheduler->createTimer("hourly", [] { return 3600 * 1'000'000'000'000; });
  timer->set(1);
  sc_core::sc_start();
  EXPECT_EQ(engine().getModelErrorCount(), 1u);
  EXPECT_GT(kt::ticksToSeconds(scheduler->getCurrentTime(), *scheduler), 213 * 24 * 3600);
}

TEST_F(Engine, ListsThePlatformInsteadOfRunningIt) {
  engine().settings.listInstances = true;
  testing::internal::CaptureStdout();
  sc_core::sc_start();
  const std::string line = "#" + std::string(94, '-') + "\n";
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_EQ(
      text.substr(0, text.find("\nInfo")),
      "# Instances:\n"
      "# Instance id: instance name (SW: y/n, component, type, version) : description\n" +
          line +
          "# Instance  0: board                            (SW: no ,Board,Peripheral,11.14.24) : Two cores\n"
          "# Instance  1: board.cpu0                       (SW: yes,Core,Core,11.14.24) : Runs nothing\n"
          "# Instance  2: board.cpu1                       (SW: yes,Core,Core,11.14.24) : Runs nothing\n" +
          line);
  EXPECT_EQ(story.find("reset"), std::string::npos);
}

/// A target of a program that embeds the platform.
struct Probe final : eslapi::KUMO {
  Status KUMOExecLoadApplication(const char* file, bool, bool, const char*) override {
    program = file;
    return KUMO_STATUS_OK;
  }
  Status KUMOGetParameterInfo(const char* name, eslapi::KUMOParameterInfo_t* info) override {
    const bool isGain = std::string_view(name) == "gain", isOffset = std::string_view(name) == "offset";
    if (!isGain && !isOffset) return eslapi::KUMO_STATUS_IllegalArgument;
    info->name = name;
    info->dataType = eslapi::KUMO_PARAM_INT;
    if (isGain) info->maxValue = 10;
    return KUMO_STATUS_OK;
  }
  Status KUMOSetParameters(uint32_t, eslapi::KUMOParameterValue_t* value,
                           eslapi::KUMOFactoryErrorMessage_t*) override {
    gain = value->intValue;
    return KUMO_STATUS_OK;
  }
  std::string program;
  int64_t gain = 0;
};

TEST_F(Engine, LoadsProgramsAndSetsParametersOfEmbeddersTargets) {
  Probe probe, other;
  engine().targets().registerTarget({"lab.probe", "Probe", "Tool"}, probe);
  engine().targets().registerTarget({"lab.probe", "Probe", "Tool"}, other);
  EXPECT_TRUE(engine().setParameter("lab.probe.gain", "7"));
  EXPECT_FALSE(engine().setParameter("lab.probe.gain", "11"));
  EXPECT_EQ(probe.gain, 7);
  EXPECT_TRUE(engine().setParameter("lab.probe.offset", "-20")) << "it has no limits";
  int16_t speed = 0;
  EXPECT_TRUE(engine().getParameter("cpu0.speed", speed));
  EXPECT_EQ(speed, 7);
  engine().loadApplication("lab.*", "probe.elf");
  runFor(10);
  EXPECT_EQ(probe.program, "probe.elf");
  EXPECT_EQ(other.program, "");
}

TEST_F(Engine, StopsUsingATargetThatIsRemoved) {
  auto probe = std::make_unique<Probe>();
  Probe other;
  engine().targets().registerTarget({"lab.probe", "Probe", "Tool"}, *probe);
  engine().targets().registerTarget({"lab.other", "Other", "Tool"}, other);
  engine().connect();
  auto* sorelInterface = eslapi::obtain<kt::KUSorelInterface>(engine().getGlobalInterface());
  sorel::SorelInstance client(sorelInterface->getSorelConnection(), "client");
  const auto find = [&client](const char* name) {
    return client.call<sorel::InstanceInfo>(0, "instanceRegistry_getInstanceInfoByName",
                                            {{"instName", name}});
  };
  EXPECT_NO_THROW(find("component.board.probe"));
  engine().targets().unregisterTarget("lab.probe");
  probe.reset();
  EXPECT_EQ(engine().targets().find("lab.probe"), nullptr);
  EXPECT_THROW(find("component.board.probe"), sorel::SorelErrorException);
  const auto properties = client.call<std::map<std::string, sorel::SorelValue>>(
      find("component.board.other").instId, "instance_getProperties");
  EXPECT_EQ(properties.at("componentName").toString(), "Other") << "although it has moved in the list";
  engine().targets().unregisterTarget("lab.other");
}

/// Lets the simulation run from its first pause to a second one, and ends it there.
struct ShortVisit final : scx_simcallback_if {
  explicit ShortVisit(scx_simcontrol_if& controller) : controller(controller) {}
  void notify_running() override { controller.stop(); }
  void notify_stopped() override { ++pauses == 1 ? controller.run() : controller.shutdown(); }
  scx_simcontrol_if& controller;
  int pauses = 0;
};

TEST_F(Engine, TellsClientsWhenTimeStartsAndStops) {
  engine().enableDebug(false, false, true);
  engine().connect();
  engine().init();
  auto* sorelInterface = eslapi::obtain<kt::KUSorelInterface>(engine().getGlobalInterface());
  sorel::SorelInstance client(sorelInterface->getSorelConnection(), "client");
  std::vector<bool> told;
  client.registerFunction("ec_time", [&](const sorel::SorelIncomingRequest& request) {
    told.push_back(request.getArg<sorel::SorelValueMap>("fields").at("RUNNING").toBool());
  });
  const auto source = client.call<sorel::EventSourceInfo>(sorel::kEngineId, "event_getEventSource",
                                                          {{"name", "SOREL_SIMULATION_TIME_EVENT"}});
  client.call(sorel::kEngineId, "eventStream_create",
              {{"evSrcId", source.evSrcId}, {"ecInstId", client.info().instId}, {"ecFunc", "ec_time"}});
  ShortVisit visit(*controller);
  controller->add_callback(visit);
  sc_core::sc_start();
  EXPECT_EQ(visit.pauses, 2);
  EXPECT_EQ(told, (std::vector<bool>{true, false})) << "the first pause comes before the start";
}

/// What a plug-in can put in the place of the simulation, to see what debuggers and scripts do.
struct StandIn final : eslapi::KUMOSimulation {
  explicit StandIn(eslapi::KUMOSimulation& real) : real(real) {}
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<eslapi::KUMOSimulation>(this, name, minRevision, actualRevision);
  }
  void Release(bool) override {}
  void AddCallbackObject(eslapi::KUMOSimulationCallback*) override {}
  void RemoveCallbackObject(eslapi::KUMOSimulationCallback*) override {}
  eslapi::KUMOReturn_t GetTargetInfos(uint32_t start, uint32_t desired, eslapi::KUMOTargetInfo_t* infos,
                                      uint32_t* count) override {
    return real.GetTargetInfos(start, desired, infos, count);
  }
  eslapi::KUMO* GetTarget(uint32_t) override { return &view; }

  struct View final : eslapi::KUMO {
    Status KUMOXfaceBypass(uint32_t, const char*, uint32_t, char*) override {
      isAsked = true;
      return eslapi::KUMO_STATUS_CmdNotSupported;
    }
    bool isAsked = false;
  } view;
  eslapi::KUMOSimulation& real;
};

TEST_F(Engine, ShowsScriptsTheTargetsThatAPluginShows) {
  Probe probe;
  StandIn standIn(engine().targets());
  engine().targets().registerTarget({"lab.probe", "Probe", "Tool"}, probe);
  registerAs<eslapi::KUMOSimulation>(engine().targets().registry, &standIn);
  engine().connect();
  auto* sorelInterface = eslapi::obtain<kt::KUSorelInterface>(engine().getGlobalInterface());
  sorel::SorelInstance client(sorelInterface->getSorelConnection(), "client");
  const auto find = [&client] {
    return client.call<sorel::InstanceInfo>(0, "instanceRegistry_getInstanceInfoByName",
                                            {{"instName", "component.board.probe"}});
  };
  client.call(find().instId, "instance_getProperties");
  EXPECT_TRUE(standIn.view.isAsked);
  engine().targets().unregisterTarget("lab.probe");
  EXPECT_THROW(find(), sorel::SorelErrorException);
}

TEST_F(Engine, EndsQuietlyWhenTheProgramAroundItStopsSystemC) {
  using sc_core::sc_report_handler;
  const int before = sc_report_handler::get_count(sc_core::SC_WARNING);
  sc_core::sc_start(10, sc_core::SC_NS);
  sc_core::sc_stop();
  EXPECT_TRUE(story.ends_with("cpu0.terminate cpu1.terminate ")) << story;
  EXPECT_EQ(sc_report_handler::get_count(sc_core::SC_WARNING), before);
}

TEST_F(Engine, LoadsThePluginsOfTheEnvironmentWithoutACommandLine) {
  setenv("QN_PLUGINS", "<<internal><Nothing>>", 1);
  engine().connect();
  unsetenv("QN_PLUGINS");
  EXPECT_EQ(engine().plugins.failures(), 1u);
}

TEST_F(Engine, RefusesAPluginThatIsLoadedTooLate) {
  engine().connect();
  engine().loadPlugins({"<<internal><DataPrefetch>>"});
  EXPECT_EQ(engine().plugins.failures(), 1u);
}

TEST_F(Engine, AcceptsReportsOfWhatIsUsed) {
  EXPECT_TRUE(kt::reportAnalytics(&engine(), "ZurnIP", "Core"));
  EXPECT_FALSE(kt::reportAnalytics(nullptr, "ZurnIP", "Core"));
}

struct Filter {
  Filter() {
    filter.addExclusion("*");
    filter.addInclusion("[cpu");
    filter.addInclusion("cpu0.*");
  }
  kt::GlobalSystemAttributes filter;
};
struct FilteredEngine : Filter, Engine {};

TEST_F(FilteredEngine, HasOnlyTheParametersThatPassAFilter) {
  engine().plugins.load("<<internal><DataPrefetch>>");
  const auto values = engine().listParameterValues();
  ASSERT_EQ(values.size(), 1u);
  EXPECT_EQ(values.begin()->first, "cpu0.speed");
  EXPECT_FALSE(engine().setParameter("cpu1.speed", "2"));
  EXPECT_TRUE(engine().setParameter("cpu0.speed", "2"));
}

/// A wrapper that counts calls and passes them on.
struct Listener final : eslapi::KUMO {
  Listener(eslapi::KUMO& listenedTo) : view(listenedTo) {}
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    auto* self = KUMO::ObtainInterface(name, minRevision, actualRevision);
    return self ? self : view.ObtainInterface(name, minRevision, actualRevision);
  }
  Status KUMORegGetGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMORegGroup_t* groups) override {
    ++calls;
    return view.KUMORegGetGroups(start, desired, actual, groups);
  }
  int calls = 0;
  eslapi::KUMO& view;
};

TEST_F(Engine, LetsAWrapperReceiveTheCallsToADebugView) {
  engine().targets().makeWrapper = [](const std::string& instance,
                                      eslapi::KUMO& view) -> std::unique_ptr<eslapi::KUMO> {
    if (instance != "board.cpu0") return nullptr;
    return std::make_unique<Listener>(view);
  };
  engine().connect();
  engine().init();
  const auto* target = engine().targets().find("cpu0");
  EXPECT_EQ(engine().targets().find(target->ownView), target) << "components ask with their own view";
  EXPECT_TRUE(eslapi::obtain<kt::ComponentTrace>(target->debugView));

  sorel::SorelGlobalInstance global;
  const kt::KTTraceManager traces({});
  const sorel::KUMOSorelAdapterManager components(global, engine().targets(), traces, *scheduler);
  sorel::SorelInstance client(&global, "client");
  const auto cpu = client.call<sorel::InstanceInfo>(0, "instanceRegistry_getInstanceInfoByName",
                                                    {{"instName", "component.cpu0"}});
  client.call(cpu.instId, "instance_getProperties");
  EXPECT_GT(static_cast<Listener&>(*target->wrapper).calls, 0);
}

TEST_F(Engine, LetsDebuggersFindInstancesAndEndTheRun) {
  engine().connect();
  engine().init();
  auto* simulation =
      kt::ComponentRegistry::obtain<eslapi::KUMOSimulation>(engine().getGlobalInterface(), "kumoSimulation");
  ASSERT_TRUE(simulation);
  std::vector<eslapi::KUMOTargetInfo_t> infos(5);
  uint32_t count = 0;
  EXPECT_EQ(simulation->GetTargetInfos(1, 1, infos.data(), &count), KUMO_STATUS_OK);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(infos[0].instanceName, "cpu0") << "without the platform's name";
  EXPECT_EQ(simulation->GetTargetInfos(7, 5, infos.data(), &count), KUMO_STATUS_OK);
  EXPECT_EQ(count, 0u);
  EXPECT_TRUE(simulation->GetTarget(infos[0].id));
  EXPECT_FALSE(simulation->GetTarget(3));

  auto* broker = eslapi::obtain<eslapi::KUMOBroker>(simulation);
  EXPECT_EQ(broker->GetSimulationFactories(0, 1, &count, nullptr), eslapi::KUMO_STATUS_IllegalArgument);
  EXPECT_FALSE(broker->SelectSimulation(1, nullptr, nullptr));
  EXPECT_EQ(broker->SelectSimulation(0, nullptr, nullptr), simulation);
  broker->SelectSimulation(0, nullptr, nullptr);
  engine().targets().shutdownOnRelease = true;
  simulation->Release(false);
  EXPECT_FALSE(engine().isEnding());
  simulation->Release(false);
  EXPECT_TRUE(engine().isEnding()) << "the last debugger has left";
}

}  // namespace
}  // namespace scx
