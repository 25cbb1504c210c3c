// Collects the exit codes of target programs and models.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "trace/subscription.h"
#include "trace/system_trace.h"

namespace scx {

/// The result of a run, as a target program or a model has reported it.
struct ModelExitRecord {
  int32_t exitCode;
  std::string component;
  std::string kind;
  std::string reason;
};

/// While it exists, it records the events of every trace source "ArchMsg.Error.exit_code" of the platform.
class ExitCodes {
 public:
  ExitCodes(const kt::KTTraceManager& system, std::vector<ModelExitRecord>& records);

 private:
  std::vector<kt::TraceSubscription> subscriptions_;
};

}  // namespace scx
