// Loads programs and data into the memory of the platform's processors.
#pragma once

#include <string>
#include <vector>

#include "runtime/debug_targets.h"

namespace scx {

/// Instances can be named with or without the platform's name, and with wildcards for several processors.
/// Errors are reported, but don't end the run.
class ProgramLoader {
 public:
  ProgramLoader(std::string platformName, const DebugTargets& targets)
      : platformName_(std::move(platformName)), targets_(targets) {}

  /// Before the platform has been reset, this and loadData() only note what to load.
  void loadApplication(const std::string& instance, const std::string& file);
  /// `address` can start with a memory space's name or number and a colon.
  void loadData(const std::string& instance, const std::string& file, const std::string& address);

  /// Call this when the platform has been reset. Loads what was requested before, applications first.
  void loadPending();

 private:
  struct Application {
    std::string instance, file;
  };
  struct Data {
    std::string instance, file, address;
  };
  using Targets = std::vector<const DebugTargets::Target*>;

  /// Reports an error if it finds no target. `what` is "application" or "data".
  Targets findTargets(const std::string& instance, const std::string& what, const std::string& file) const;
  void loadRequested();
  void load(const Application& request);
  void load(const Data& request);

  const std::string platformName_;
  const DebugTargets& targets_;
  bool isReset_ = false;
  std::vector<Application> applications_;
  std::vector<Data> data_;
};

}  // namespace scx
