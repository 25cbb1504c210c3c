// A plug-in that speaks Sorel over the bare table of functions: each instance says the greeting that it is
// given.
#include <iostream>
#include <vector>

#include "debug/sorel/resources.h"
#include "debug/sorel/simulation.h"

namespace {

using namespace sorel;

struct Receiver {
  uint64_t unused;
  int64_t (*receive)(uint64_t context, const uint64_t* message);
  uint64_t context;
};

struct Program {
  uint64_t unused;
  void* context;
  int64_t (*connect)(void* context, const Receiver* receiver, uint64_t* channelId);
  int64_t (*disconnect)(void* context, uint64_t channelId);
  int64_t (*send)(void* context, const uint64_t* message);
} program;

SorelValue answer(const Message& request) {
  if (request.method == "instance_checkFunctionSupport") return true;
  if (request.method == "plugin_getInstantiationParameterInfo") {
    return std::vector<ResourceInfo>{
        {.name = "greeting", .type = "string", .parameterInfo = ParameterInfo{.defaultString = "Hi"}},
        {.name = "times", .bitWidth = 8, .parameterInfo = ParameterInfo{{1}, "", {0}, {3}}}};
  }
  std::string name;
  std::vector<InstantiationParameterValue> values;
  request.args().getOptional("instName", name);
  request.args().getOptional("paramValues", values);
  const uint64_t times = SorelU64JsonReader(values.at(1).value.words()).readU64Array().at(0);
  for (uint64_t i = 0; i < times; ++i)
    std::cout << values.at(0).value.toString() << " from " << name << std::endl;
  SorelValueMap result;
  result["success"] = times > 0;
  result["errors"] = std::vector<SorelValueMap>();
  return result;
}

int64_t receive(uint64_t, const uint64_t* words) {
  const Message message(WordSpan(words, words[0] & 0xFFFFFFFFFFFF));
  if (message.kind != MessageKind::Request) return 0;
  return program.send(program.context, makeResponse(message.requestId, answer(message)).data());
}

}  // namespace

extern "C" void sorelInitPlugin(const Program* table) {
  program = *table;
  const Receiver receiver{0, receive, 0};
  uint64_t channel = 0;
  program.connect(program.context, &receiver, &channel);
  const Words request =
      makeRequest("instanceRegistry_registerInstance", 0,
                  {{"instName", "plugin.greeter"}, {"uniquify", false}, {"channelId", channel}}, false, 1);
  program.send(program.context, request.data());
}
