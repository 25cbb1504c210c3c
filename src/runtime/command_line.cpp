#include "runtime/command_line.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <type_traits>
#include <utility>

#include "bus/fastmem/fast_ram_config.h"
#include "components/parameter.h"
#include "foundations/global_data.h"
#include "foundations/numbers.h"
#include "foundations/paths.h"
#include "foundations/text.h"
#include "runtime/console.h"
#include "runtime/options.h"
#include "runtime/parameter_listing.h"
#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {

using Text = const std::string&;

/// What the options have set. Settings that the engine needs later are written directly to `settings`.
struct CommandLine {
  CommandLine(Text command, Text helpTrailer, ConsoleControl& userConsole)
      : program(command.substr(command.rfind('/') + 1)), trailer(helpTrailer), console(userConsole) {}

  // Handlers of options.
  void help() { printHelp(false); }
  void hiddenHelp() { printHelp(true); }
  void setCpuLimit(Text value) { settings.cpuTimeLimit = seconds(value, ": --cpulimit: invalid value."); }
  void setTimeLimit(Text value) { settings.runTimeLimit = seconds(value, ": --timelimit: invalid value."); }
  void setSimLimit(Text value) {
    settings.simulatedTimeLimit = seconds(value, ": --simlimit: invalid value.");
  }
  void setCycleLimit(Text value) {
    settings.cycleLimit = decimal<uint64_t>(value, ": --cyclelimit: invalid value.");
  }
  void setOptLevel(Text value) {
    kt::getGlobalData().optLevel = decimal<uint32_t>(value, ": --opt-level: invalid value");
  }
  void setOutput(Text file) { settings.listingFile = file; }
  void setFastRam(Text file);
  void setSaveDirectory(Text directory) { settings.saveDirectory = existingDirectory(directory); }
  void setRestoreDirectory(Text directory) { settings.restoreDirectory = existingDirectory(directory); }
  void setSorelPort(Text port);
  void setSorelPortRange(Text range);
  void allowRemoteSorel();
  void raiseSorelLogLevel() { ++sorelLogLevel; }
  void checkRegisters() { settings.listRegisters = settings.checkRegisters = true; }
  void addApplication(Text argument);
  void addData(Text argument);
  void addDump(Text argument);
  void addBreakpoint(Text argument);
  void addStartAddress(Text argument);
  void addParameter(Text argument);
  void addConfigFile(Text file);
  void addPlugin(Text argument) { plugins.push_back(argument); }
  void addTracePlugin(Text argument);
  void setCpiFile(Text file);

  // Steps that pass the options on to the engine, once all are known.
  void loadPlugins();
  void setParameters();
  void listParameters();
  void loadImages();
  void startDebugServers();
  void checkLimits();

  void warn(Text message) const { std::cerr << program << message << "\n"; }
  [[noreturn]] void fail(Text message) const {
    warn(message);
    throw ProgramEnd{EXIT_FAILURE};
  }
  [[noreturn]] void printHelp(bool showHidden) const;

  // Conversions of option values. If a value is wrong, they print the message and end the program.
  double seconds(Text value, Text message) const;
  template <class Number>
  Number decimal(Text value, Text message) const;
  uint64_t address(Text value, Text message) const;
  std::string existingDirectory(Text directory) const;
  void requireFile(Text file, Text message) const;
  std::ofstream openOutput(Text option, Text file) const;

  std::string program;
  std::string trailer;
  ConsoleControl& console;
  SimulationEngine& engine = getSimulationEngine();
  RunSettings& settings = engine.settings;

  /// A file to load into one instance, or into all that accept it if `instance` is "*".
  struct Load {
    std::string instance;
    std::string file;
    std::string address = {};  // only for data
  };
  std::vector<Load> applications;
  std::vector<Load> data;
  std::vector<std::pair<std::string, std::string>> parameters;
  std::vector<std::string> plugins;
  std::vector<std::string> configFiles;
  unsigned sorelLogLevel = 0;
  bool hasCpiFile = false;
  bool listParams = false;
  bool dumpParams = false;
  bool disableAnalytics = false;
  bool kumoServer = false;
  bool kumoLog = false;
  bool sorelServer = false;
  bool allowDebugPlugin = false;
  bool run = false;
  bool printPortNumber = false;
};

namespace {

/// The handler of an option that sets a flag, of the command line or of the run.
template <auto flag>
void set(CommandLine& line, Text) {
  if constexpr (std::is_same_v<decltype(flag), bool RunSettings::*>) {
    line.settings.*flag = true;
  } else {
    line.*flag = true;
  }
}

template <auto handler>
void call(CommandLine& line, Text argument) {
  if constexpr (std::is_invocable_v<decltype(handler), CommandLine&>) {
    (line.*handler)();
  } else {
    (line.*handler)(argument);
  }
}

using Line = CommandLine;

const Option kOptions[] = {
    {"kumo-log", 'L', nullptr, "log all KUMO calls into an XML logfile", set<&Line::kumoLog>},
    {"kumo-server", 'S', nullptr,
     "start KUMO server allowing debuggers to connect to targets in the simulation", set<&Line::kumoServer>},
    {"sorel-server", 'I', nullptr,
     "Start Sorel server allowing debuggers to connect to targets in the simulation",
     set<&Line::sorelServer>},
    {"sorel-log", 'i', nullptr, "Sorel log level (may be specified multiple times), example: -ii for level 2",
     call<&Line::raiseSorelLogLevel>},
    {"sorel-allow-remote", 'A', nullptr,
     "Allow remote connections from other machine to Sorel server (default: disabled)",
     call<&Line::allowRemoteSorel>},
    {"cpulimit", 0, "N",
     "number of host active CPU seconds for the simulation to run, excluding simulation startup and shutdown.\n"
     "Ends runs with a debug server, too (default: unlimited)",
     call<&Line::setCpuLimit>},
    {"cyclelimit", 0, "N", "number of cycles to run, ignored when debug server started (default: unlimited)",
     call<&Line::setCycleLimit>},
    {"help", 'h', nullptr, "print this help message and exit", call<&Line::help>},
    {"keep-console", 'K', nullptr, "keep console window open after completion (Windows only)",
     [](Line&, Text) { keepConsoleAtExit(); }},
    {"list-instances", 0, nullptr, "print list of target instances to standard output",
     set<&RunSettings::listInstances>},
    {"list-params", 'l', nullptr, "print list of model parameters to standard output",
     set<&Line::listParams>},
    {"dump-params", 0, nullptr, "dump list of model parameters to JSON file", set<&Line::dumpParams>},
    {"list-regs", 0, nullptr, "print model register information to standard output",
     set<&RunSettings::listRegisters>},
    {"check-regs", 0, nullptr, "same as --list-regs but do more consistency checks on the KUMO register API",
     call<&Line::checkRegisters>},
    {"list-memory", 0, nullptr, "print model memory information to standard output",
     set<&RunSettings::listMemory>},
    {"output", 'o', "FILE", "redirect parameters, memory and instance lists to output file FILE",
     call<&Line::setOutput>},
    {"parameter", 'C', "SPEC", "set parameter, format: -C INST.PARAM=VALUE", call<&Line::addParameter>},
    {"print-port-number", 'p', nullptr,
     "print port number debug server is listening to. Use in combination with --kumo-server or --sorel-server",
     set<&Line::printPortNumber>},
    {"run", 'R', nullptr,
     "run the simulation immediately at start of simulation when a debug server is started. Use in combination with --kumo-server or --sorel-server",
     set<&Line::run>},
    {"stat", 0, nullptr, "print some run statistics on simulation exit", set<&RunSettings::statistics>},
    {"timelimit", 'T', "N",
     "number of wall clock seconds for the simulator to run, excluding startup and shutdown.\n"
     "Ends runs with a debug server, too (default: unlimited)",
     call<&Line::setTimeLimit>},
    {"break", 'b', "ADDRESS", "set breakpoint, format: -b [INST=]ADDRESS (may be specified multiple times)",
     call<&Line::addBreakpoint>},
    {"start", 0, "ADDRESS", "set initial PC to application start address, format: --start [INST=]ADDRESS",
     call<&Line::addStartAddress>},
    {"dump", 0, "FILE@ADDRESS,SIZE",
     "dump section of memory into FILE, format: --dump [INST=]FILE@[MEMSPACE:]ADDRESS,SIZE (may be specified multiple times)",
     call<&Line::addDump>},
    {"quiet", 'q', nullptr, "run quiet, suppress informational output",
     [](Line& line, Text) {
       line.console.setQuiet();
       getReportHandler().setQuiet();
     }},
    {"config-file", 'f', "FILE", "load model parameters from configuration file FILE",
     call<&Line::addConfigFile>},
    {"plugin", 0, "FILE", "load plugin FILE", call<&Line::addPlugin>},
    {"trace-plugin", 0, "FILE (DEPRECATED: use --plugin)", "load trace plugin FILE",
     call<&Line::addTracePlugin>},
    {"application", 'a', "FILE",
     "application to load, format: -a [INST=]FILE (use -a INST=FILE for a specific instance, use -a INST*=FILE to match multiple instances using wildcards e.g. for SMP cores)",
     call<&Line::addApplication>},
    {"fast-ram", 0, "FILE", "enable FastRAM and load the configurations of FastRAM from FILE",
     call<&Line::setFastRam>},
    {"skip-value-check", 0, nullptr,
     "Allow setting parameter values that are out of range reported by the model",
     [](Line&, Text) { kt::skipRangeChecks(); }, Option::Hidden},
    {"save", 's', "DIR", "Save checkpoint to DIR on simulation exit", call<&Line::setSaveDirectory>},
    {"restore", 'r', "DIR", "Restore checkpoint from DIR on simulation startup",
     call<&Line::setRestoreDirectory>},
    {"disable-analytics", 0, nullptr,
     "disable product analytics gathering for current run.\n"
     "For persistent disabling, set ZURN_DISABLE_ANALYTICS env variable.",
     set<&Line::disableAnalytics>},
    {"opt-level", 'O', "N", "Set the translator optimization level", call<&Line::setOptLevel>,
     Option::Hidden},
    {"hhelp", 0, nullptr, "Print this help message and exit", call<&Line::hiddenHelp>, Option::Hidden},
    {"shutdown-on-release", 0, nullptr, "Shutdown simulation when all debuggers are disconnected",
     set<&RunSettings::shutdownOnRelease>, Option::Hidden},
    {"simlimit", 0, "N",
     "Number of seconds to simulate, ignored when debug server started (default: unlimited)",
     call<&Line::setSimLimit>},
    {"sorel-port-range", 0, "MIN:MAX",
     "Set the range of ports to scan when starting an Sorel server.\nThe first available port found will be used.",
     call<&Line::setSorelPortRange>},
    {"sorel-port", 0, "PORT", "Set a specific port to use for the Sorel server.", call<&Line::setSorelPort>},
    {"data", 0, "FILE@ADDRESS",
     "raw data to load at specified address, format: --data [INST=]FILE@[MEMSPACE:]ADDRESS (may be specified multiple times)",
     call<&Line::addData>},
    {"allow-debug-plugin", 'D', nullptr, "allow a plugin to debug the simulation",
     set<&Line::allowDebugPlugin>},
    {"cpi-file", 0, "FILE", "Use FILE to set Cycle Per Instruction class", call<&Line::setCpiFile>},
};

/// The texts before and after the first separator. Without a separator, the first text is empty.
std::pair<std::string, std::string> splitPrefix(Text text, char separator) {
  const size_t place = text.find(separator);
  if (place == std::string::npos) return {"", text};
  return {text.substr(0, place), text.substr(place + 1)};
}

/// The texts before and after the last separator. Without a separator, the second text is empty.
std::pair<std::string, std::string> splitSuffix(Text text, char separator) {
  const size_t place = text.rfind(separator);
  if (place == std::string::npos) return {text, ""};
  return {text.substr(0, place), text.substr(place + 1)};
}

/// Converts the instance of "INSTANCE=FILE": without one, the file is for all of them, "*".
std::string instanceOrAll(Text instance) { return instance.empty() || instance == "*.*" ? "*" : instance; }

}  // namespace

void CommandLine::printHelp(bool showHidden) const {
  std::cout << "Usage: " << program << " [OPTION]... [APPLICATION]...\n\n";
  printOptionHelp(std::cout, kOptions, showHidden);
  std::cout << trailer << "\n\nTo stop running simulation press Ctrl+C\n\n" << std::flush;
  throw ProgramEnd{EXIT_SUCCESS};
}

double CommandLine::seconds(Text value, Text message) const {
  char* end = nullptr;
  const double number = kt::parseReal(value.c_str(), &end);
  if (value.empty() || *end || std::isnan(number)) fail(message);
  return number;
}

template <class Number>
Number CommandLine::decimal(Text value, Text message) const {
  Number number = 0;
  const char* const last = value.data() + value.size();
  const auto [end, error] = std::from_chars(value.data(), last, number);
  if (error != std::errc() || end != last) fail(message);
  return number;
}

uint64_t CommandLine::address(Text value, Text message) const {
  const auto number = kt::parseNumber(value);
  if (!number) fail(message);
  return *number;
}

std::string CommandLine::existingDirectory(Text directory) const {
  std::error_code none;
  if (!std::filesystem::is_directory(directory, none))
    fail(": '" + directory + "': The input argument provided is not a directory");
  return directory;
}

void CommandLine::requireFile(Text file, Text message) const {
  std::error_code none;
  const bool isDirectory = std::filesystem::is_directory(file, none);
  if (!isDirectory && access(file.c_str(), R_OK) == 0) return;  // opening a pipe would disturb its writer
  if (isDirectory || errno == ENOENT) fail(message);
  fail(": '" + file + "': " + std::strerror(errno));
}

std::ofstream CommandLine::openOutput(Text option, Text file) const {
  std::ofstream out(file);
  if (!out) fail(": " + option + ": cannot open file for writing '" + file + "'");
  return out;
}

void CommandLine::setFastRam(Text file) {
  requireFile(file, ": --fast-ram: file " + file + " does not exist");
  FastRAM::setConfigFile(file);
}

void CommandLine::setSorelPort(Text port) {
  settings.sorelMinPort = settings.sorelMaxPort = decimal<uint16_t>(port, ": --sorel-port: invalid value.");
}

void CommandLine::setSorelPortRange(Text range) {
  const auto [min, max] = splitSuffix(range, ':');
  if (min == range) fail(": --sorel-port-range: invalid format. Range should be MIN:MAX");
  settings.sorelMinPort = decimal<uint16_t>(min, ": --sorel-port-range: invalid MIN value.");
  settings.sorelMaxPort = decimal<uint16_t>(max, ": --sorel-port-range: invalid MAX value.");
}

void CommandLine::allowRemoteSorel() {
  sorelServer = true;
  setenv("SOREL_ALLOW_REMOTE_CONNECTION", "1", 1);
}

void CommandLine::addApplication(Text argument) {
  const auto [instance, file] = kt::splitInstance(argument);
  applications.push_back({instanceOrAll(instance), file});
}

void CommandLine::addData(Text argument) {
  const auto [instance, rest] = kt::splitInstance(argument);
  const auto [file, location] = splitSuffix(rest, '@');
  if (splitPrefix(location, ':').second.empty()) fail(": --data: no address value is given.");
  data.push_back({instanceOrAll(instance), file, location});
}

void CommandLine::addDump(Text argument) {
  const auto [instance, rest] = kt::splitInstance(argument);
  const auto [file, location] = splitSuffix(rest, '@');
  if (location.empty()) fail(": --dump: no address and size is given");
  const auto [memorySpace, range] = splitPrefix(location, ':');
  if (range.empty()) fail(": --dump: no address value is given");
  const auto [first, size] = splitSuffix(range, ',');
  if (first == range) fail(": --dump: no size value is given");
  settings.memoryDumps.push_back({instance, file, memorySpace,
                                  address(first, ": --dump: invalid address value '" + first + "'"),
                                  address(size, ": --dump: invalid size value '" + size + "'")});
}

void CommandLine::addBreakpoint(Text argument) {
  const auto [instance, rest] = kt::splitInstance(argument);
  const auto [thread, place] = splitPrefix(rest, ':');
  RunSettings::Breakpoint breakpoint{
      instance, address(place, ": --break: invalid address value " + place), {}};
  if (place != rest) {
    if (!thread.empty()) breakpoint.thread = kt::parseAs<uint32_t>(thread);
    if (!breakpoint.thread) fail(": --break: invalid thread ID " + thread);
  }
  settings.breakpoints.push_back(breakpoint);
}

void CommandLine::addStartAddress(Text argument) {
  const auto [instance, place] = kt::splitInstance(argument);
  settings.startAddresses.push_back({instance, address(place, ": --start: invalid address value " + place)});
}

void CommandLine::addParameter(Text argument) {
  const auto [name, value] = splitPrefix(argument, '=');
  if (name.empty()) {
    fail(": --parameter: error in parameter specification, format is: INST.PARAM=VALUE.");
  }
  parameters.emplace_back(name, kt::unquote(value));
}

void CommandLine::addConfigFile(Text file) {
  requireFile(file, ": --config-file: file " + file + " does not exist");
  configFiles.push_back(file);
}

void CommandLine::addTracePlugin(Text argument) {
  static bool warned = false;
  if (!std::exchange(warned, true)) warn(": --trace-plugin is deprecated. Use --plugin instead.");
  addPlugin(argument);
}

void CommandLine::setCpiFile(Text file) {
  if (file.empty()) fail(": --cpi-file: no file is given");
  if (std::exchange(hasCpiFile, true)) fail(": --cpi-file: only one file is allowed; it can include others");
  engine.plugins.load("CPIPerClass=<<internal><CPIPerClass>>", {{"cpi_file", file}});
}

void CommandLine::loadPlugins() {
  for (Text argument : plugins) {
    const std::string path = kt::splitInstance(argument.substr(argument.rfind('|') + 1)).second;
    if (!path.starts_with("<<"))
      requireFile(path, ": '" + argument + "': plug-in not found with path: " + path);
  }
  engine.loadPlugins(plugins);
}

void CommandLine::setParameters() {
  for (Text file : configFiles)
    if (!engine.readConfigurationFile(file)) throw ProgramEnd{EXIT_FAILURE};
  for (const auto& [name, value] : parameters) {
    if (engine.setParameter(name, value)) continue;
    std::cerr << "--parameter: parameter " << name << " not set\n";
    throw ProgramEnd{EXIT_FAILURE};
  }
}

void CommandLine::listParameters() {
  const auto writeAndEnd = [&](std::ostream& out, ListingFormat format) {
    writeParameterList(out, format, engine.listParameterInformation(), engine.listParameterValues());
    // main.cpp checks standard output when the program ends.
    if (!out.flush() && &out != &std::cout) fail(": cannot write the list of parameters");
    throw ProgramEnd{engine.plugins.failures() ? EXIT_FAILURE : EXIT_SUCCESS};
  };
  if (listParams && settings.listingFile.empty()) writeAndEnd(std::cout, ListingFormat::Text);
  if (listParams) {
    std::ofstream file = openOutput("--output", settings.listingFile);
    writeAndEnd(file, ListingFormat::Text);
  }
  if (dumpParams) {
    std::ofstream file = openOutput("--dump-params", "parameter_list.json");
    writeAndEnd(file, ListingFormat::Json);
  }
}

void CommandLine::loadImages() {
  for (auto* const loads : {&applications, &data})  // files for all instances come last
    std::ranges::stable_partition(*loads, [](const Load& load) { return load.instance != "*"; });
  for (const Load& load : applications) {
    requireFile(load.file, ": '" + load.file + "': application file not found");
    engine.loadApplication(load.instance, load.file);
  }
  for (const Load& load : data) {
    requireFile(load.file, ": '" + load.file + "': data file not found");
    engine.loadData(load.instance, load.file, load.address);
  }
  if (settings.restoreDirectory.empty()) return;
  for (const auto* const loads : {&applications, &data})
    for (const Load& load : *loads)
      warn(": '" + load.file + "' has no effect, because --restore replaces all memory");
}

void CommandLine::startDebugServers() {
  if (kumoServer && allowDebugPlugin) {
    warn(": command line option --allow-debug-plugin ignored because --kumo-server option specified");
    allowDebugPlugin = false;
  }
  engine.enableDebug(kumoServer, run, allowDebugPlugin);
  engine.enableLogging(kumoLog);
  engine.printPortNumber(printPortNumber);
  if (sorelLogLevel > 0) engine.enableSorelLog(sorelLogLevel);  // before the server reads it
  engine.stopSorelServer();  // the environment may have started one, without the settings of the options
  if (sorelServer) engine.startSorelServer();
  if (printPortNumber && !kumoServer && !sorelServer) {
    warn(
        ": command line option --print-port-number ignored because no --kumo-server or --sorel-server option specified");
  }
}

void CommandLine::checkLimits() {
  if (settings.runTimeLimit > 0 && settings.runTimeLimit < settings.cpuTimeLimit) {
    warn(": command line option --cpulimit is ignored because it is greater than --timelimit");
    settings.cpuTimeLimit = -1;
  }
  const auto ignore = [&](auto& limit, Text option, Text reason) {
    if (limit != 0)
      warn(": command line option " + option + " ignored because " + reason + " option specified");
    limit = 0;
  };
  if (kumoServer || sorelServer) {
    const std::string server = kumoServer ? "--kumo-server" : "--sorel-server";
    ignore(settings.cycleLimit, "--cyclelimit", server);
    ignore(settings.simulatedTimeLimit, "--simlimit", server);
  }
  if (allowDebugPlugin) ignore(settings.simulatedTimeLimit, "--simlimit", "--allow-debug-plugin");
}

void scx_configure_from_args(const std::vector<std::string>& arguments, const std::string& trailer,
                             ConsoleControl& console) {
  CommandLine line(arguments.empty() ? "" : arguments[0], trailer, console);
  ParsedOptions parsed;
  try {
    parsed = parseOptions(kOptions, std::span(arguments).subspan(arguments.empty() ? 0 : 1));
  } catch (const OptionError& error) {
    // If a window was opened just for the program, it would close before the user has read the message.
    if (getsid(0) == getpid()) keepConsoleAtExit();
    line.warn(std::string(": ") + error.what());
    std::cerr << "Try '" << line.program << " --help' for more information.\n";
    throw ProgramEnd{EXIT_FAILURE};
  }
  for (const auto& [option, argument] : parsed.options) option->apply(line, argument);

  const bool hasApplications = !line.applications.empty();
  for (Text file : parsed.others) {
    if (hasApplications) {
      line.warn(": command line parameter '" + file +
                "' is appended to parameters specified by option --application");
    }
    line.applications.push_back({"*", file});
  }
  line.loadPlugins();
  line.setParameters();
  line.listParameters();
  line.loadImages();
  line.startDebugServers();
  line.checkLimits();
  const RunSettings& run = line.settings;
  if (!line.disableAnalytics && !run.listInstances && !run.listRegisters && !run.listMemory) {
    line.engine.doAnalytics();
  }
}

}  // namespace scx
