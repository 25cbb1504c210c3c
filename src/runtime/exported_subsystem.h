// The platform as the engine sees it: a tree of components, and the steps of its life cycle.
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
  /// Registers the platform with the engine of the process, which must exist.
  ExportedVirtualSubsystem(std::string name, const kt::ComponentType& type);
  ExportedVirtualSubsystem(const ExportedVirtualSubsystem&) = delete;
  ~ExportedVirtualSubsystem();

  const std::string& getName() const { return name_; }

  // The steps of the platform's life cycle, in this order. Before instantiate(), there are no components.
  void instantiate();
  void configure();
  void init();
  void interconnect();
  kt::KUMOMap populateKumoMap();
  void reset();
  void interrupt();
  void disconnect();
  void terminate();

  /// Lets components and debuggers do their work while the simulation is paused.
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
