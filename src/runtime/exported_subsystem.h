// The platform as the engine drives it: one tree of components that is built, led through its life, and
// ended.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "components/component_type.h"
#include "runtime/platform_parameters.h"
#include "runtime/program_loader.h"

namespace scx {

class SimulationEngine;

class ExportedVirtualSubsystem {
 public:
  /// Enters the platform into the process's engine, which must exist.
  ExportedVirtualSubsystem(std::string name, const kt::ComponentType& type);
  ExportedVirtualSubsystem(const ExportedVirtualSubsystem&) = delete;
  ~ExportedVirtualSubsystem();

  const std::string& getName() const { return name_; }

  // The steps of the platform's life, in this order. Until it is instantiated there is nobody to hear of
  // them.
  void instantiate();
  void configure();
  void init();
  void interconnect();
  kt::KUMOMap populateKumoMap();
  void reset();
  void interrupt();
  void disconnect();
  void terminate();

  /// Lets the components do what they do while the simulation stands still, and debuggers, too.
  void idle();

  const std::vector<kt::DescribedInstance> instances;
  PlatformParameters parameters;
  ProgramLoader loader;

 private:
  void controlPortMessage(std::string_view text, int severity);

  const std::string name_;
  const kt::ComponentType& type_;
  SimulationEngine& engine_;
  kt::KTControlProtocol control_;
  std::unique_ptr<kt::Component> component_;
  bool isReset_ = false;
  bool isTerminated_ = false;
};

}  // namespace scx
