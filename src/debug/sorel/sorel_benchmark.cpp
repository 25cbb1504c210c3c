// How long a client waits for an answer: over TCP to the simulation thread and back.
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>

#include "debug/sorel/global_instance.h"
#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"

namespace sorel {
namespace {

void requestAndAnswer(benchmark::State& state) {
  kt::TaskQueue& tasks = kt::TaskQueue::instance();
  std::atomic<uint16_t> port = 0;
  std::atomic<bool> done = false;
  std::thread simulation([&] {
    tasks.adoptCurrentThread();
    SorelGlobalInstance global;
    SorelInstance client(&global, "client.benchmark");
    port = client.call<uint16_t>(0, "tcpServer_start", {{"minPort", 17100}, {"maxPort", 17900}});
    tasks.serveUntil([&] { return done.load(); });
  });
  while (port == 0) std::this_thread::yield();
  {
    kt::SocketTestClient client(port);
    const auto call = [&](const std::string& request, std::string_view answer) {
      client.send(request);
      return client.receive(answer.size()) == answer;
    };
    const auto frame = [](std::string_view text) {
      return "SorelJson:" + std::to_string(text.size()) + ":" + std::string(text) + "\n";
    };
    const std::string request = frame(R"({"jsonrpc":"2.0","id":12884901889,"method":"instance_ping"})");
    const std::string answer = frame(R"({"jsonrpc":"2.0","id":12884901889,"result":null})");
    if (!call("CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n",
              "SorelRpc/1.0 200 OK\r\nSupported-Formats: SorelU64Json, SorelJson, JsonRpcOverHttp\r\n\r\n") ||
        !call(frame(R"({"jsonrpc":"2.0","id":1,"method":"instanceRegistry_registerInstance",)"
                    R"("params":{"instName":"x"}})"),
              frame(R"({"jsonrpc":"2.0","id":1,"result":{"instId":3,"instName":"x"}})"))) {
      state.SkipWithError("The server doesn't answer as expected");
    }
    for (auto _ : state) {
      if (!call(request, answer)) state.SkipWithError("The answer is wrong");
    }
  }
  done = true;
  tasks.wake();
  simulation.join();
}
BENCHMARK(requestAndAnswer)->UseRealTime();

}  // namespace
}  // namespace sorel
