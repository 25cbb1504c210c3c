// The platform as a SystemC module. SystemC's phases drive the engine, and the engine drives the platform.
#pragma once

#include <string>
#include <systemc>

#include "framework/interfaces.h"
#include "runtime/exported_subsystem.h"
#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {

class PlatformModule final : public sc_core::sc_module {
 public:
  PlatformModule(sc_core::sc_module_name, const kt::ComponentType& type)
      : kind_("scx_evs_" + type.name), platform_(name(), type) {
    kt::setStandalonePlatform();
  }
  const char* kind() const override { return kind_.c_str(); }

 private:
  void before_end_of_elaboration() override {
    Trace("scx_evs_base")("before_end_of_elaboration('%s')", name());
    getSimulationEngine().connect();
  }
  void end_of_elaboration() override {
    Trace("scx_module_base")("end_of_elaboration('%s')", name());
    getSimulationEngine().init();
  }
  void start_of_simulation() override {
    Trace("scx_evs_base")("start_of_simulation('%s')", name());
    getSimulationEngine().reset();
  }
  void end_of_simulation() override {
    Trace("scx_module_base")("end_of_simulation('%s')", name());
    getSimulationEngine().end();
  }

  const std::string kind_;
  ExportedVirtualSubsystem platform_;
};

}  // namespace scx
