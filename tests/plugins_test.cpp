// Plug-ins as users load them.
#include <gtest/gtest.h>

#include "foundations/test_folder.h"
#include "plugins/plugin_manager.h"
#include "runtime/program_runner.h"

namespace {

const std::string kFolder = kt::programPath().parent_path().string() + "/";
const std::string kExample = kFolder + "exit_report.so", kFaulty = kFolder + "faulty.so";

const std::string kIdle = "zep_kalu2_board.kestr3_systemcontrol.cpu0wait=1";  // since there is no program

scx::ProgramResult run(std::vector<std::string> arguments) {
  arguments.insert(arguments.end(), {"-q", "-C", "zep_kalu2_board.telnetterminal0.start_telnet=0"});
  return scx::runProgram(std::move(arguments));
}
bool has(const std::string& text, const std::string& part) { return text.find(part) != std::string::npos; }

TEST(Plugins, FollowARunAndSpeakAtItsEnd) {
  const std::string hello = "firmware/hello.elf";
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"--plugin", kExample}, "Hello, world\nExit code 3\n"},
      {{"--plugin", kExample, "-C", "REPORT.exit_report.label=Ended with"}, "Ended with 3\n"},
      {{"--plugin", "|label=A|a=" + kExample, "--plugin", "|label=B|a=" + kExample, "-C",
        "REPORT.a0.label=C"},
       "A 3\nB 3\n"},
      {{"--plugin", "<<exec_path>>exit_report.so", "--plugin", "<<quiet>>missing.so"}, "Exit code 3\n"},
  };
  for (auto [arguments, report] : cases) {
    arguments.push_back(hello);
    const auto result = run(arguments);
    EXPECT_TRUE(has(result.output, report)) << result.output;
    EXPECT_EQ(result.errors, "");
    EXPECT_EQ(result.status, 3);
  }
}

TEST(Plugins, CanSpeakSorel) {
  const std::string greeter = kFolder + "sorel_greeter.so";
  const std::vector<std::string> arguments{"--plugin",
                                           greeter,
                                           "--plugin",
                                           "|times=2||year=2027|x=" + greeter,
                                           "firmware/hello.elf",
                                           "-C",
                                           "sorel_greeter.greeting=Salve"};
  const auto good = run(arguments);
  EXPECT_TRUE(has(good.output, "Salve from sorel_greeter in 2000\nHi from x in 2027\nHi from x in 2027\n"))
      << good.output;
  EXPECT_EQ(good.errors, "");
  const auto silent = run({"--plugin", "|times=0|" + greeter, "firmware/hello.elf"});
  EXPECT_EQ(silent.errors, "Warning: sorel_greeter.times: It will say nothing\n");
  for (const std::string times : {"often", "4"}) {
    const auto wrong = run({"--plugin", "|times=" + times + "|" + greeter, "firmware/hello.elf"});
    EXPECT_TRUE(has(wrong.output, "'sorel_greeter.times': invalid parameter value: '" + times + "'"))
        << wrong.output;
    EXPECT_TRUE(has(wrong.output, "Hi from sorel_greeter in 2000\n")) << wrong.output;
  }
}

TEST(Plugins, CountWhatAllProcessorsDo) {
  const auto result = run({"--plugin", kFolder + "sorel_counter.so", "--stat", "firmware/hello.elf"});
  const size_t place = result.output.find(" instructions, counted to 0\n");
  ASSERT_NE(place, std::string::npos) << result.output;
  const size_t start = result.output.rfind('\n', place) + 1;
  EXPECT_TRUE(has(result.output, " " + result.output.substr(start, place - start) + " Inst)"))
      << result.output;
}

TEST(Plugins, TellWhereAProgramSpendsItsInstructions) {
  const auto result = run({"--plugin", kFolder + "profile.so", "--stat", "firmware/atomics.elf"});
  const auto numberBefore = [&](const std::string& text) {
    const size_t end = result.output.find(text);
    return end == std::string::npos
               ? 0
               : std::stoul(result.output.substr(result.output.find_last_of("\n ", end - 1)));
  };
  const uint64_t all = numberBefore(" Inst)");
  EXPECT_GT(all, 10000u);
  EXPECT_LT(all - numberBefore(" instructions, most of them"), 32u) << result.output;
}

TEST(Plugins, ShowTheirParameters) {
  setenv("QN_PLUGINS", (kFaulty + ";").c_str(), 1);
  const auto result = run({"-l", "-C", "FAULTY.faulty.depth=3"});
  unsetenv("QN_PLUGINS");
  EXPECT_TRUE(has(
      result.output,
      "\nFAULTY.faulty.depth=3                                 # (int   , init-time) default = '0x1'    : How deep\n"))
      << result.output;
  EXPECT_EQ(result.status, 0);

  EXPECT_TRUE(has(result.output, "\nREMOTE_CONNECTION.KUMOServer.port=31627 ")) << "of the debug server";

  const auto instances = run({"--list-instances", "--allow-debug-plugin", "--plugin", kExample});
  EXPECT_TRUE(has(instances.output, ": REPORT.exit_report ")) << instances.output;
}

TEST(Plugins, LetDebuggersChangeOnlyWhatMayChangeAtRunTime) {
  kt::SimpleComponentRegistry components;
  kt::PluginManager plugins(components);
  for (const std::string& file : {kExample, kFaulty}) plugins.load(file);
  plugins.instantiate();
  const auto views = plugins.debugViews();
  ASSERT_EQ(views.size(), 2u);
  for (const auto& [name, view] : views) {
    eslapi::KUMOParameterInfo_t info;
    eslapi::KUMOFactoryErrorMessage_t error;
    uint32_t count = 0;
    ASSERT_EQ(view->KUMOGetParameters(0, 1, &count, &info), eslapi::KUMO_STATUS_OK);
    eslapi::KUMOParameterValue_t value{.parameterID = info.id, .dataType = info.dataType, .intValue = 2};
    EXPECT_EQ(view->KUMOSetParameters(1, &value, &error),
              info.isRunTime ? eslapi::KUMO_STATUS_OK : eslapi::KUMO_STATUS_IllegalArgument)
        << name;
  }
}

TEST(Plugins, CanBeAsSimpleAsTheInterfaces) {
  const std::string plugin = kFolder + "parameters_only.so";
  const std::pair<const char*, const char*> flags[] = {
      {"|loud=Tru|", "TRACE.a 1\n"}, {"|loud=F|", "TRACE.a 0\n"}, {"|loud=2|", "TRACE.a 2\n"}};
  for (const auto& [setting, output] : flags) {
    const auto result = run({"--plugin", setting + ("a=" + plugin), "firmware/hello.elf"});
    EXPECT_TRUE(has(result.output, output)) << result.output;
  }
  const auto result = run({"--plugin", "|loud|a=" + plugin, "--plugin", "a=" + kFaulty, "--plugin",
                           "b=<<exec_path>>parameters_only.so", "--list-instances", "--allow-debug-plugin"});
  EXPECT_TRUE(has(result.output, "TRACE.a 1\n")) << result.output;
  EXPECT_TRUE(has(result.output, ": TRACE.a ")) << result.output;
  EXPECT_TRUE(has(result.output, ": TRACE.b ")) << result.output;
  EXPECT_TRUE(has(result.output, ": FAULTY.a0 ")) << "names are unique among all: " << result.output;
  const auto refusal = run({"--plugin", "|loud=9|a=" + plugin, "-C", kIdle, "--simlimit", "0.001"});
  EXPECT_TRUE(has(refusal.errors, "Failed to instantiate plugin \"" + plugin + "\" instance \"a\".\n"))
      << refusal.errors;
}

/// The simulator reports which plug-in has failed and why, and exits with 1.
TEST(Plugins, FailByThemselves) {
  const std::string library = kFolder + "zurnrqmodel.so", text = "firmware/hello.elf";
  struct Case {
    const char* fault;
    std::string plugin;
    std::string complaint;
  };
  const Case cases[] = {
      {"", text, "Error loading plugin: "},
      {"", kFolder + "outdated.so", "If it was built for another version of this program"},
      {"", library, "Plugin does not contain GetKUInterface"},
      {"", "<<internal><Nothing>>", "Is this really a valid plugin ?"},
      {"", "|" + kFaulty, "Mismatched '|' at '" + kFaulty + "'"},
      {"null", kFaulty, "Plugin's GetKUInterface method did return a 0 pointer."},
      {"revision", kFaulty, "Plugin does not implement a PluginFactory method."},
      {"entry", kFaulty, "no luck at entry"},
      {"creation", kFaulty, "no luck at creation"},
      {"age", kFaulty, "You need a newer release of the tool to work with this plugin.\n"},
      {"attachment", kFaulty, "no luck at attachment\nError in plugin detected, aborting."},
      {"name", kFaulty, "No component has an event 'exit_code'"},
      {"field", kFaulty, "there is no field NOTHING"},
  };
  for (const auto& [fault, plugin, complaint] : cases) {
    setenv("FAULT", fault, 1);
    const auto result = run({"--plugin", plugin, "-C", kIdle, "--simlimit", "0.001"});
    EXPECT_TRUE(has(result.errors, " plugin \"" + plugin + "\":\n")) << result.errors;
    EXPECT_TRUE(has(result.errors, complaint)) << result.errors;
    EXPECT_FALSE(has(result.errors, "When running")) << result.errors;
    EXPECT_EQ(result.status, 1) << complaint;
  }
  unsetenv("FAULT");
}

TEST(Plugins, SayInTheLogWhichPhaseTheyRefuse) {
  const kt::TestFolder folder;
  setenv("FAULT", "connection", 1);
  EXPECT_EQ(run({"--plugin", kFaulty, "--log", folder / "log", "firmware/hello.elf"}).status, 1);
  unsetenv("FAULT");
  const std::string text = kt::contentsOf(folder / "log");
  EXPECT_TRUE(
      has(text, "register plug-ins failed: ZEP_KALU2_Ombra_DRX_710 (during PLUGINS_CONNECT_TO_PLUGINS)"))
      << text;
}

TEST(Plugins, ShareObjectsByName) {
  const std::string sharing = kFolder + "sharing.so";
  const auto result = run({"--plugin", "a=" + sharing, "--plugin", "b=" + sharing, "firmware/hello.elf"});
  EXPECT_TRUE(has(result.output, "Hello, world\nDisposed of 2\n")) << result.output;
}

TEST(Plugins, LeaveTheSimulationAloneWhenTheyFail) {
  for (const std::string fault : {"event", "end"}) {
    setenv("FAULT", fault.c_str(), 1);
    const auto result = run({"--plugin", kFaulty, "--plugin", kExample, "firmware/hello.elf"});
    EXPECT_EQ(result.errors, "When running plugin \"" + kFaulty + "\":\nno luck at " + fault + "\n");
    EXPECT_TRUE(has(result.output, "Hello, world\nExit code 3\n")) << result.output;
  }
  EXPECT_EQ(run({"--plugin", kFaulty, "-C", kIdle, "--simlimit", "0.001"}).status, 1);
  unsetenv("FAULT");
}

TEST(Plugins, EndTheRunIfTheProcessorFailsWithThem) {
  setenv("FAULT", "unguarded event", 1);
  const auto result = run({"--plugin", kFaulty, "firmware/atomics.elf"});
  unsetenv("FAULT");
  EXPECT_TRUE(has(result.output + result.errors, "a plug-in has failed: no luck at unguarded event"))
      << result.output << result.errors;
  EXPECT_EQ(result.status, 1);
}

TEST(Plugins, RefuseUnsuitableParameters) {
  const auto value = run({"--plugin", kFaulty, "-C", "FAULTY.faulty.depth=12", "firmware/hello.elf"});
  EXPECT_TRUE(has(
      value.output,
      "Warning: parameter error: 'FAULTY.faulty.depth': invalid parameter value: '12', default value will be used instead"))
      << value.output;
  const auto setting = run({"--plugin", "|speed=2|" + kFaulty, "-C", kIdle, "--simlimit", "0.001"});
  EXPECT_TRUE(setting.errors.starts_with("Warning: Unknown parameter |speed=2| for FAULTY.faulty\n"))
      << setting.errors;
  const auto name = run({"--plugin", kFaulty, "-C", "FAULTY.faulty.dept=2"});
  EXPECT_TRUE(has(name.errors, "parameter FAULTY.faulty.dept not set")) << name.errors;
  EXPECT_EQ(name.status, 1);
}

}  // namespace
