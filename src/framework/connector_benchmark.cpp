// A call between components must cost no more than twice a plain virtual call.
#include <benchmark/benchmark.h>

#include "framework/connector.h"

namespace {

struct Callee {
  virtual ~Callee() = default;
  virtual uint64_t add(uint64_t n) = 0;
};
struct Adder final : Callee {
  uint64_t add(uint64_t n) override { return sum += n; }
  uint64_t sum = 0;
};
struct Counter final : Callee {  // a second class, so that the compiler can't guess the target
  uint64_t add(uint64_t) override { return ++calls; }
  uint64_t calls = 0;
};

void virtualCall(benchmark::State& state) {
  Adder adder;
  Counter counter;
  Callee* callee = state.max_iterations ? static_cast<Callee*>(&adder) : &counter;
  for (auto _ : state) {
    benchmark::DoNotOptimize(callee);
    benchmark::DoNotOptimize(callee->add(1));
  }
}
BENCHMARK(virtualCall);

void connectorCall(benchmark::State& state) {
  Adder adder;
  kt::SlaveConnector<uint64_t(uint64_t)> caller, implementer;
  implementer.addBinding(&adder, &Adder::add);
  caller.bind(implementer);
  for (auto _ : state) benchmark::DoNotOptimize(caller(1));
}
BENCHMARK(connectorCall);

void connectorCallOfLambda(benchmark::State& state) {
  Adder adder;
  kt::SlaveConnector<uint64_t(uint64_t)> caller, implementer;
  implementer.addBinding([&adder](uint64_t n) { return adder.add(n); });
  caller.bind(implementer);
  for (auto _ : state) benchmark::DoNotOptimize(caller(1));
}
BENCHMARK(connectorCallOfLambda);

}  // namespace
