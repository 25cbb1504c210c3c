#include "debug/kumo/call_log.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <regex>

#include "foundations/test_folder.h"

namespace kumo {
namespace {

using namespace eslapi;

/// Calls `during` in the middle of a call.
struct Target final : KUMO {
  Status KUMOXfaceAddCallback(KUMOCallbackObj* callback, const uint8_t*) override {
    debugger = callback;
    return KUMO_STATUS_OK;
  }
  Status KUMOExecStop() override {
    during();
    return KUMOReturn_t(12);
  }
  Status KUMORegGetMap(uint32_t, uint32_t, uint32_t, uint32_t* actual, KUMORegDesc_t* registers) override {
    registers->name = "8 bits";
    registers->regNumber = 5;
    *actual = 1;
    return KUMO_STATUS_OK;
  }
  Status KUMORegRead(uint32_t, KUMORegValue_t*, uint32_t* actual, bool) override {
    *actual = 6;
    return KUMO_STATUS_OK;
  }
  KUMOCallbackObj* debugger = nullptr;
  std::function<void()> during = [] {};
};

struct CallLogTest : testing::Test {
  ~CallLogTest() override { std::filesystem::remove(file); }
  /// The text between the root's tags, without times, threads and addresses.
  std::string content() const {
    const std::string all = kt::contentsOf(file), root = file.substr(0, file.size() - 4),
                      end = "</" + root + ">\n";
    const size_t start = all.find("OS=\"Linux\">\n");
    EXPECT_TRUE(all.ends_with(end)) << "a complete document, whenever somebody looks";
    const std::string calls = all.substr(start + 12, all.size() - start - 12 - end.size());
    return std::regex_replace(
        calls, std::regex("\n +call_time=.*\n +threadId=\"[0-9]+\"|    +<return_time>.*\n|0x[0-9a-f]{16}"),
        "");
  }

  const std::string file = "Log_of_a_test-" + std::to_string(getpid()) + ".xml";
  Target target;
  std::unique_ptr<KUMO> log = makeCallLog(target, "Log of a/test");
};

TEST_F(CallLogTest, IsCompleteWhileCallsRunAndCallEachOther) {
  KUMOCallbackObj debugger;
  log->KUMOXfaceAddCallback(&debugger, only({}).data());
  target.during = [&] {
    EXPECT_TRUE(content().ends_with("    <KUMOExecStop call_num=\"2\">\n    </KUMOExecStop>\n")) << content();
    target.debugger->modeChange(7, 1);
  };
  log->KUMOExecStop();
  const std::string text = content();
  EXPECT_EQ(text.substr(text.find("    <KUMOExecStop")), R"(    <KUMOExecStop call_num="2">
    </KUMOExecStop>

<!-- Call 2 ("KUMOExecStop") interrupted -->

    <KUMOCallbackObj.modeChange call_num="3">
        <newMode_in_>Unknown execution mode: 7</newMode_in_>
        <bptNumber_in_>1</bptNumber_in_>
    </KUMOCallbackObj.modeChange>

<!-- Continuing call 2 ("KUMOExecStop") -->

    <KUMOExecStop call_num="2">
        <return>Invalid return type: 0xc</return>
    </KUMOExecStop>
)");
}

TEST_F(CallLogTest, ShowsValuesByTheirNames) {
  KUMORegDesc_t description;
  uint32_t count = 0;
  log->KUMORegGetMap(0, 0, 1, &count, &description);
  KUMORegValue_t value{.regNumber = 5, .bytes = {1, 2}};
  log->KUMORegRead(1, &value, &count, true);
  EXPECT_NE(content().find(R"(        <reg_in_out__desiredNumber_>
            <__bits>
                <regNumber>5</regNumber>
                <bytes>00000000 00000000 00000000 00000201 </bytes>
)"),
            std::string::npos)
      << content();

  KUMOBptRequest_t request{.conditions = "a<'b'\t", .triggerType = 9};
  log->KUMOBptSet(&request, nullptr);
  for (const char* expected :
       {"<spaceName>unknown memSpaceInfo</spaceName>", "<conditions>a&lt;&apos;b&apos;\\x09</conditions>",
        "<triggerType>KUMO_BPT_TRIGGER_ON_{READ, 0x1}</triggerType>",
        "<breakpoint_out_>NULL</breakpoint_out_>"})
    EXPECT_NE(content().find(expected), std::string::npos) << expected;
}

TEST_F(CallLogTest, SaysWhenTheDiskIsFull) {
  std::filesystem::remove(file);
  std::filesystem::create_symlink("/dev/full", file);
  testing::internal::CaptureStderr();
  makeCallLog(target, "Log of a/test")->KUMOExecStop();
  const std::string fault = "KUMOLogger: Unable to write logfile \"" + file + '"';
  EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with(fault));
}

TEST_F(CallLogTest, LeavesOutWhatTheUserDoesntWant) {
  const std::string parameters = file + ".txt";
  std::ofstream(parameters) << "# of a test\nKUMOBptClear\nKUMOGetDisassembler\ntoCallNo=2\n";
  log.reset();
  log = makeCallLog(target, "Log of a/test", LogFilter(parameters));
  std::filesystem::remove(parameters);
  log->KUMOGetDisassembler();
  log->KUMOBptClear(1);
  log->KUMOExecReset(1);
  log->KUMOExecReset(1);
  EXPECT_EQ(content(), R"(    <KUMOBptClear call_num="1">
    </KUMOBptClear>
    <KUMOExecReset call_num="2">
        <resetLevel0_in_>1</resetLevel0_in_>
        <return>KUMO_STATUS_CmdNotSupported</return>
    </KUMOExecReset>
    <KUMOExecReset call_num="3">
    </KUMOExecReset>
)");
}

}  // namespace
}  // namespace kumo
