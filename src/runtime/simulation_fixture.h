// For tests that run SystemC: each test has its own simulation.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <systemc>
#include <vector>

#include "foundations/tasks.h"
#include "runtime/simcontroller.h"

namespace scx {

struct Simulation : testing::Test {
  /// Sets environment variables before the simulation starts.
  explicit Simulation(const std::map<const char*, const char*>& environment = {}) {
    for (auto [name, value] : environment) setenv(name, value, 1);
    // SystemC can't delete a simulation, so the old ones stay.
    static auto& simulations = *new std::vector<sc_core::sc_simcontext*>;
    simulations.push_back(new sc_core::sc_simcontext);
    sc_core::sc_curr_simcontext = sc_core::sc_default_global_context = simulations.back();
    kt::TaskQueue::instance().open();
    controller = makeSimController();
    scheduler = &controller->get_scheduler();
  }

  std::unique_ptr<scx_simcontrol_if> controller;
  kt::v1_scheduler::SchedulerInterfaceForComponents* scheduler;
};

}  // namespace scx
