// For tests that run SystemC: each test has a simulation of its own.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <memory>
#include <systemc>

#include "framework/tasks.h"
#include "runtime/simcontroller.h"

namespace scx {

struct Simulation : testing::Test {
  /// The environment holds from the start of the simulation on.
  explicit Simulation(const std::map<const char*, const char*>& environment = {}) {
    for (auto [name, value] : environment) setenv(name, value, 1);
    sc_core::sc_curr_simcontext = sc_core::sc_default_global_context = new sc_core::sc_simcontext;
    kt::TaskQueue::instance().open();
    controller = makeSimController();
    scheduler = &controller->get_scheduler();
  }

  std::unique_ptr<scx_simcontrol_if> controller;
  kt::v1_scheduler::SchedulerInterfaceForComponents* scheduler;
};

}  // namespace scx
