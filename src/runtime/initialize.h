// The first step of a simulation under SystemC.
#pragma once

#include <string>

namespace scx {

class scx_simcontrol_if;

/// Sets the defaults of environment variables, traces their values, and creates the simulation engine.
void scx_initialize(const std::string& identifier, scx_simcontrol_if& controller);

}  // namespace scx
