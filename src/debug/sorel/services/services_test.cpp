// The services of instances, as their clients use them.
#include <filesystem>

#include "debug/sorel/services/images.h"
#include "debug/sorel/services/memory.h"
#include "debug/sorel/services/register_events.h"
#include "debug/sorel/services/resources.h"
#include "debug/sorel/services/semihosting.h"
#include "debug/sorel/services/simulation.h"
#include "debug/sorel/services/tables.h"
#include "debug/sorel/sorel_fixture.h"

namespace sorel {
namespace {

TEST_F(Sorel, SendsEvents) {
  SorelInstance source(&global, "component.source");
  SorelEventSource& event = source.get<SorelInstanceEvent>().addEventSource(
      {.name = "TICK", .fieldInfos = {{"N", "uint", 8, ""}, {"WHY", "string", 0, ""}}});
  std::vector<std::string> heard;
  std::function<void()> duringEvent = [] {};
  client.registerFunction("ec_test", [&](auto& request) {
    heard.push_back(text(request.template getArg<SorelValue>("fields")));
    std::exchange(duringEvent, [] {})();
  });
  const auto fire = [&](uint64_t n, uint64_t pc = kNone) { event.fire(0, pc, {{"N", n}, {"WHY", "x"}}); };
  const auto call = [&](const char* function, Members args) {
    return client.call(source.info().instId, function, args);
  };

  const uint64_t plain = streamOf(source, "TICK");
  fire(1);
  EXPECT_EQ(heard, std::vector<std::string>{R"({N:1, WHY:"x"})"});

  call("eventStream_setTraceRanges",
       {{"esId", plain}, {"aspect", "N"}, {"ranges", Words{3, 5, ~uint64_t{0}}}});
  for (uint64_t n = 2; n < 8; ++n) fire(n);
  EXPECT_EQ(heard.size(), 4u);
  event.fire(0, kNone, {{"N", Words{9, 9}}});  // ranges don't apply to wide values
  EXPECT_EQ(heard.size(), 5u);
  call("eventStream_setTraceRanges",
       {{"esId", plain}, {"aspect", ":pc"}, {"ranges", Words{0x1000, 0x1FFF, ~uint64_t{0}}}});
  fire(9, 0x2000);
  EXPECT_EQ(heard.size(), 5u);
  EXPECT_NE(errorOf([&] {
              call("eventStream_setTraceRanges", {{"esId", plain}, {"aspect", "WHY"}, {"ranges", Words{}}});
            }),
            "");
  call("eventStream_destroy", {{"esId", plain}});
  EXPECT_EQ(errorOf([&] {
              call("eventStream_enable", {{"esId", plain}});
            }),
            "E_unknown_event_stream_id: Unknown event stream id");

  // The second event is the overflow.
  const uint64_t counter = streamOf(source, "TICK",
                                    {{"counter", true},
                                     {"startVal", ~uint64_t{1}},
                                     {"counterMode", SorelValueMap{{"overflowTrace", true}}}});
  EXPECT_EQ(counter, plain);
  heard.clear();
  for (uint64_t n = 1; n < 5; ++n) fire(n);
  EXPECT_EQ(heard, std::vector<std::string>{R"({N:2, WHY:"x"})"});
  EXPECT_EQ(call("eventStream_getCounter", {{"esId", counter}}), SorelValue(2u));

  // Clients may do anything while the simulation waits for them.
  const uint64_t first = streamOf(source, "TICK", {{"syncEc", true}}),
                 second = streamOf(source, "TICK", {{"syncEc", true}});
  heard.clear();
  duringEvent = [&] {
    fire(2);
    call("eventStream_destroy", {{"esId", first}});
    call("eventStream_destroy", {{"esId", second}});
  };
  fire(1);
  EXPECT_EQ(heard.size(), 3u);
  fire(3);
  EXPECT_EQ(heard.size(), 3u);
}

TEST_F(Sorel, ReportsWhenTheSimulationStartsStopsOrIsChanged) {
  SorelInstance engine(&global, "framework.SimulationEngine"), device(&global, "component.device");
  auto& time = engine.get<SorelInstanceSimulationTime>();
  auto& simulation = engine.get<SorelInstanceSimulation>();
  SimulationTimeObject now{7, 1000, true};
  time.get = [&](SimulationTimeObject& time) {
    time = now;
    return E_ok;
  };
  std::string heard;
  client.registerFunction(
      "ec_test", [&](auto& request) { heard += text(request.template getArg<SorelValue>("fields")); });
  auto& resources = device.get<SorelInstanceResource>();
  resources.beginResourceGroup("All", "");
  resources.addResource("", "R", "").write = [](auto&, auto&) { return E_ok; };
  const auto write = [&] {
    client.call(device.info().instId, "resource_write", {{"rscIds", Words{0}}, {"data", Words{}}});
  };
  streamOf(engine, "SOREL_SIMULATION_TIME_EVENT");
  streamOf(device, "SOREL_STATE_CHANGED");
  write();  // single changes aren't reported while time runs
  now.running = false;
  time.notifySimulationTimeEvent(SorelInstanceSimulationTime::Stop);
  write();
  EXPECT_EQ(heard, "{TICKS:7, TICK_HZ:1000 /*0x3e8u*/, RUNNING:false, REASON:1}{}");

  // Clients that wait for the platform get their answer when it exists.
  uint64_t answered = 0;
  struct Waiter final : SorelInterface {
    explicit Waiter(uint64_t& answered) : answered(answered) {}
    void sorelHandleMessage(WordSpan message) override { answered = Message(message).requestId; }
    uint64_t& answered;
  };
  const uint64_t channel = global.registerChannel(std::make_shared<Waiter>(answered));
  const uint64_t request = global.registerInstance("client.waiter", channel, false).instId << 32 | 5;
  global.sorelHandleMessage(makeRequest("simulation_waitForInstantiation", 0, {}, false, request));
  simulation.notifySimPhase(0, 10);
  EXPECT_EQ(answered, 0u);
  simulation.notifySimPhase(0, SorelInstanceSimulation::kInitialResetLeave);
  EXPECT_EQ(answered, request);
  EXPECT_THROW(simulation.notifySimPhase(0, 20), SorelInternalError);
}

TEST_F(Sorel, ForgetsStreamsOfInstancesThatLeave) {
  SorelInstance source(&global, "component.source");
  SorelEventSource& event = source.get<SorelInstanceEvent>().addEventSource({.name = "TICK"});
  {
    SorelInstance listener(&global, "client.listener");
    client.call(source.info().instId, "eventStream_create",
                {{"evSrcId", event.info.evSrcId}, {"ecInstId", listener.info().instId}});
    EXPECT_TRUE(event.hasStreams());
  }
  EXPECT_FALSE(event.hasStreams());
}

TEST_F(Sorel, ReadsAndWritesResources) {
  SorelInstance device(&global, "component.device");
  auto& resources = device.get<SorelInstanceResource>();
  EXPECT_THROW(resources.addResource("", "LOST", ""), SorelInternalError);
  resources.beginResourceGroup("My registers", "");
  Words value{1, 2};
  auto& wide = resources.addResource("", "3D", "");
  wide.info.bitWidth = 65;
  wide.read = [&](auto&, ResourceReadResult& result) {
    result.data.insert(result.data.end(), value.begin(), value.end());
    result.data.push_back(99);  // more than there is room for
    return E_ok;
  };
  wide.write = [&](auto&, const ResourceWriteValue& written) {
    value.assign(written.data.begin(), written.data.end());
    return E_ok;
  };
  resources.addResource("", "NONE", "").info.bitWidth = 8;
  resources.addResource("string", "NAME", "").read = [](auto&, ResourceReadResult& result) {
    result.strings = {"a", "b"};
    return E_ok;
  };
  const auto call = [&](const char* function, Members args) {
    return client.call(device.info().instId, function, args);
  };
  EXPECT_EQ(text(call("resource_read", {{"rscIds", Words{0, 1, 2}}})),
            R"({data:[1, 2, 0], strings:["a"], error:[1, 57659 /*0xe13bu*/]})");
  EXPECT_EQ(text(call("resource_read", {{"rscIds", Words{}}})), "{data:[]}");
  EXPECT_EQ(text(call("resource_write", {{"rscIds", Words{0}}, {"data", Words{3, 4}}})), "{}");
  EXPECT_EQ(value, (Words{3, 4}));
  EXPECT_EQ(errorOf([&] {
              call("resource_write", {{"rscIds", Words{0, 0}}, {"data", Words{5, 6, 7}}});
            }),
            "E_data_size_error: Not enough data for specified resources.");
  EXPECT_EQ(text(call("resource_getListOfResourceGroups", {})),
            R"([{name:"My registers", cname:"My_registers", resourceList:[0, 1, 2]}])");
  EXPECT_EQ(text(call("resource_getList", {{"rscId", 0}})),
            R"([{rscId:0, name:"3D", cname:"_3D", bitWidth:65 /*0x41u*/}])");
  EXPECT_EQ(errorOf([&] {
              call("resource_getResourceInfo", {{"name", "X"}, {"group", "My registers"}});
            }),
            "E_unknown_resource_name: Unknown resource name.");
}

TEST_F(Sorel, ReportsReadsAndChangesOfRegisters) {
  SorelInstance device(&global, "component.timer");
  SorelInstance engine(&global, "framework.SimulationEngine");
  engine.get<SorelInstanceSimulationTime>().get = [](auto& time) { return time = {5, 1, false}, E_ok; };
  auto& resources = device.get<SorelInstanceResource>();
  auto& events = device.get<SorelInstanceRegisterEvents>();
  resources.beginResourceGroup("Timer", "");
  RegisterEvent& changes = events.begin(RegisterEvent::Kind::Update, "CHANGE", "");
  uint64_t ticks = 8;
  auto& count = resources.addRegister("COUNT", 16, "");
  count.read = [&](auto&, auto& result) { return result.data.push_back(ticks), E_ok; };
  count.write = [&](auto&, auto& value) { return ticks = value.data[0], E_ok; };
  const auto& low = resources.addField(count, "LOW", 4, "", 0);
  resources.addRegister("WIDE", 32, "");
  events.finalize();
  EXPECT_EQ(low.info.parentRscId, 0u);
  EXPECT_EQ(changes.findField("NEW_VALUE")->sizeInBytes, 4u);
  events.begin(RegisterEvent::Kind::Read, "MIXED", "");
  resources.addRegister("NUMBER", 32, "");
  resources.addStringRegister("TEXT", "");
  EXPECT_EQ(errorOf([&] { events.finalize(); }),
            "E_internal_error: Register event has mismatched resource types");

  std::vector<std::string> heard;
  client.registerFunction("ec_test", [&](auto& request) {
    heard.push_back(text(request.template getArg<SorelValue>("fields")));
  });
  EXPECT_EQ(errorOf([&] {
              streamOf(device, "CHANGE", {{"fields", std::vector<std::string>{"OTHER"}}});
            }),
            "E_error_enabling_event_stream: Failed to enable event stream");
  streamOf(device, "CHANGE", {{"fields", std::vector<std::string>{"OLD_VALUE", "NEW_VALUE"}}});
  client.call(device.info().instId, "resource_write", {{"rscIds", Words{0}}, {"data", Words{7}}});
  device.get<SorelInstanceBreakpoint>();
  streamOf(device, "SOREL_BREAKPOINT_HIT");
  const auto set = [&](const char* rwMode) {
    client.call(device.info().instId, "breakpoint_set",
                {{"type", "register"}, {"rscId", 0}, {"rwMode", rwMode}, {"dontStop", true}});
  };
  EXPECT_EQ(errorOf([&] { set("r"); }), "E_error_setting_breakpoint: Fail to set the breakpoint");
  set("rw");
  changes.access({0, 7, 6}, {.time = 9, .pc = 4});
  EXPECT_EQ(heard, (std::vector<std::string>{
                       "{OLD_VALUE:8, NEW_VALUE:7}", "{OLD_VALUE:7, NEW_VALUE:6}",
                       "{PC:4, BPT_ID:0, PC_SPACE_ID:0, DONT_STOP:true, ACCESS_RW:\"w\", ACCESS_DATA:[6]}"}));

  streamOf(device, "CHANGE", {{"fields", std::vector<std::string>{}}});
  changes.access({0, 6, 5, true}, {});
  EXPECT_EQ(heard.back(), "{REGISTER:0, DEBUG:true, OLD_VALUE:6, NEW_VALUE:5}");

  int stops = 0;
  engine.get<SorelInstanceSimulationTime>().stop = [&] { return ++stops, E_not_implemented; };
  client.call(device.info().instId, "breakpoint_set", {{"type", "register"}, {"rscId", 0}});
  EXPECT_NO_THROW(changes.access({0, 5, 4}, {})) << "this engine can't stop, but the program goes on";
  EXPECT_EQ(stops, 1) << "for one breakpoint: the other one has dontStop";
}

TEST_F(Sorel, ChecksMemoryAccesses) {
  SorelInstance device(&global, "component.ram");
  auto& space = device.get<SorelInstanceMemory>().addMemorySpace("ram");
  space.info.maxAddr = 0xFFF;
  space.read = [](MemoryAccess& access) {
    access.data[0] = access.address;
    return E_ok;
  };
  const auto read = [&](uint64_t space, uint64_t address, uint64_t width, uint64_t count) {
    return text(
        client.call(device.info().instId, "memory_read",
                    {{"spaceId", space}, {"address", address}, {"byteWidth", width}, {"count", count}}));
  };
  EXPECT_EQ(read(0, 8, 4, 3), "{data:[8, 0]}");
  const std::pair<std::array<uint64_t, 4>, const char*> refusals[] = {
      {{1, 0, 1, 1}, "E_unknown_memory_space_id: Unknown memory space id."},
      {{0, 0x1000, 1, 1}, "E_address_out_of_range: address must be within [minAddr...maxAddr]"},
      {{0, 0, 0, 1}, "E_data_size_error: byteWidth must be power of 2"},
      {{0, 2, 4, 1}, "E_unaligned_access: address must be naturally aligned"},
      {{0, 0, 4, 0}, "E_data_size_error: Count must be non-zero"},
      {{0, 0, uint64_t{1} << 63, 2}, "E_data_size_error: The access is too large"},
  };
  for (const auto& [a, refusal] : refusals) {
    EXPECT_EQ(errorOf([&, a = a] { read(a[0], a[1], a[2], a[3]); }), refusal);
  }
  const auto write = [&](Words data) {
    client.call(device.info().instId, "memory_write",
                {{"spaceId", 0}, {"address", 0}, {"byteWidth", 4}, {"count", 3}, {"data", data}});
  };
  EXPECT_EQ(errorOf([&] { write({1}); }), "E_data_size_error: Not enough data for count elements");
  EXPECT_EQ(errorOf([&] {
              write({1, 2, 3});
            }),
            "E_data_size_error: More data than count elements need: they are packed into 64-bit words");
}

TEST_F(Sorel, ChecksRequestsToTablesAndImages) {
  SorelInstance device(&global, "component.core");
  const uint64_t id = device.info().instId;
  auto& table = device.get<SorelInstanceTable>().addTable("rows");
  table.info.minIndex = 1;
  table.info.maxIndex = 4;
  table.read = [](uint64_t index, uint64_t, auto& result) {
    result.data.push_back({index, {{"A", true}}});
    return E_ok;
  };
  std::string loaded;
  device.get<SorelInstanceImage>().loadData = [&](const std::string& path, auto data) {
    loaded = path + std::to_string(data.size());
  };
  const auto readRows = [&](uint64_t table, uint64_t index, uint64_t count) -> std::function<void()> {
    return [=, this] {
      client.call(id, "table_read", {{"tableId", table}, {"index", index}, {"count", count}});
    };
  };
  const auto loadData = [&](Members args) -> std::function<void()> {
    return [=, this] { client.call(id, "image_loadData", args); };
  };
  const std::pair<std::function<void()>, const char*> cases[] = {
      {readRows(0, 4, 1), ""},
      {readRows(0, 0, 0), ""},
      {readRows(1, 1, 1), "E_unknown_table_id: Unknown table id."},
      {readRows(0, 0, 1), "E_index_out_of_range: Index is smaller than minIndex."},
      {readRows(0, 4, 2), "E_index_out_of_range: Index plus count is larger than maxIndex."},
      {readRows(0, 1, UINT64_MAX), "E_index_out_of_range: Index plus count is overflowed."},
      {loadData({{"data", Words{1, 2}}, {"size", 9}, {"path", "x"}}), ""},
      {loadData({{"data", Words{1}}, {"size", 9}}),
       "E_data_size_error: The length of data is always floor((size+7)/8)"},
      {loadData({{"data", Words{1}}, {"size", 8}, {"rawAddr", 0}}),
       "E_missing_mandatory_argument: Both rawAddr and rawSpaceId must be specified"},
      {[&] {
         client.call(id, "image_loadFile", {{"path", "x"}});
       },
       "E_not_implemented: Failed to load image from file 'x'"},
  };
  for (const auto& [request, refusal] : cases) EXPECT_EQ(errorOf(request), refusal);
  EXPECT_EQ(loaded, "x9");
  const char* const program = "/proc/self/exe";
  const uint64_t tag = client.get<SorelInstanceImage_Callback>().openImage(program);
  client.call(id, "image_loadDataPull", {{"tag", tag}});
  EXPECT_EQ(loaded, std::to_string(std::filesystem::file_size(program))) << "pulled piece by piece";
  EXPECT_EQ(text(client.call(id, "table_read", {{"tableId", 0}, {"index", 2}})),
            "{data:[{index:2, row:{A:true}}]}");
}

TEST_F(Sorel, HandsOutInputByLinesAndOffersCallsToEachClient) {
  SorelInstance device(&global, "component.core");
  auto& semihosting = device.get<SorelInstanceSemihosting>();
  const uint64_t id = device.info().instId;
  const auto provide = [&](uint64_t size) {
    return errorOf([&] {
      client.call(id, "semihosting_provideInputData",
                  {{"fDes", 0}, {"data", Words{0x6463'0a62'61}}, {"size", size}});
    });
  };
  EXPECT_EQ(semihosting.readInput(0, 10), "") << "there is nobody to ask";
  EXPECT_EQ(provide(9), "E_data_size_error: size parameter is too large for the amount of data provided");
  EXPECT_EQ(provide(5), "");
  EXPECT_EQ(semihosting.readInput(0, 10), "ab\n");
  EXPECT_EQ(semihosting.readInput(0, 1), "c");
  EXPECT_EQ(provide(5), "");
  EXPECT_EQ(semihosting.readInput(0, 5, SorelInstanceSemihosting::Raw), "dab\nc");

  EXPECT_EQ(semihosting.semihostingCall(1, 2), std::nullopt);
  semihosting.enableExtensions();
  EXPECT_EQ(errorOf([&] {
              client.call(id, "semihosting_return", {{"retval", 1}});
            }),
            "E_invalid_context: Unprompted semihosting_return() call.");
  EXPECT_EQ(errorOf([&] { streamOf(device, "SOREL_SEMIHOSTING_CALL_EXTENSION"); }),
            "E_error_enabling_event_stream: Failed to enable event stream");
  int offers = 0;
  client.registerFunction("ec_test", [&](auto&) {
    const bool first = ++offers == 1;
    client.call(id, first ? "semihosting_notImplemented" : "semihosting_return", {{"retval", 7}});
  });
  for (int i = 0; i < 3; ++i) streamOf(device, "SOREL_SEMIHOSTING_CALL_EXTENSION", {{"syncEc", true}});
  EXPECT_EQ(semihosting.semihostingCall(1, 2), 7u);
  EXPECT_EQ(offers, 2);
}

}  // namespace
}  // namespace sorel
