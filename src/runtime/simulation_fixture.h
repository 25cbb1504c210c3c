// For tests that run SystemC: each test has a simulation of its own.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <systemc>

#include "framework/tasks.h"
#include "runtime/simcontroller.h"

namespace scx {

struct Simulation : testing::Test {
  Simulation() {
    sc_core::sc_curr_simcontext = sc_core::sc_default_global_context = new sc_core::sc_simcontext;
    kt::TaskQueue::instance().open();
    controller = makeSimController();
    scheduler = &controller->get_scheduler();
  }

  std::unique_ptr<scx_simcontrol_if> controller;
  kt::v1_scheduler::SchedulerInterfaceForComponents* scheduler;
};

}  // namespace scx
