// The interface through which a model offers its profiler to debuggers. The debug view returns it from
// ObtainInterface(). The meaning of the numbers is up to the model and its debugger.
#pragma once

#include <cstdint>

#include "components/view/interface.h"

namespace eslapi {

struct KUMOProfileSetupEntry_t {
  uint32_t value1 = 0, value2 = 0, value3 = 0;
  uint64_t address1 = 0, address2 = 0;

  static constexpr auto fields() {
    using R = KUMOProfileSetupEntry_t;
    return kt::listOf(Field{"value1", &R::value1}, Field{"value2", &R::value2}, Field{"value3", &R::value3},
                      Field{"address1", &R::address1, 0, Wire::Address},
                      Field{"address2", &R::address2, 0, Wire::Address});
  }
};

struct KUMOTraceEntry_t {
  uint32_t kind = 0;
  KUMOAddress_t location;  // of kind 0
  uint32_t value = 0;      // of kind 1

  static constexpr auto fields() {
    using R = KUMOTraceEntry_t;
    return kt::listOf(Field{"kind", &R::kind},
                      Field{"location", &R::location, 0, Wire::Plain, Show::Plain,
                            [](const R& entry) { return entry.kind == 0; }},
                      Field{"value", &R::value, 0, Wire::Plain, Show::Plain,
                            [](const R& entry) { return entry.kind == 1; }});
  }
};

template <class Key>
struct KUMOProfileAccessEntry_t {
  Key key = 0;
  uint64_t value1 = 0, value2 = 0;

  static constexpr auto fields() {
    using R = KUMOProfileAccessEntry_t;
    return kt::listOf(Field{"key", &R::key, kVersion6}, Field{"value1", &R::value1, kVersion6, Wire::Address},
                      Field{"value2", &R::value2, kVersion6, Wire::Address});
  }
};
using KUMOProfileRegAccessEntry_t = KUMOProfileAccessEntry_t<uint32_t>;
using KUMOProfileMemAccessEntry_t = KUMOProfileAccessEntry_t<uint64_t>;

struct KUMOInstructionResultEntry_t {
  uint32_t id = 0;
  Text text1;
  Text text2;
  uint64_t value = 0;

  static constexpr auto fields() {
    using R = KUMOInstructionResultEntry_t;
    return kt::listOf(Field{"id", &R::id, kVersion6}, Field{"text1", &R::text1, kVersion6},
                      Field{"text2", &R::text2, kVersion6},
                      Field{"value", &R::value, kVersion6, Wire::Address});
  }
};

/// Operations that fill an array get its size, and report how many entries they have filled.
class KUMOProfiling : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOProfiling2";
  static constexpr uint32_t revision = 0;
  using Status = KUMOReturn_t;

  virtual Status ProfileSetup(uint32_t a, uint32_t count, const KUMOProfileSetupEntry_t* entries) = 0;
  virtual Status ProfileControl(uint32_t a) = 0;
  virtual Status ProfileTraceControl(uint32_t a, uint32_t b, uint32_t c) = 0;
  virtual Status ProfileGetExecution(uint32_t* info, uint32_t a, uint32_t desired, uint32_t* actual,
                                     uint64_t* values) = 0;
  virtual Status ProfileGetMemory(uint32_t* info, uint32_t a, uint32_t desired, uint32_t* actual,
                                  uint64_t* values) = 0;
  virtual Status ProfileGetTrace(uint32_t a, uint32_t desired, uint32_t* actual,
                                 KUMOTraceEntry_t* entries) = 0;
  virtual Status ProfileGetRegAccesses(uint32_t a, uint32_t count, KUMOProfileRegAccessEntry_t* entries,
                                       uint32_t* actual) = 0;
  virtual Status ProfileSetRegAccesses(uint32_t a, uint32_t count, KUMOProfileRegAccessEntry_t* entries,
                                       uint32_t* result) = 0;
  virtual Status ProfileGetMemAccesses(const KUMOFullAddress_t& address, uint32_t count,
                                       KUMOProfileMemAccessEntry_t* entries, uint32_t* actual) = 0;
  virtual Status ProfileSetMemAccesses(const KUMOFullAddress_t& address, uint32_t count,
                                       KUMOProfileMemAccessEntry_t* entries, uint32_t* result) = 0;
  virtual Status ProfileGetAddrExecutionFrequency(uint64_t address, uint32_t count, uint64_t* values,
                                                  uint32_t* actual) = 0;
  virtual Status ProfileSetAddrExecutionFrequency(uint64_t address, uint32_t count, uint64_t* values,
                                                  uint32_t* result) = 0;
  virtual Status GetNumberOfInstructions(uint32_t* count) = 0;
  virtual Status ProfileInitInstructionResultArray(uint32_t count, KUMOInstructionResultEntry_t* entries,
                                                   uint32_t* actual) = 0;
  virtual Status ProfileGetInstructionExecutionFrequency(uint32_t count,
                                                         KUMOInstructionResultEntry_t* entries,
                                                         uint32_t* actual) = 0;
  virtual Status ProfileSetInstructionExecutionFrequency(uint32_t count,
                                                         KUMOInstructionResultEntry_t* entries,
                                                         uint32_t* result) = 0;
  virtual Status KUMORegisterProfileResourceAccess(const char* resource, uint32_t value) = 0;
  virtual Status KUMOUnregisterProfileResourceAccess(const char* resource) = 0;
  virtual Status KUMOProfileRegisterCallBack(KUMOProfilingCallbacks* callbacks) = 0;
  virtual Status KUMOProfileUnregisterCallBack(KUMOProfilingCallbacks* callbacks) = 0;
};

}  // namespace eslapi
