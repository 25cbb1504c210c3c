// How fast target programs run on the whole board: against the same C code on the host, and when they poll a
// device.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <string>

#include "programs/workloads.h"

extern "C" int sc_main(int, char**) { return 0; }  // SystemC's library needs one

namespace {

/// The processor time that this process or its children have taken, whatever else the host does.
double secondsTaken(int who) {
  rusage usage;
  getrusage(who, &usage);
  return usage.ru_utime.tv_sec + usage.ru_utime.tv_usec * 1e-6;
}

struct Run {
  std::string output;
  double seconds;
};

Run runOnBoard(const std::string& program) {
  Run run{{}, secondsTaken(RUSAGE_CHILDREN)};
  const std::string command =
      "./bin/kalu2 -q -C zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0 -C zep_kalu2_board.telnetterminal0.start_telnet=0 " +
      program;
  FILE* output = popen(command.c_str(), "r");
  for (int character; (character = std::fgetc(output)) != EOF;) run.output += static_cast<char>(character);
  pclose(output);
  run.seconds = secondsTaken(RUSAGE_CHILDREN) - run.seconds;
  return run;
}

/// The time of a program without that of the start and the end.
Run runWithoutStart(const std::string& program) {
  static const double start = runOnBoard("firmware/hello.elf").seconds;
  Run run = runOnBoard(program);
  run.seconds -= start;
  return run;
}

void timesHost(benchmark::State& state, const char* program, uint32_t (*workload)()) {
  double host = 1e9, board = 1e9;
  for (auto _ : state) {
    const double start = secondsTaken(RUSAGE_SELF);
    const uint32_t expected = workload();
    host = std::min(host, secondsTaken(RUSAGE_SELF) - start);
    const Run run = runWithoutStart(program);
    board = std::min(board, run.seconds);
    if (run.output.find(std::to_string(expected)) == std::string::npos)
      state.SkipWithError(run.output.c_str());
  }
  state.counters["TimesHost"] = board / host;
}
BENCHMARK_CAPTURE(timesHost, arithmetic, "tests/programs/arithmetic.elf", arithmetic)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(timesHost, memory, "tests/programs/memory.elf", memory)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

void pollSerialPort(benchmark::State& state) {
  double board = 1e9;
  for (auto _ : state) board = std::min(board, runWithoutStart("tests/programs/polling.elf").seconds);
  state.counters["NanosecondsARound"] = board * 1e9 / int{polling_rounds};
}
BENCHMARK(pollSerialPort)->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
