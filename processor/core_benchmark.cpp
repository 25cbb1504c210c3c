// How much longer a program takes on the processor than the same C code takes on the host.

#include <benchmark/benchmark.h>

#include <chrono>

#include "programs/workloads.h"
#include "test_machine.h"

namespace pexim {
namespace {

template <class Work>
double secondsOf(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void compare(benchmark::State& state, const char* program, uint32_t (*workload)()) {
  double host = 1e9, target = 1e9;
  uint64_t instructions = 0;
  for (auto _ : state) {
    uint32_t expected = 0;
    host = std::min(host, secondsOf([&] { expected = workload(); }));
    TestMachine machine;
    machine.load(std::string("processor/programs/O2/") + program);
    target = std::min(target, secondsOf([&] { machine.run(100'000'000'000); }));
    instructions = machine.core.instructions();
    if (machine.output != std::to_string(expected) + "\n") state.SkipWithError("wrong result");
  }
  state.counters["TimesHost"] = target / host;
  state.counters["MillionPerSecond"] = instructions / target / 1e6;
}
BENCHMARK_CAPTURE(compare, arithmetic, "arithmetic.elf", arithmetic)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(compare, memory, "memory.elf", memory)->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pexim
