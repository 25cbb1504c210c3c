// A plug-in that uses Sorel through its plain table of functions. Each instance prints the greeting that it
// is given.
#include <iostream>
#include <vector>

#include "debug/sorel/instantiation.h"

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

const std::vector<ResourceInfo> parameters{
    {.name = "greeting", .type = "string", .parameterInfo = ParameterInfo{.defaultString = "Hi"}},
    {.name = "year", .bitWidth = 64, .parameterInfo = ParameterInfo{{2000}}},  // any year
    {.name = "times",
     .bitWidth = 8,
     .enums = {{uint64_t{3}, "thrice", ""}},
     .parameterInfo = ParameterInfo{{1}, "", {0}, {3}}}};

SorelValue instantiate(const ObjectReader& args) {
  std::vector<InstantiationParameterValue> values;
  args.getOptional("paramValues", values);
  InstantiationResult result;
  InstantiationContext context(result, parameters, values, args.get<std::string>("instName"));
  const uint64_t times = context.get("times").toU64();
  if (times == 0) context.warning("warning_silent", "It will say nothing", "times");
  for (uint64_t i = 0; result.success && i < times; ++i)
    std::cout << context.get("greeting").toString() << " from " << context.name() << " in "
              << context.get("year").toU64() << std::endl;
  return result;
}

SorelValue answer(const Message& request) {
  if (request.method == "instance_checkFunctionSupport") return true;
  if (request.method == "plugin_getInstantiationParameterInfo") return parameters;
  if (request.method == "plugin_instantiate") return instantiate(request.args());
  fail(E_function_not_supported_by_instance, "instance does not support this function");
}

int64_t receive(uint64_t, const uint64_t* words) {
  const Message message(WordSpan(words, words[0] & 0xFFFFFFFFFFFF));
  if (message.kind != MessageKind::Request) return 0;
  Words response;
  try {
    response = makeResponse(message.requestId, answer(message));
  } catch (const SorelErrorException& error) {  // every request gets a response
    response = makeErrorResponse(message.requestId, error.getCode(), error.getMessage());
  }
  return program.send(program.context, response.data());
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
