#include "debug/kumo/calls.h"
#include "debug/kumo/profiling.h"
#include "debug/kumo/target_server.h"

namespace kumo {

using namespace eslapi;

KUMOProfiling* subjectOf(Call& call, KUMOProfiling*) { return obtain<KUMOProfiling>(&call.target); }

namespace {

template <class Operation>
KUMOReturn_t profile(Call& call, Operation operation) {
  KUMOProfiling* const profiling = subjectOf(call, static_cast<KUMOProfiling*>(nullptr));
  return profiling ? operation(*profiling) : KUMO_STATUS_CmdNotSupported;
}

void setUp(Call& call) {
  const uint32_t a = call.in.get(), count = call.in.get();
  const auto entries = readRecords<KUMOProfileSetupEntry_t>(call, count);
  call.out.put(
      profile(call, [&](auto& profiling) { return profiling.ProfileSetup(a, count, entries.data()); }));
}

/// Unlike addresses, these numbers have 8 bytes for every debugger.
template <auto operation>
void getProfile(Call& call) {
  const uint32_t a = call.in.get(), desired = call.in.get();
  auto values = makeRecords<uint64_t>(desired);
  uint32_t info = 0, actual = 0;
  const auto status = profile(call, [&](auto& profiling) {
    return (profiling.*operation)(&info, a, desired, &actual, values.data());
  });
  actual = std::min(actual, desired);
  call.out.put(info).put(actual);
  for (uint32_t i = 0; i < actual; ++i) call.out.put(values[i]);
  call.out.put(status);
}

void getTrace(Call& call) {
  const uint32_t a = call.in.get(), desired = call.in.get();
  auto entries = makeRecords<KUMOTraceEntry_t>(desired);
  uint32_t actual = 0;
  const auto status = profile(
      call, [&](auto& profiling) { return profiling.ProfileGetTrace(a, desired, &actual, entries.data()); });
  putRecords(call, entries, actual, status);
}

enum Direction { Get, Set };

template <Direction direction, class Entry>
void finish(Call& call, const std::vector<Entry>& entries, uint32_t result, KUMOReturn_t status) {
  if constexpr (direction == Get) {
    putRecords(call, entries, result, status);
  } else {
    call.out.put(result).put(status);
  }
}

template <auto operation, Direction direction>
void exchangeRegisterAccesses(Call& call) {
  const uint32_t a = call.in.get(), count = call.in.get();
  auto entries = readRecords<KUMOProfileRegAccessEntry_t>(call, count);
  uint32_t result = 0;
  const auto status = profile(
      call, [&](auto& profiling) { return (profiling.*operation)(a, count, entries.data(), &result); });
  finish<direction>(call, entries, result, status);
}

template <auto operation, Direction direction>
void exchangeMemoryAccesses(Call& call) {
  const auto address = call.in.get<KUMOFullAddress_t>();
  const uint32_t count = call.in.get();
  auto entries = direction == Get ? makeRecords<KUMOProfileMemAccessEntry_t>(count)
                                  : readRecords<KUMOProfileMemAccessEntry_t>(call, count);
  uint32_t result = 0;
  const auto status = profile(
      call, [&](auto& profiling) { return (profiling.*operation)(address, count, entries.data(), &result); });
  finish<direction>(call, entries, result, status);
}

template <auto operation, Direction direction>
void exchangeAddressFrequencies(Call& call) {
  const uint64_t address = call.in.address();
  const uint32_t count = call.in.get();
  auto values = makeRecords<uint64_t>(count);
  if (direction == Set)
    for (uint64_t& value : values) value = call.in.address();
  uint32_t result = 0;
  const auto status = profile(
      call, [&](auto& profiling) { return (profiling.*operation)(address, count, values.data(), &result); });
  finish<direction>(call, values, result, status);
}

void getNumberOfInstructions(Call& call) {
  uint32_t count = 0;
  const auto status =
      profile(call, [&](auto& profiling) { return profiling.GetNumberOfInstructions(&count); });
  call.out.put(count);
  if (call.out.version() >= kVersion7) call.out.put(status);
}

void initInstructionResults(Call& call) {
  const uint32_t count = call.in.get();
  auto entries = makeRecords<KUMOInstructionResultEntry_t>(count);
  uint32_t actual = 0;
  const auto status = profile(call, [&](auto& profiling) {
    return profiling.ProfileInitInstructionResultArray(count, entries.data(), &actual);
  });
  putRecords(call, entries, actual, status);
}

/// The packets only contain the ids and values of the entries.
template <auto operation, Direction direction>
void exchangeInstructionFrequencies(Call& call) {
  const uint32_t count = call.in.get();
  auto entries = makeRecords<KUMOInstructionResultEntry_t>(count);
  for (auto& entry : entries) {
    if (call.in.version() > kVersion6) entry.id = call.in.get();
    if (direction == Set) entry.value = call.in.address();
  }
  uint32_t result = 0;
  const auto status =
      profile(call, [&](auto& profiling) { return (profiling.*operation)(count, entries.data(), &result); });
  std::vector<uint64_t> values;
  for (const auto& entry : entries) values.push_back(entry.value);
  finish<direction>(call, values, result, status);
}

void watchResource(Call& call) {
  const std::string resource(call.in.countedText());
  const uint32_t value = call.in.version() >= kVersion6 ? call.in.get() : 0;
  call.out.put(profile(call, [&](auto& profiling) {
    return profiling.KUMORegisterProfileResourceAccess(resource.c_str(), value);
  }));
}

/// One registration serves all debuggers of the target.
template <auto operation>
void changeCallbacks(Call& call) {
  call.out.put(profile(call, [&](auto& profiling) { return (profiling.*operation)(&call.server); }));
}

using P = KUMOProfiling;

constexpr CallRow kCalls[] = {
    {32, "PRVO_PROFILE_SETUP", setUp},
    {33, "PRVO_PROFILE_CONTROL", plain<&P::ProfileControl>},
    {34, "PRVO_PROFILE_TRACECONTROL", plain<&P::ProfileTraceControl>},
    {35, "PRVO_PROFILE_GETEXECUTION", getProfile<&P::ProfileGetExecution>},
    {36, "PRVO_PROFILE_GETMEMORY", getProfile<&P::ProfileGetMemory>},
    {37, "PRVO_PROFILE_GETTRACE", getTrace},
    {119, "PRVO_PROFILE_GET_REG_ACCESSES", exchangeRegisterAccesses<&P::ProfileGetRegAccesses, Get>},
    {120, "PRVO_PROFILE_SET_REG_ACCESSES", exchangeRegisterAccesses<&P::ProfileSetRegAccesses, Set>},
    {121, "PRVO_PROFILE_GET_MEM_ACCESSES", exchangeMemoryAccesses<&P::ProfileGetMemAccesses, Get>},
    {122, "PRVO_PROFILE_SET_MEM_ACCESSES", exchangeMemoryAccesses<&P::ProfileSetMemAccesses, Set>},
    {123, "PRVO_PROFILE_GET_ADDR_EXECUTION_FREQUENCY",
     exchangeAddressFrequencies<&P::ProfileGetAddrExecutionFrequency, Get>},
    {124, "PRVO_PROFILE_SET_ADDR_EXECUTION_FREQUENCY",
     exchangeAddressFrequencies<&P::ProfileSetAddrExecutionFrequency, Set>},
    {125, "PRVO_GET_NUMBER_OF_INSTRUCTIONS", getNumberOfInstructions},
    {126, "PRVO_PROFILE_INIT_INSTRUCTION_RESULT_ARRAY", initInstructionResults},
    {127, "PRVO_PROFILE_GET_INSTRUCTION_EXECUTION_FREQUENCY",
     exchangeInstructionFrequencies<&P::ProfileGetInstructionExecutionFrequency, Get>},
    {128, "PRVO_PROFILE_SET_INSTRUCTION_EXECUTION_FREQUENCY",
     exchangeInstructionFrequencies<&P::ProfileSetInstructionExecutionFrequency, Set>},
    {146, "KUMO_KUMORegisterProfileResourceAccess", watchResource},
    {147, "KUMOUnregisterProfileResourceAccess", plain<&P::KUMOUnregisterProfileResourceAccess>},
    {148, "KUMOProfileRegisterCallBack", changeCallbacks<&P::KUMOProfileRegisterCallBack>},
    {149, "KUMOProfileUnregisterCallBack", changeCallbacks<&P::KUMOProfileUnregisterCallBack>},
    {150, "KUMOPROFILINGCBS_profileResourceAccess"},
    {151, "KUMOPROFILINGCBS_profileRegisterHazard"},
};

}  // namespace

std::span<const CallRow> profilingCalls() { return kCalls; }

}  // namespace kumo
