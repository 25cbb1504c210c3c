// The exit codes that target programs and models give.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trace/system_trace.h"

namespace scx {

/// What a target program or a model gave as the result of the run.
struct ModelExitRecord {
  int32_t exitCode;
  std::string component;
  std::string kind;
  std::string reason;
};

/// Listens to every trace source "ArchMsg.Error.exit_code" of the platform, for as long as it lives.
class ExitCodes {
 public:
  ExitCodes(const kt::KTTraceManager& system, std::vector<ModelExitRecord>& records);
  ~ExitCodes();

 private:
  struct Subscription {
    kt::KTEventClass& events;
    std::string component;
    std::vector<ModelExitRecord>& records;
  };
  static void record(void* subscription, const kt::KTEventClass& events, const uint8_t* event);

  std::vector<std::unique_ptr<Subscription>> subscriptions_;
};

}  // namespace scx
