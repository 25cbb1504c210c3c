// The exit codes that target programs and models give.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "trace/subscription.h"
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

 private:
  std::vector<kt::TraceSubscription> subscriptions_;
};

}  // namespace scx
