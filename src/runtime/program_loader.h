// Brings programs and data into the memory of the platform's processors.
#pragma once

#include <string>
#include <vector>

#include "runtime/debug_targets.h"

namespace scx {

/// An instance is named with or without the platform's name, and may hold wildcards for several processors.
/// What goes wrong is reported as an error; the run goes on.
class ProgramLoader {
 public:
  ProgramLoader(std::string platformName, const DebugTargets& targets)
      : platformName_(std::move(platformName)), targets_(targets) {}

  /// Until the platform has been reset, requests wait.
  void loadApplication(const std::string& instance, const std::string& file);
  /// The address may begin with a memory space's name or number and a colon.
  void loadData(const std::string& instance, const std::string& file, const std::string& address);

  /// The platform has been reset: loads all that waits, applications first.
  void loadPending();

 private:
  struct Application {
    std::string instance, file;
  };
  struct Data {
    std::string instance, file, address;
  };
  using Targets = std::vector<const DebugTargets::Target*>;

  /// Reports it when there is none. `what` is "application" or "data".
  Targets findTargets(const std::string& instance, const std::string& what, const std::string& file) const;
  void loadWaiting();
  void load(const Application& request);
  void load(const Data& request);

  const std::string platformName_;
  const DebugTargets& targets_;
  bool isReset_ = false;
  std::vector<Application> applications_;
  std::vector<Data> data_;
};

}  // namespace scx
