#include "components/view/kumo_base.h"

#include <gtest/gtest.h>

#include <thread>

#include "framework/component.h"
#include "trace/system_trace.h"

namespace kt {
namespace {

using namespace eslapi;

struct View : KUMOBase {
  using KUMOBase::fail;
  using KUMOBase::features;
  using KUMOBase::KUMOBase;
};

std::string errorOf(KUMO& view, uint32_t room = 1024) {
  std::string text(room, '?');
  uint32_t length = 0;
  EXPECT_EQ(view.KUMOXfaceGetError(room, &length, text.data()), KUMO_STATUS_OK);
  return text.substr(0, length - 1);
}

KUMORegValue_t read(KUMO& view, uint32_t number, uint16_t piece = 0) {
  KUMORegValue_t value{.regNumber = number, .offset128 = piece};
  uint32_t count = 0;
  EXPECT_EQ(view.KUMORegRead(1, &value, &count, false), KUMO_STATUS_OK);
  EXPECT_EQ(count, 1u);
  return value;
}

uint64_t numberOf(const KUMORegValue_t& value) {
  return DebugAccess::fromBytes<uint64_t>({value.bytes.begin(), value.bytes.end()});
}

KUMOReturn_t write(KUMO& view, uint32_t number, std::string bytes, uint16_t piece = 0) {
  KUMORegValue_t value{.regNumber = number, .offset128 = piece};
  std::ranges::copy(bytes, value.bytes.begin());
  uint32_t count = 0;
  return view.KUMORegWrite(1, &value, &count, true);
}

TEST(DebugView, ListsRegistersByGroupAndPage) {
  View view;
  view.AddRegister({.name = "STATUS", .id = 8, .groups = " Core , ,Bank "});
  view.AddRegister({.name = "READY", .bits = 1, .fieldOf = 8});
  view.AddRegister({.name = "DATA", .id = 12, .groups = "Bank"});
  EXPECT_FALSE(view.AddRegister({.name = "LOST", .fieldOf = 99}));

  KUMORegGroup_t groups[4];
  uint32_t count = 0;
  ASSERT_EQ(view.KUMORegGetGroups(0, 4, &count, groups), KUMO_STATUS_OK);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(groups[1].name, "Bank");
  EXPECT_EQ(groups[1].numRegsInGroup, 3u);

  KUMORegDesc_t registers[8];
  ASSERT_EQ(view.KUMORegGetMap(kNone, 1, 0xFFFFFFFF, &count, registers), KUMO_STATUS_OK);
  ASSERT_EQ(count, 4u) << "a register is listed once for each of its groups";
  EXPECT_EQ(registers[1].name, "STATUS");
  EXPECT_EQ(registers[1].details.type, KUMO_REGTYPE_Compound);
  uint32_t fields[2];
  ASSERT_EQ(view.KUMORegGetCompound(0, 0, 2, &count, fields), KUMO_STATUS_OK);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(fields[0], 1u);

  KUMOTargetFeatures_t features;
  ASSERT_EQ(view.KUMOXfaceGetFeatures(&features), KUMO_STATUS_OK);
  EXPECT_EQ(features.nrRegisterGroups, 2u);
  EXPECT_EQ(view.KUMORegGetGroups(2, 4, &count, groups), KUMO_STATUS_OK);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(view.KUMORegGetGroups(0, 4, nullptr, groups), KUMO_STATUS_IllegalArgument);
}

TEST(DebugView, DelaysDeclarationsUntilTheyAreNeeded) {
  View view;
  int declared = 0;
  view.declareLater([&] {
    ++declared;
    view.AddRegister({.name = "FIRST"});
  });
  EXPECT_EQ(declared, 0);
  view.AddRegister({.name = "SECOND"});
  KUMORegDesc_t registers[3];
  uint32_t count = 0;
  ASSERT_EQ(view.KUMORegGetMap(kNone, 0, 3, &count, registers), KUMO_STATUS_OK);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(registers[0].name, "FIRST") << "numbers follow the order of the declarations";
  EXPECT_EQ(declared, 1);
}

TEST(DebugView, TakesAHundredThousandGroupsOfRegisters) {
  View view;
  constexpr uint32_t last = 99'999;  // a search through all of them for each new one would take too long
  for (uint32_t i = 0; i <= last; ++i)
    view.AddRegister({.name = "R", .id = i, .groups = "BANK" + std::to_string(i)});
  view.AddRegister({.name = "FIELD", .fieldOf = last});
  KUMORegDesc_t registers[2];
  uint32_t count = 0;
  ASSERT_EQ(view.KUMORegGetMap(kNone, last, 2, &count, registers), KUMO_STATUS_OK);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(registers[0].regNumber, last);
  EXPECT_EQ(registers[1].name, "FIELD");
}

TEST(DebugView, ReadsAndWritesPartsOfRegisters) {
  View view;
  uint16_t word = 0xABC5;
  int reads = 0;
  std::array<uint64_t, 4> wide{1, 2, 3, 4};
  view.AddRegister({.name = "WORD", .bits = 16}, {[&] {
                                                    ++reads;
                                                    return word;
                                                  },
                                                  [&](uint16_t value) { word = value; }});
  view.AddRegister({.name = "HIGH", .bits = 12, .fieldOf = 0, .lsbOffset = 4});
  view.AddRegister({.name = "WIDE", .bits = 256}, &wide);
  view.AddRegister({.name = "FIXED", .attribute = KUMO_REG_READ_ONLY}, &word);

  EXPECT_EQ(numberOf(read(view, 1)), 0xABCu);
  EXPECT_EQ(write(view, 1, "\xFF\xFF"), KUMO_STATUS_OK);
  EXPECT_EQ(word, 0xFFF5);
  reads = 0;
  EXPECT_EQ(write(view, 0, "\x34\x12"), KUMO_STATUS_OK);
  EXPECT_EQ(word, 0x1234);
  EXPECT_EQ(reads, 0) << "writing a whole register must not read it";

  EXPECT_EQ(numberOf(read(view, 2, 1)), 3u);
  EXPECT_EQ(write(view, 2, "\x09", 1), KUMO_STATUS_OK);
  EXPECT_EQ(wide, (std::array<uint64_t, 4>{1, 2, 9, 0}));
  EXPECT_EQ(write(view, 3, "\x01"), KUMO_STATUS_PermissionDenied);

  KUMORegValue_t values[] = {{.regNumber = 0}, {.regNumber = 77}};
  uint32_t count = 0;
  EXPECT_EQ(view.KUMORegRead(2, values, &count, false), KUMO_STATUS_OK);
  EXPECT_EQ(count, 1u) << "a number beyond the table ends the call";
}

TEST(DebugView, MovesTextsInPieces) {
  View view;
  std::string text = "a text of 28 characters, yes";
  view.AddRegister({.name = "TEXT", .bits = 0, .display = KUMO_REGTYPE_STRING}, &text);
  auto piece = [&](uint16_t i) { return DebugAccess::toBytes(read(view, 0, i).bytes); };
  const std::string first = piece(0);
  EXPECT_EQ(first + piece(1).c_str(), text);
  EXPECT_EQ(write(view, 0, "sixteen letters!", 0), KUMO_STATUS_OK);
  EXPECT_EQ(text.size(), 28u) << "another piece must follow a full one";
  EXPECT_EQ(write(view, 0, "", 1), KUMO_STATUS_OK);
  EXPECT_EQ(text, "sixteen letters!");
}

TEST(DebugView, AccessesMemoryWithinItsBlocks) {
  View view;
  std::array<uint8_t, 8> memory{1, 2, 3, 4, 5, 6, 7, 8};
  DebugMemoryBlock block{.name = "ram", .start = 0x100, .size = 8, .unitSizes = {1, 2, 4}};
  block.read = [&](uint64_t address, uint8_t* data, size_t size, uint32_t, bool) {
    std::copy_n(&memory[address - 0x100], size, data);
    return size;
  };
  view.AddMemorySpace({.name = "memory", .maxAddress = 0x1FF, .blocks = {block}});
  block.write = [&](uint64_t address, const uint8_t* data, size_t size, uint32_t, bool) {
    std::copy_n(data, size, &memory[address - 0x100]);
    return size;
  };
  view.AddMemorySpace({.name = "open", .maxAddress = 0x1FF, .blocks = {block}});

  const struct {
    uint32_t space, units, unitSize;
    uint64_t address;
    KUMOReturn_t reading, writing;
    uint32_t done;
  } cases[] = {
      {1, 4, 2, 0x100, KUMO_STATUS_OK, KUMO_STATUS_OK, 4},
      {1, 4, 2, 0x106, KUMO_STATUS_OK, KUMO_STATUS_GeneralError, 1},
      {1, 1, 4, 0x106, KUMO_STATUS_OK, KUMO_STATUS_GeneralError, 0},
      {1, 1, 3, 0x100, KUMO_STATUS_ArgNotSupported, KUMO_STATUS_ArgNotSupported, 0},
      {1, 1, 1, 0x108, KUMO_STATUS_ArgNotSupported, KUMO_STATUS_ArgNotSupported, 0},
      {2, 1, 1, 0x100, KUMO_STATUS_ArgNotSupported, KUMO_STATUS_ArgNotSupported, 0},
      {0, 1, 1, 0x100, KUMO_STATUS_OK, KUMO_STATUS_PermissionDenied, 1},
      {1, 1, 0, 0x100, KUMO_STATUS_IllegalArgument, KUMO_STATUS_IllegalArgument, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.space << " " << std::hex << c.address << " " << c.unitSize);
    const KUMOFullAddress_t start{.location = {c.space, c.address}};
    uint8_t data[16];
    uint32_t done = 99;
    EXPECT_EQ(view.KUMOMemRead(start, c.units, c.unitSize, data, &done, false), c.reading);
    EXPECT_EQ(done, c.done);
    EXPECT_EQ(view.KUMOMemWrite(start, c.units, c.unitSize, data, &done, false), c.writing);
  }
  EXPECT_EQ(view.KUMOVirtualToPhysical({.location = {1, 0x100}}).location.spaceId, kNone);
}

TEST(DebugView, ChecksBreakpointsAndSaysWhatIsWrong) {
  View view;
  view.features.handledBreakpoints =
      1 << KUMO_BPT_PROGRAM | 1 << KUMO_BPT_PROGRAM_RANGE | 1 << KUMO_BPT_REGISTER;
  view.AddRegister({.name = "R", .watchable = KUMO_BPT_TRIGGER_ON_WRITE});
  view.AddMemorySpace(
      {.name = "code", .maxAddress = 99, .blocks = {{.name = "all", .start = 0, .size = 100}}});

  const KUMOFullAddress_t inside{.location = {0, 90}};
  const struct {
    KUMOBptRequest_t request;
    KUMOReturn_t status;
    const char* error;
  } cases[] = {
      {{.address = inside}, KUMO_STATUS_OK, ""},
      {{.type = KUMO_BPT_REGISTER, .triggerType = 2}, KUMO_STATUS_OK, ""},
      {{.type = KUMO_BPT_REGISTER, .triggerType = 1}, KUMO_STATUS_ArgNotSupported, ""},
      {{.type = KUMO_BPT_REGISTER},
       KUMO_STATUS_IllegalArgument,
       "Error in KUMO: KUMOBptSet(): No trigger type bit set in 'triggerType' for breakpoint of type 'KUMO_BPT_REGISTER'."},
      {{.type = KUMO_BPT_MEMORY, .triggerType = 1},
       KUMO_STATUS_ArgNotSupported,
       "Error in KUMO: KUMOBptSet(): Breakpoints of type 'KUMO_BPT_MEMORY' are not supported in this model."},
      {{.address = inside, .sizeOfAddressRange = 11, .type = KUMO_BPT_PROGRAM_RANGE},
       KUMO_STATUS_GeneralError,
       "Error in KUMO: KUMOBptSet(): Breakpoint for invalid address requested."},
      {{.type = KUMOBptType_t(7)},
       KUMO_STATUS_IllegalArgument,
       "Error in KUMO: KUMOBptSet(): Unknown and unsupported breakpoint type '7'."},
      {{.address = inside, .useFormalCondition = false, .temporary = 1}, KUMO_STATUS_OK, ""},
  };
  for (auto c : cases) {
    uint32_t id = 0;
    EXPECT_EQ(view.KUMOBptSet(&c.request, &id), c.status) << c.error;
    EXPECT_EQ(errorOf(view), c.error);
  }

  KUMOBptDescription_t list[4];
  uint32_t count = 0;
  ASSERT_EQ(view.KUMOBptGetList(0, 4, &count, list), KUMO_STATUS_OK);
  ASSERT_EQ(count, 3u);
  EXPECT_EQ(list[1].bptNumber, 3u) << "program breakpoints come first";
  EXPECT_TRUE(list[1].bptInfo.useFormalCondition);
  EXPECT_EQ(view.KUMOBptClear(kNone), KUMO_STATUS_OK) << "the temporary one";
  EXPECT_EQ(view.KUMOBptClear(kNone), KUMO_STATUS_GeneralError);
  EXPECT_EQ(view.KUMOBptConfigure(1, KUMO_BPT_Disable), KUMO_STATUS_OK);
  EXPECT_EQ(view.KUMOBptConfigure(3, KUMO_BPT_Enable), KUMO_STATUS_GeneralError);
}

TEST(DebugView, ProvidesItsOtherInterfaces) {
  ComponentTrace trace;
  KUMOBase view("cpu", nullptr, &trace);
  uint64_t value = 5;
  view.AddRegister({.name = "R", .bits = 64}, &value);
  auto* small = dynamic_cast<KUMO*>(view.ObtainInterface("eslapi.SKUMO2", 0, nullptr));
  ASSERT_TRUE(small);
  EXPECT_EQ(numberOf(read(*small, 0)), 5u);
  uint64_t count = 0;
  EXPECT_EQ(small->KUMOGetCycleCount(count, false), KUMO_STATUS_CmdNotSupported);
  EXPECT_EQ(small->KUMOExecStop(), KUMO_STATUS_OK) << "whatever the engine says";
  EXPECT_EQ(small->KUMOExecContinue(), KUMO_STATUS_CmdNotSupported);

  auto* registry = obtain<KUInterfaceRegistry>(&view);
  ASSERT_TRUE(registry);
  EXPECT_EQ(registry->ObtainInterface(KUMO::name, 0, nullptr), static_cast<KUInterface*>(&view));
  EXPECT_EQ(obtain<ComponentTrace>(registry), &trace);
  KTTraceManager system(KUMOMap{{"cpu", &view}});
  EXPECT_EQ(obtain<KUInterfaceRegistry>(&system), registry);
  EXPECT_EQ(obtain<KTTraceManager>(&view), &system);

  testing::internal::CaptureStderr();
  EXPECT_FALSE(view.ObtainInterface("SystemTraceInterface1", 1, nullptr));
  EXPECT_FALSE(view.ObtainInterface("ComponentTraceInterface1", 3, nullptr));
  const std::string said = testing::internal::GetCapturedStderr();
  EXPECT_TRUE(said.starts_with(
      "Error: Newer revision '1' of interface 'SystemTraceInterface1' requested than available (0).\n"));
  EXPECT_NE(said.find("'3' of interface 'ComponentTraceInterface1' requested than available (2)"), said.npos);
}

TEST(DebugView, KeepsAnErrorThatDidNotFit) {
  View view;
  view.fail(KUMO_STATUS_GeneralError, "too long");
  EXPECT_EQ(errorOf(view, 6), "Error");
  EXPECT_EQ(errorOf(view), "Error in KUMO: too long");
  EXPECT_EQ(errorOf(view), "");
}

struct Debugger final : KUMOCallbackObj {
  uint32_t appliOpen(const char*, const char*) override { return 7; }
  void appliOutput(uint32_t, uint32_t count, uint32_t* actual, const char* text) override {
    log += "out:" + std::string(text, *actual = count) + " ";
  }
  void doString(const char* text) override { log += "string:" + std::string(text) + " "; }
  void modeChange(uint32_t mode, uint32_t breakpoint) override {
    log += "mode:" + std::to_string(mode) + "/" + std::to_string(breakpoint) + " ";
    if (leaves) view->KUMOXfaceRemoveCallback(this);
  }
  uint32_t bypass(uint32_t, const char*, uint32_t, char*) override { return answer; }
  uint32_t lookupSymbol(uint32_t, const char*, uint32_t, char*) override { return answer; }
  void refresh(uint32_t reason) override { log += "refresh:" + std::to_string(reason) + " "; }

  KUMO* view = nullptr;
  bool leaves = false;
  uint32_t answer = 0;
  std::string log;
};

TEST(DebugView, SendsDebuggersTheEventsThatTheyHaveEnabled) {
  View view;
  Debugger a, b;
  b.answer = 5;
  uint8_t strings[16] = {}, all[16];
  strings[KUMO_CB_String] = strings[KUMO_CB_ModeChange] = 1;
  std::ranges::fill(all, 1);
  a.view = &view;
  a.leaves = true;
  ASSERT_EQ(view.KUMOXfaceAddCallback(&a, strings), KUMO_STATUS_OK);
  uint32_t count = 0;
  view.callbacks.appliOutput(1, 2, &count, "hello");
  view.callbacks.appliOutput(3, 2, &count, "nobody");
  EXPECT_EQ(view.callbacks.appliOpen("file", "r"), kNone);
  ASSERT_EQ(view.KUMOXfaceAddCallback(&b, all), KUMO_STATUS_OK);
  view.callbacks.appliOutput(2, 5, &count, "hello");
  EXPECT_EQ(view.callbacks.appliOpen("file", "r"), 7u);
  view.notifyBreakpointHit(4);
  view.notifyBreakpointHit(5);
  EXPECT_EQ(a.log, "string:he mode:2/4 ") << "a debugger may leave while it is called";
  EXPECT_EQ(b.log, "out:hello mode:2/4 mode:2/5 ");
  EXPECT_EQ(view.callbacks.bypass(1, "x", 0, nullptr), 5u);
  EXPECT_EQ(view.callbacks.lookupSymbol(1, "x", 0, nullptr), 5u);
  EXPECT_EQ(view.KUMOXfaceRemoveCallback(&a), KUMO_STATUS_IllegalArgument);
  EXPECT_EQ(view.KUMOXfaceRemoveCallback(nullptr), KUMO_STATUS_ArgNotSupported);
}

struct Engine : Component {
  Engine() : Component("engine") {
    publishPeerPort("kumoExec", port);
    port.run.addBinding([this] {
      mode = KUMO_EXECMODE_Run;
      port.callbackModeChangeRun();
      return KUMO_STATUS_OK;
    });
    port.getExecMode.addBinding([this] { return mode; });
  }
  KUMOExecutionControlProtocolWroughtTool port;
  KUMOExecModeNumber_t mode = KUMO_EXECMODE_Stop;
};

TEST(DebugView, RunsTheSimulationOnItsOwnThread) {
  Engine engine;
  View view("cpu", &engine);
  Debugger debugger;
  uint8_t all[16];
  std::ranges::fill(all, 1);
  view.KUMOXfaceAddCallback(&debugger, all);

  std::thread::id thread;
  view.AddRegister({.name = "THREAD"}, [&] {
    thread = std::this_thread::get_id();
    return 1;
  });
  bool done = false;
  std::thread client([&] {
    EXPECT_EQ(numberOf(read(view, 0)), 1u);
    EXPECT_EQ(view.KUMOExecSetMode(KUMO_EXECMODE_Run), KUMO_STATUS_OK);
    EXPECT_EQ(view.KUMOExecContinue(), KUMO_STATUS_TargetBusy);
    EXPECT_EQ(view.KUMOExecLoadApplication("a.elf", true, false, nullptr), KUMO_STATUS_TargetBusy);
    EXPECT_EQ(errorOf(view), "Error in KUMO: Programs can only be loaded while the simulation is paused");
    EXPECT_EQ(view.KUMOExecStop(), KUMO_STATUS_CmdNotSupported) << "this engine can't";
    TaskQueue::instance().run([&] { done = true; });
  });
  EXPECT_TRUE(TaskQueue::instance().serveUntil([&] { return done; }));
  client.join();
  EXPECT_EQ(thread, std::this_thread::get_id());
  EXPECT_EQ(debugger.log, "mode:1/0 ");
}

}  // namespace
}  // namespace kt
