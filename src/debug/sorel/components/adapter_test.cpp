#include "debug/sorel/components/adapter.h"

#include <gtest/gtest.h>

#include "components/view/kumo_base.h"
#include "debug/sorel/global_instance.h"
#include "debug/sorel/json_text.h"
#include "debug/sorel/services/resources.h"
#include "time/manual_scheduler.h"

namespace sorel {
namespace {

/// A component with one of everything that clients can see.
struct Device : kt::KUMOBase {
  Device() : KUMOBase("dev", nullptr, &trace) {
    AddRegister({.name = "COUNT", .id = 1}, &count);
    AddRegister({.name = "STATE",
                 .id = 2,
                 .display = eslapi::KUMO_REGTYPE_INT,
                 .attribute = eslapi::KUMO_REG_READ_ONLY},
                [&] { return state; });
    AddRegister({.name = "WIDE", .id = 3, .bits = 192}, &wide);
    AddRegister({.name = "TEXT", .id = 4, .bits = 0, .display = eslapi::KUMO_REGTYPE_STRING}, &text);
    AddMemorySpace(
        {.name = "ram",
         .maxAddress = 0xFFFF,
         .blocks = {{.name = "ram",
                     .size = 6,
                     .read = [&](uint64_t address, uint8_t* data, size_t size, uint32_t,
                                 bool) { return ram.copy(reinterpret_cast<char*>(data), size, address); }}},
         .isProgramMemory = true});
    AddParameter({.info = {.name = "level", .limits = {-5, 5}, .change = kt::Change::AtRunTime, .fixedId = 0},
                  .access = &parameter});
    features.handledBreakpoints = 1 << eslapi::KUMO_BPT_PROGRAM;
    trace.registerEventSource(worked);
    trace.registerEventSource(sent);
  }

  uint32_t count = 7;
  int32_t state = -2;
  std::array<uint64_t, 3> wide{1, 2, 3};
  std::string text = "a text that needs two";
  std::string ram = "abcdef";
  int64_t parameter = -1;
  kt::ComponentTrace trace;
  kt::EventSource<uint32_t, bool, std::string_view> worked{
      "WORKED",
      "Some work is done",
      {{"AMOUNT", "How much"}, {"WELL", "Whether it succeeded"}, {"WHAT", "Its name", 20}}};
  kt::EventSource<char, std::span<const uint8_t>> sent{
      "SENT", "Bytes have left", {{"TO", "A letter"}, {"DATA", "What", 20}}};
};

struct Platform final : eslapi::KUMOSimulation {
  eslapi::KUInterface* ObtainInterface(const char*, uint32_t, uint32_t*) override { return nullptr; }
  void Release(bool) override {}
  void AddCallbackObject(eslapi::KUMOSimulationCallback*) override {}
  void RemoveCallbackObject(eslapi::KUMOSimulationCallback*) override {}
  eslapi::KUMOReturn_t GetTargetInfos(uint32_t start, uint32_t, eslapi::KUMOTargetInfo_t* infos,
                                      uint32_t* actual) override {
    *actual = start == 0;
    infos->instanceName = "dev";
    infos->targetName = "Device";
    return eslapi::KUMO_STATUS_OK;
  }
  eslapi::KUMO* GetTarget(uint32_t) override { return &device; }

  Device device;
};

class ComponentAdapter : public testing::Test {
 protected:
  std::string call(const char* function, const Members& args = {}) {
    try {
      SorelU64JsonWriter writer;
      writer.write(client.call(client
                                   .call<InstanceInfo>(0, "instanceRegistry_getInstanceInfoByName",
                                                       {{"instName", "component.top.dev"}})
                                   .instId,
                               function, args));
      return printJson(writer.words(), JsonFormat::Compact);
    } catch (const SorelErrorException& error) {
      return std::string(errorCodeName(error.getCode()));
    }
  }

  Platform platform;
  kt::ManualScheduler scheduler;
  SorelGlobalInstance global;
  SorelInstance client{&global, "client.test"};
  kt::ComponentTrace clockTrace;
  kt::KUMOBase clock{"clock", nullptr, &clockTrace};  // no debugger sees it
  kt::KTTraceManager traces{{{"top.dev", &platform.device}, {"top.clock", &clock}}};
  KUMOSorelAdapterManager components{global, platform, traces, scheduler};
};

TEST_F(ComponentAdapter, GivesEachComponentOneInstance) {
  const auto components =
      client.call<std::vector<InstanceInfo>>(0, "instanceRegistry_getList", {{"prefix", "component"}});
  EXPECT_EQ(components.size(), 2u);
  for (const auto& [instId, name] : components) {
    const auto properties = client.call<SorelValueMap>(instId, "instance_getProperties");
    EXPECT_EQ(properties.at("executesSoftware").toU64(), 0u) << name;
  }
  EXPECT_NE(call("instance_getProperties").find(R"("componentName":"Device")"), std::string::npos);
}

TEST_F(ComponentAdapter, AddsToTheInstanceOfAPluginThatSpeaksForAComponent) {
  SorelGlobalInstance others;
  SorelInstance plugin(&others, "component.top.dev");
  plugin.registerFunction("own", [](auto&) { return SorelValue(1); });
  const KUMOSorelAdapterManager rest(others, platform, traces, scheduler);
  const uint64_t id = plugin.info().instId;
  EXPECT_EQ(
      plugin.call<std::vector<InstanceInfo>>(0, "instanceRegistry_getList", {{"prefix", "component"}}).size(),
      2u);
  EXPECT_EQ(plugin.call<int>(id, "own"), 1);
  EXPECT_EQ(plugin.call<ResourceReadResult>(id, "resource_read", {{"rscIds", Words{0}}}).data, Words{7});
}

TEST_F(ComponentAdapter, ReadsAndWritesRegistersAndParameters) {
  EXPECT_EQ(call("resource_read", {{"rscIds", Words{0, 1, 2, 3, 4}}}),
            R"({"data":[7,4294967294,1,2,3,18446744073709551615],"strings":["a text that needs two"]})");
  EXPECT_EQ(call("resource_write", {{"rscIds", Words{0, 2, 3, 4}},
                                    {"data", Words{8, 4, 5, 6, 3}},
                                    {"strings", std::vector<std::string>{"exactly sixteen!"}}}),
            "{}");
  EXPECT_EQ(platform.device.count, 8u);
  EXPECT_EQ(platform.device.wide, (std::array<uint64_t, 3>{4, 5, 6}));
  EXPECT_EQ(platform.device.text, "exactly sixteen!");
  EXPECT_EQ(platform.device.parameter, 3);
  EXPECT_EQ(call("resource_write", {{"rscIds", Words{1}}, {"data", Words{0}}}), R"({"error":[1,57658]})");
  EXPECT_EQ(call("resource_getList", {{"rscId", 1}}),
            R"([{"rscId":1,"name":"STATE","cname":"STATE","bitWidth":32,"type":"numericSigned","rwMode":"r",)"
            R"("subRscId":1,"registerInfo":{"lsbOffset":0}}])");
}

TEST_F(ComponentAdapter, TellsWhichPartOfAnAccessFailed) {
  const Members place{{"spaceId", 0}, {"address", 4}, {"byteWidth", 1}, {"count", 4}};
  EXPECT_EQ(call("memory_read", place), R"({"data":[26213],"error":[6,61184,7,61184]})");
}

TEST_F(ComponentAdapter, StreamsTheTraceFieldsThatAClientWants) {
  std::vector<std::string> heard;
  client.registerFunction("ec_WORKED", [&](auto& request) {
    heard.push_back(printJson(request.template getArg<SorelValue>("fields").words(), JsonFormat::Log));
  });
  const auto create = [&](std::vector<std::string> fields) {
    return call("eventStream_create",
                {{"evSrcId", 3}, {"ecInstId", client.info().instId}, {"fields", fields}});
  };
  EXPECT_EQ(create({"NOTHING"}), "E_unknown_event_field");
  EXPECT_EQ(create({"WHAT", "AMOUNT"}), "0");
  platform.device.worked.fire(3, true, "digging");
  EXPECT_EQ(heard, std::vector<std::string>{R"({AMOUNT:3, WHAT:"digging"})"});
  call("eventStream_destroy", {{"esId", 0}});
  EXPECT_FALSE(platform.device.worked.isActive());

  call("eventStream_create", {{"evSrcId", 2}, {"ecInstId", client.info().instId}, {"ecFunc", "ec_WORKED"}});
  platform.device.sent.fire('A', std::array<uint8_t, 5>{1, 2, 3, 4, 5});
  EXPECT_EQ(heard.back(), "{TO:\"A\", DATA__size:5, DATA:[21542142465 /*0x504030201u*/]}");
}

TEST_F(ComponentAdapter, SetsBreakpointsAndReportsHits) {
  std::string hit;
  client.registerFunction("ec_SOREL_BREAKPOINT_HIT", [&](auto& request) {
    hit = printJson(request.template getArg<SorelValue>("fields").words(), JsonFormat::Log);
  });
  const auto set = [&](const char* type, uint64_t address) {
    return call("breakpoint_set", {{"type", type}, {"address", address}, {"spaceId", 0}});
  };
  EXPECT_EQ(set("code", 2), "0");
  EXPECT_EQ(set("code", 4), "1");
  EXPECT_EQ(set("code", 9), "E_error_setting_breakpoint");
  EXPECT_EQ(set("data", 2), "E_error_setting_breakpoint");
  EXPECT_EQ(set("Code", 2), "E_unsupported_breakpoint_type");
  call("eventStream_create", {{"evSrcId", 1}, {"ecInstId", client.info().instId}});
  platform.device.notifyBreakpointHit(2);
  EXPECT_EQ(hit, "{PC:0, BPT_ID:1, PC_SPACE_ID:0}");
  EXPECT_EQ(call("breakpoint_delete", {{"bptId", 0}}), "null");
  EXPECT_EQ(call("breakpoint_delete", {{"bptId", 0}}), "E_unknown_breakpoint_id");
  EXPECT_EQ(set("code", 3), "0");
  EXPECT_EQ(platform.device.KUMOBptClear(3), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(call("breakpoint_delete", {{"bptId", 0}}), "null") << "a debugger has already cleared it";
}

}  // namespace
}  // namespace sorel
