// Measures what simulated time costs on the host.
#include <benchmark/benchmark.h>

#include <functional>
#include <systemc>

#include "runtime/simcontroller.h"

extern "C" int sc_main(int, char**) { return 0; }  // SystemC's library needs one

namespace scx {
namespace {

struct Body : kt::v1_scheduler::SchedulerRunnable {
  explicit Body(std::function<void()> work) : work(std::move(work)) {}
  void threadProc() override { work(); }
  std::function<void()> work;
};

/// Runs the work on a thread of a new simulation.
void simulate(const std::function<void(kt::v1_scheduler::SchedulerInterfaceForComponents&)>& work) {
  sc_core::sc_report_handler::set_actions(sc_core::SC_INFO, sc_core::SC_DO_NOTHING);
  sc_core::sc_curr_simcontext = sc_core::sc_default_global_context = new sc_core::sc_simcontext;
  setenv("QUARNEL_DISABLE_TA", "1", 1);  // as the program does
  auto controller = makeSimController();
  auto& scheduler = controller->get_scheduler();
  scheduler.setGlobalQuantum(100'000'000);
  Body body([&] {
    work(scheduler);
    controller->shutdown();
  });
  auto thread = scheduler.createThread("measured", body);
  thread->start();
  sc_core::sc_start();
}

void waitOfAThread(benchmark::State& state) {
  simulate([&](auto& scheduler) {
    for (auto _ : state) scheduler.wait(1000);
  });
}
BENCHMARK(waitOfAThread);

void expiryOfATimer(benchmark::State& state) {
  simulate([&](auto& scheduler) {
    auto timer = scheduler.createTimer("periodic", [] { return 1000; });
    timer->set(1000);
    for (auto _ : state) scheduler.wait(1000);  // each wait lets one expiry pass
  });
}
BENCHMARK(expiryOfATimer);

void settingOfATimer(benchmark::State& state) {
  simulate([&](auto& scheduler) {
    auto other = scheduler.createTimer("other", [] { return 0; });
    other->set(1'000'000);
    auto timer = scheduler.createTimer("timer", [] { return 0; });
    for (auto _ : state) timer->set(2'000'000);
  });
}
BENCHMARK(settingOfATimer);

}  // namespace
}  // namespace scx
