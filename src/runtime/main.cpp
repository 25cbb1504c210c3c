// The program: builds the platform, runs it as the command line says, and returns its exit code.
#include <fcntl.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <memory>
#include <new>
#include <optional>
#include <string>
#include <systemc>
#include <vector>

#include "foundations/tasks.h"
#include "platform/top.h"
#include "runtime/command_line.h"
#include "runtime/console.h"
#include "runtime/initialize.h"
#include "runtime/platform_module.h"
#include "runtime/report_handler.h"
#include "runtime/simcontroller.h"
#include "runtime/simulation_engine.h"

namespace {

constexpr const char* kPlatform = "ZEP_KALU2_Ombra_DRX_710";
constexpr double kTicksPerSecond = 1e8;  // the unit of -Q and -M

constexpr const char* kOwnOptions =
    "-Q, --quantum N              Number of ticks to simulate per quantum (default to 10000)\n"
    "-M, --min-sync-latency N     Number of ticks to simulate  before synchronizing. Events occurring\n"
    "                             at a higher frequency than this are missed\n"
    "                             (default to 100)\n"
    "    --log FILE               Log all SystemC reports into given FILE\n"
    "    --disable-model-exitcode Disables the retrieval of any exit code\n"
    "                             potentially returned by the model or a plugin\n"
    "    --version                Print version info\n";

/// Gives the heap large pages. The platform allocates 10 MB in small pieces, which the host then provides in
/// a few steps instead of thousands. This must run before SystemC allocates its own memory, which it does
/// while the program is loaded. Hosts whose pages have other sizes ignore it.
void useLargePages() {
  constexpr size_t kHeap = 32 << 20, kLargePage = 2 << 20, kSmallPages = 16 << 10;
  // Let the heap start with only a few small pages. They are for the allocation below: what is in use before
  // madvise() can't become a large page.
  sbrk(kLargePage - (reinterpret_cast<uintptr_t>(sbrk(0)) + kSmallPages) % kLargePage);
  mallopt(M_TOP_PAD, kHeap);  // the next allocation lets the heap grow by this
  void* const first = std::aligned_alloc(4096, 4096);
  madvise(first, kHeap, MADV_HUGEPAGE);
  std::free(first);
  mallopt(M_TRIM_THRESHOLD, 2 * kHeap);
  mallopt(M_TOP_PAD, 128 << 10);  // the usual value, or each thread's own heap would be as large
}
[[gnu::section(".preinit_array"), gnu::used]] void (*const beforeAll)() = useLargePages;

/// Opens the standard streams that the user has closed. Otherwise, the next file or socket would take the
/// place of one, and the target would write to it.
void openMissingStreams() {
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR);  // it gets the lowest free number: `stream`
  }
}

/// Gives each thread the usual 8 MB for its stack. By default, it would be as much as the program's own stack
/// may take: some supervisors set this limit to gigabytes, together with that of all memory.
void useUsualStacks() {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, 8 << 20);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
}

/// Suppresses SystemC's copyright message, so that the target's output comes first. SystemC reads this
/// variable before it calls sc_main.
[[maybe_unused]] const int withoutCopyrightMessage = setenv("SYSTEMC_DISABLE_COPYRIGHT_MESSAGE", "1", 0);

/// The options that are needed before the engine exists.
struct StartupOptions {
  std::optional<double> quantum;
  std::optional<double> minSyncLatency;
  bool modelExitCode = true;
  bool versionOnly = false;

  /// Removes these options from `arguments`.
  explicit StartupOptions(std::vector<std::string>& arguments);
};

StartupOptions::StartupOptions(std::vector<std::string>& arguments) {
  std::vector<std::string> others;
  if (!arguments.empty()) others.push_back(arguments[0]);  // the program's name
  for (size_t i = 1; i < arguments.size(); ++i) {
    const std::string& word = arguments[i];
    const size_t equals = word.find('=');
    const std::string name = word.substr(0, equals);
    const auto value = [&]() -> std::string {
      if (equals != std::string::npos) return word.substr(equals + 1);
      if (++i < arguments.size()) return arguments[i];
      std::cerr << arguments[0] << ": option '" << name << "' requires an argument\n";
      throw scx::ProgramEnd{EXIT_FAILURE};
    };
    const auto ticks = [&] { return std::max(0, std::atoi(value().c_str())); };

    if (name == "-Q" || name == "--quantum") {
      quantum = ticks();
    } else if (name == "-M" || name == "--min-sync-latency") {
      minSyncLatency = ticks();
    } else if (name == "--log") {
      const std::string file = value();
      // Only the first file counts.
      if (sc_core::sc_report_handler::set_log_file_name(file.c_str()) &&
          !std::ofstream(file, std::ios::app)) {
        std::cerr << arguments[0] << ": --log: cannot open file for writing '" << file << "'\n";
        throw scx::ProgramEnd{EXIT_FAILURE};
      }
      sc_core::sc_report_handler::suppress(sc_core::SC_DISPLAY);  // still shown, because sc_main forces it
    } else if (word == "--disable-model-exitcode") {
      modelExitCode = false;
    } else if (word == "--version") {
      unsetenv("QN_SCX_DISABLE_BANNER");
      setenv("ZURN_DISABLE_ANALYTICS", "1", 1);
      versionOnly = true;
    } else {
      others.push_back(word);
    }
  }
  arguments = std::move(others);
}

/// Makes SystemC show and count errors, but neither throw nor abort.
void keepRunningAfterErrors() {
  if (std::getenv("QN_SCX_DISABLE_NON_DEFAULT_SYSC_ACTIONS")) return;
  for (const auto severity : {sc_core::SC_FATAL, sc_core::SC_ERROR}) {
    const auto actions = sc_core::sc_report_handler::set_actions(severity, sc_core::SC_UNSPECIFIED);
    sc_core::sc_report_handler::set_actions(severity, actions & ~(sc_core::SC_THROW | sc_core::SC_ABORT));
  }
}

/// Runs a step. If it throws an exception, prints an error and returns false.
template <class Step>
bool guarded(Step step) {
  try {
    step();
    return true;
  } catch (const std::bad_alloc&) {
    std::cerr << "ERROR: The host doesn't provide enough memory. The processor needs 3 GiB of address "
                 "space, and files of 8 MiB in memory: see 'ulimit -a'.\n";
  } catch (const std::exception& error) {
    std::cerr << "ERROR: uncaught exception occured. Exception message follows:\n" << error.what() << "\n";
  } catch (...) {
    std::cerr << "ERROR: uncaught exception occured. Terminating program!\n";
  }
  return false;
}

uint64_t countErrors() {
  using sc_core::sc_report_handler;
  return sc_report_handler::get_count(sc_core::SC_ERROR) + sc_report_handler::get_count(sc_core::SC_FATAL) +
         scx::getSimulationEngine().getModelErrorCount();
}

/// A model can raise the exit code, but never hide an error.
int withModelExitCodes(int code) {
  for (const auto& [given, component, kind, reason] : scx::getSimulationEngine().getModelExitRecords()) {
    // The host keeps only 8 bits of an exit code: 256 would look like success.
    code = std::max(code, given != 0 && (given & 0xFF) == 0 ? 1 : given & 0xFF);
  }
  return code;
}

int simulate(const StartupOptions& startup, const std::vector<std::string>& arguments) {
  const auto controller = scx::makeSimController();
  scx::scx_initialize(kPlatform, *controller);
  const struct EngineOwner {
    ~EngineOwner() { scx::SimulationEngine::destroy(); }
  } engineOwner;
  keepRunningAfterErrors();

  auto module = std::make_unique<scx::PlatformModule>(kPlatform, Platform::type());
  // Errors that occur before the user stops the run don't count, because the user has seen them. Those that
  // occur while its results are saved do.
  uint64_t seenErrors = 0;
  scx::ConsoleControl console([&] {
    auto& simulation = scx::getSimulationEngine();
    kt::TaskQueue::instance().post([&simulation, &seenErrors] {
      if (!simulation.isEnding()) seenErrors = countErrors();
      simulation.requestShutdown();
    });
    return simulation.hasStarted();
  });
  scx::scx_configure_from_args(arguments, kOwnOptions, console);

  const auto inTicks = [&](double number) {
    return kt::secondsToTicks(number / kTicksPerSecond, controller->get_scheduler());
  };
  auto& settings = scx::getSimulationEngine().settings;
  settings.ownsProcess = true;
  if (startup.quantum) settings.globalQuantum = inTicks(*startup.quantum);
  if (startup.minSyncLatency) settings.minSyncLatency = inTicks(*startup.minSyncLatency);

  bool good = startup.versionOnly || guarded([] { sc_core::sc_start(); });
  good &= guarded([&] { module.reset(); });
  good &= countErrors() == seenErrors && scx::getReportHandler().hasWholeLog();
  // If the run has failed, the exit code is never 0. Otherwise, it depends on the signal that has stopped the
  // run, or else on the target program.
  const int status = good ? EXIT_SUCCESS : EXIT_FAILURE;
  if (const auto event = console.exitCode()) return std::max(*event, status);
  return startup.modelExitCode ? withModelExitCodes(status) : status;
}

}  // namespace

int sc_main(int argc, char* argv[]) {
  openMissingStreams();
  useUsualStacks();
  std::signal(SIGXFSZ, SIG_IGN);  // writes to a file at its size limit then fail as on a full disk
  setenv("QN_SCX_DISABLE_BANNER", "1", 1);
  setenv("QUARNEL_DISABLE_TA", "1", 0);
  sc_core::sc_report_handler::force(sc_core::SC_DISPLAY);
  std::vector<std::string> arguments(argv, argv + argc);
  int status;
  try {
    const StartupOptions startup(arguments);
    status = simulate(startup, arguments);
  } catch (const scx::ProgramEnd& end) {
    status = end.status;
  }
  if (scx::hasPrintedAll()) return status;
  std::cerr << "ERROR: could not write all output to <stdout>\n";
  return std::max(status, EXIT_FAILURE);  // scripts must not take this for success
}
