// Instances, their services and clients over TCP, as debuggers and scripts use them.
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "debug/sorel/global_instance.h"
#include "debug/sorel/json_text.h"
#include "debug/sorel/services/images.h"
#include "debug/sorel/services/memory.h"
#include "debug/sorel/services/register_events.h"
#include "debug/sorel/services/resources.h"
#include "debug/sorel/services/simulation.h"
#include "debug/sorel/services/tables.h"
#include "debug/sorel/transport/websocket.h"
#include "framework/socket_test_client.h"
#include "framework/tasks.h"

namespace sorel {
namespace {

std::string errorOf(auto action) {
  try {
    action();
  } catch (const SorelErrorException& error) {
    return std::string(errorCodeName(error.getCode())) + ": " + error.getMessage();
  }
  return "";
}

std::string text(const SorelValue& value) {
  SorelU64JsonWriter writer;
  writer.write(value);
  return printJson(writer.words(), JsonFormat::Log);
}

class Sorel : public testing::Test {
 protected:
  SorelGlobalInstance global;
  SorelInstance client{&global, "client.test"};

  uint64_t streamOf(SorelInstance& source, const char* event, Members more = {}) {
    const auto info =
        client.call<EventSourceInfo>(source.info().instId, "event_getEventSource", {{"name", event}});
    Members args{{"evSrcId", info.evSrcId}, {"ecInstId", client.info().instId}, {"ecFunc", "ec_test"}};
    args.insert(args.end(), more.begin(), more.end());
    return client.call<uint64_t>(source.info().instId, "eventStream_create", args);
  }
};

TEST_F(Sorel, GivesInstancesIdsAndNames) {
  const auto names = [&](const char* prefix) {
    return text(client.call(0, "instanceRegistry_getList", {{"prefix", prefix}}));
  };
  EXPECT_EQ(client.info().instId, 2u);
  EXPECT_EQ(names("framework"), R"([{instId:0, instName:"framework.GlobalInstance"}])");
  SorelInstance engine(&global, "framework.SimulationEngine");
  EXPECT_EQ(engine.info().instId, 1u);
  {
    SorelInstance second(&global, "client.test", true), third(&global, "client.test", true);
    EXPECT_EQ(second.info().instName, "client.test_1");
    EXPECT_EQ(third.info().instName, "client.test_2");
  }
  SorelInstance board(&global, "component.board"), boards(&global, "component.boards");
  EXPECT_EQ(board.info().instId, 3u);  // the id that was given back last
  EXPECT_EQ(names("component.board"), R"([{instId:3, instName:"component.board"}])");
  EXPECT_EQ(errorOf([&] { SorelInstance(&global, "client.test"); }),
            "E_instance_already_registered: instance \"client.test\" already registered and uniquify=false");
  EXPECT_EQ(
      errorOf([&] { client.call(77, "instance_ping"); }),
      "E_unknown_instance_id: unknown instance id in sorelHandleMessage(), instance id not registered in instance registry");
  EXPECT_EQ(errorOf([&] {
              client.call(0, "instanceRegistry_unregisterInstance", {{"aInstId", 0}});
            }),
            "E_unknown_instance_id: instance with this id is not registered in the instance registry");
}

TEST_F(Sorel, CallsFunctionsAndCarriesTheirErrors) {
  EXPECT_EQ(text(client.call(0, "instance_ping", {{"payload", SorelValueMap{{"a", Words{1, 2}}}}})),
            "{a:[1, 2]}");
  EXPECT_EQ(errorOf([&] { client.call(0, "nonsense"); }),
            "E_function_not_supported_by_instance: instance does not support this function");
  EXPECT_EQ(errorOf([&] { client.call(0, "plugin_load"); }),
            "E_missing_mandatory_argument: Missing mandatory argument.");
  try {
    client.call(0, "plugin_load", {{"path", 1}});
    FAIL();
  } catch (const SorelErrorException& error) {
    EXPECT_EQ(error.getCode(), E_argument_type_mismatch);
    EXPECT_EQ(error.getData(), R"({"name":"path"})");
  }
  client.registerFunction("explode", [](auto&) -> SorelValue { throw std::length_error("too long"); });
  EXPECT_EQ(errorOf([&] { client.call(client.info().instId, "explode"); }), "E_internal_error: too long");
  EXPECT_THROW(client.registerFunction("explode", {}), SorelInternalError);

  const auto infos = client.call<std::map<std::string, FunctionInfo>>(0, "instance_getFunctionInfo");
  EXPECT_GT(infos.size(), 30u);
  for (const auto& [name, info] : infos) {
    EXPECT_FALSE(info.retval.type.empty()) << name;
  }
}

TEST_F(Sorel, OffersAnotherInstancesFunction) {
  SorelInstance engine(&global, "framework.SimulationEngine");
  auto& time = engine.get<SorelInstanceSimulationTime>();
  EXPECT_EQ(errorOf([&] { client.call(0, "simulationTime_run"); }),
            "E_not_implemented: Failed to run simulation time");
  time.get = [](SimulationTimeObject& now) {
    now = {5, 1000, true};
    return E_ok;
  };
  EXPECT_EQ(text(client.call(0, "simulationTime_get")), "{ticks:5, tickHz:1000 /*0x3e8u*/, running:true}");
  EXPECT_EQ(
      errorOf([&] {
        engine.call(0, "instance_registerProxyFunction", {{"name", "simulationTime_get"}});
      }),
      "E_function_already_registered: function was already registered, either as a proxy or a non-proxy function");

  auto& simulation = engine.get<SorelInstanceSimulation>();
  EXPECT_EQ(text(client.call(0, "simulation_instantiate")), "{success:false, errors:[]}");
  simulation.enterInstantiatedState();
  EXPECT_NE(errorOf([&] { client.call(0, "simulation_instantiate"); }), "");
  EXPECT_EQ(errorOf([&] { client.call(0, "simulation_reset"); }),
            "E_not_implemented: Failed to reset simulation.");
}

TEST_F(Sorel, TellsEvents) {
  SorelInstance source(&global, "component.source");
  EventSource& event = source.get<SorelInstanceEvent>().addEventSource(
      {.name = "TICK", .fieldInfos = {{"N", "uint", 8, ""}, {"WHY", "string", 0, ""}}});
  std::vector<std::string> heard;
  std::function<void()> whileTold = [] {};
  client.registerFunction("ec_test", [&](auto& request) {
    heard.push_back(text(request.template getArg<SorelValue>("fields")));
    std::exchange(whileTold, [] {})();
    return SorelValue();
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
  call("eventStream_setTraceRanges",
       {{"esId", plain}, {"aspect", ":pc"}, {"ranges", Words{0x1000, 0x1FFF, ~uint64_t{0}}}});
  fire(9, 0x2000);
  EXPECT_EQ(heard.size(), 4u);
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
  whileTold = [&] {
    fire(2);
    call("eventStream_destroy", {{"esId", first}});
    call("eventStream_destroy", {{"esId", second}});
  };
  fire(1);
  EXPECT_EQ(heard.size(), 3u);
  fire(3);
  EXPECT_EQ(heard.size(), 3u);
}

TEST_F(Sorel, TellsWhenTheSimulationStartsStopsOrIsChanged) {
  SorelInstance engine(&global, "framework.SimulationEngine"), device(&global, "component.device");
  auto& time = engine.get<SorelInstanceSimulationTime>();
  auto& simulation = engine.get<SorelInstanceSimulation>();
  SimulationTimeObject now{7, 1000, true};
  time.get = [&](SimulationTimeObject& time) {
    time = now;
    return E_ok;
  };
  std::string heard;
  client.registerFunction("ec_test", [&](auto& request) {
    heard += text(request.template getArg<SorelValue>("fields"));
    return SorelValue();
  });
  auto& resources = device.get<SorelInstanceResource>();
  resources.beginResourceGroup("All", "");
  resources.addResource("", "R", "").write = [](auto&, auto&) { return E_ok; };
  const auto write = [&] {
    client.call(device.info().instId, "resource_write", {{"rscIds", Words{0}}, {"data", Words{}}});
  };
  streamOf(engine, "SOREL_SIMULATION_TIME_EVENT");
  streamOf(device, "SOREL_STATE_CHANGED");
  write();  // nobody looks at single changes while time runs
  now.running = false;
  time.notifySimulationTimeEvent(SorelInstanceSimulationTime::Stop);
  write();
  EXPECT_EQ(heard, "{TICKS:7, TICK_HZ:1000 /*0x3e8u*/, RUNNING:false, REASON:1}{}");

  // Who waits for the platform is answered when it is there.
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
  EventSource& event = source.get<SorelInstanceEvent>().addEventSource({.name = "TICK"});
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

TEST_F(Sorel, TellsOfRegistersThatAreReadOrChanged) {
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
    return SorelValue();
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
  EXPECT_EQ(errorOf([&] {
              client.call(
                  device.info().instId, "memory_write",
                  {{"spaceId", 0}, {"address", 0}, {"byteWidth", 8}, {"count", 2}, {"data", Words{1}}});
            }),
            "E_data_size_error: Not enough data for count elements");
}

TEST_F(Sorel, ChecksWhatIsAskedOfTablesAndImages) {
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
  EXPECT_EQ(text(client.call(id, "table_read", {{"tableId", 0}, {"index", 2}})),
            "{data:[{index:2, row:{A:true}}]}");
}

// --- Clients over TCP ---

class SorelServer : public Sorel {
 protected:
  const uint16_t port = client.call<uint16_t>(0, "tcpServer_start", {{"minPort", 17100}, {"maxPort", 17900}});

  /// Runs a client on a thread of its own while this one serves it.
  void serve(const std::function<void()>& run) {
    std::atomic<bool> done = false;
    std::thread thread([&] {
      run();
      done = true;
      kt::TaskQueue::instance().wake();
    });
    kt::TaskQueue::instance().serveUntil([&] { return done.load(); });
    thread.join();
  }

  static std::string frame(std::string_view json) {
    return "SorelJson:" + std::to_string(json.size()) + ":" + std::string(json) + "\n";
  }
  static std::string readHeader(kt::SocketTestClient& socket) {
    std::string header;
    for (std::string next; !header.ends_with("\r\n\r\n") && !(next = socket.receive(1)).empty();)
      header += next;
    return header;
  }
  static std::string readFrame(kt::SocketTestClient& socket) {
    std::string head = socket.receive(11);
    while (!head.empty() && head.back() != ':') head += socket.receive(1);
    return head.empty() ? "" : socket.receive(std::stoul(head.substr(10)) + 1);
  }
};

constexpr const char* kConnect = "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n";
constexpr const char* kRegister =
    R"({"jsonrpc":"2.0","id":1,"method":"instanceRegistry_registerInstance","params":{"instName":"client.x","uniquify":true}})";

TEST_F(SorelServer, SpeaksFramesHttpAndWebSockets) {
  serve([&] {
    kt::SocketTestClient raw(port);
    raw.send(kConnect);
    EXPECT_TRUE(readHeader(raw).starts_with("SorelRpc/1.0 200 OK"));
    raw.send("garbage" + frame(kRegister));
    EXPECT_EQ(readFrame(raw),
              "{\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{\"instId\":3,\"instName\":\"client.x\"}}\n");

    const auto post = [](const std::string& headers, const std::string& body) {
      return "POST / HTTP/1.1\r\n" + headers + "content-length: " + std::to_string(body.size()) + "\r\n\r\n" +
             body;
    };
    kt::SocketTestClient http(port);
    http.send(post("Origin: http://localhost:8000\r\n", kRegister));
    EXPECT_EQ(http.receive(17), "HTTP/1.1 200 OK\r\n");
    kt::SocketTestClient anonymous(port);
    anonymous.send(post("", R"({"jsonrpc":"2.0","method":"instance_ping"})"));
    EXPECT_EQ(readHeader(anonymous), "HTTP/1.1 204 No Content\r\n\r\n");
    const std::string pong = R"({"jsonrpc":"2.0","id":7,"result":"x"})";
    anonymous.send(post("", R"({"jsonrpc":"2.0","id":7,"method":"instance_ping","params":{"payload":"x"}})"));
    EXPECT_TRUE(readHeader(anonymous).starts_with("HTTP/1.1 200 OK\r\n"));
    EXPECT_EQ(anonymous.receive(pong.size()), pong);
    kt::SocketTestClient page(port);
    page.send(post("Origin: http://localhost.example.com\r\n", kRegister));
    EXPECT_EQ(page.receiveAll().substr(0, 22), "HTTP/1.1 403 Forbidden");

    kt::SocketTestClient web(port);
    web.send(
        "GET / HTTP/1.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
        "Sec-WebSocket-Protocol: SorelJson\r\n\r\n");
    const std::string answer = readHeader(web);
    EXPECT_NE(answer.find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="), std::string::npos);
    const std::string message = kRegister;
    web.send(WebSocketFrame{false, WebSocketFrame::Text, message.substr(0, 50)}.serialize() +
             WebSocketFrame{true, WebSocketFrame::Ping, "hi"}.serialize() +
             WebSocketFrame{true, WebSocketFrame::Continuation, message.substr(50)}.serialize());
    EXPECT_EQ(web.receive(4), "\x8A\x02hi");
    EXPECT_EQ(WebSocketFrame::sizeOf(web.receive(2)), 72u);

    for (const char* opening :
         {"HELO x y\r\n\r\n", "CONNECT /x SorelRpc/1.0\r\n\r\n", "CONNECT / SorelRpc/2.0\r\n\r\n",
          "GET / HTTP/1.1\r\n\r\n", "x\r\n\r\n", "\r\n\r\n"}) {
      kt::SocketTestClient other(port);
      other.send(opening);
      EXPECT_TRUE(other.receiveAll().starts_with("SorelRpc/1.0 ")) << opening;
    }
  });
}

TEST_F(SorelServer, WaitsForAClientOnlyWhileItIsThere) {
  EventSource& event = client.get<SorelInstanceEvent>().addEventSource({.name = "ASK"});
  std::thread remote([&] {
    kt::SocketTestClient raw(port);
    raw.send(kConnect);
    readHeader(raw);
    raw.send(frame(kRegister));
    readFrame(raw);
    raw.send(frame(R"({"jsonrpc":"2.0","id":{"__SorelU64H":3,"__Sorel64L":2},"method":"eventStream_create",)"
                   R"("params":{"instId":2,"evSrcId":1,"ecInstId":3,"syncEc":true}})"));
    readFrame(raw);
    EXPECT_NE(readFrame(raw).find("\"method\":\"ec_ASK\""), std::string::npos);
  });  // leaves without an answer
  kt::TaskQueue::instance().serveUntil([&] { return event.hasStreams(); });
  event.fire(0, kNone, {});
  remote.join();
  kt::TaskQueue::instance().serveUntil([&] { return !event.hasStreams(); });
}

TEST_F(SorelServer, AsksAllInstancesThoughAClientIsSilent) {
  client.registerFunction("perInstanceExecution_getState", [](auto&) {
    return SorelValue(Members{{"enable", true}});
  });
  std::optional<kt::SocketTestClient> raw;
  serve([&] {
    raw.emplace(port);
    raw->send(kConnect + frame(kRegister));
    readHeader(*raw);
    readFrame(*raw);
  });
  EXPECT_EQ(text(client.call(0, "perInstanceExecution_getStateAll")), "{disabledSet:[], enabledSet:[2]}");
}

TEST_F(SorelServer, ConnectsToOtherServers) {
  const auto connect = [&](uint16_t port) {
    return errorOf([&] { client.call(0, "service_connect", {{"hostname", "localhost"}, {"port", port}}); });
  };
  const Members place{{"hostname", "localhost"}, {"port", port}};
  EXPECT_EQ(connect(1), "E_connection_refused: Failed to connect to SorelService");
  EXPECT_EQ(connect(port), "");
  EXPECT_EQ(connect(port), "E_already_connected: Failed to connect to SorelService");
  client.call(0, "service_disconnect", place);
  EXPECT_EQ(errorOf([&] { client.call(0, "service_disconnect", place); }),
            "E_not_connected: Failed to disconnect from SorelService.");
  EXPECT_EQ(connect(port), "");
}

TEST_F(SorelServer, SurvivesHostileClients) {
  serve([&] {
    const std::string good = kConnect + frame(kRegister);
    std::vector<std::unique_ptr<kt::SocketTestClient>> silent;
    for (size_t length = 0; length < good.size(); ++length) {  // cut at every byte; half of them stay
      auto cut = std::make_unique<kt::SocketTestClient>(port);
      cut->send(good.substr(0, length));
      if (length % 2) silent.push_back(std::move(cut));
    }
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
      kt::SocketTestClient noise(port);
      std::string bytes = round % 2 ? kConnect : "";
      for (int i = 0; i < 2000; ++i) bytes += static_cast<char>(random());
      noise.send(bytes);
    }
    for (const std::string& attack : {
             kConnect + std::string("SorelJson:9223372036854775808:"),
             kConnect + std::string("SorelJson:") + std::string(1000, '9'),
             kConnect + std::string("SorelU64Json:\xFF\xFF\xFF\xFF"),
             kConnect + frame(std::string(100000, '[')),
             std::string("POST / HTTP/1.1\r\nContent-Length: 9223372036854775808\r\n\r\n"),
             std::string(100000, 'x'),
         }) {
      kt::SocketTestClient attacker(port);
      attacker.send(attack);
      silent.push_back(std::make_unique<kt::SocketTestClient>(std::move(attacker)));
    }
    kt::SocketTestClient greedy(port);  // asks for 50 megabytes and reads nothing
    greedy.send(good);
    std::string questions;
    for (int i = 0; i < 2000; ++i) {
      questions += frame(
          R"({"jsonrpc":"2.0","id":{"__SorelU64H":3,"__Sorel64L":2},"method":"instance_getFunctionInfo"})");
    }
    greedy.send(questions);
    kt::SocketTestClient honest(port);
    honest.send(good);
    readHeader(honest);
    EXPECT_NE(readFrame(honest).find("client.x"), std::string::npos);
  });
}

}  // namespace
}  // namespace sorel
