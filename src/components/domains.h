// Domains of threads that a component type may ask for, in the properties "mtdomains" and
// "mtdomains_tool_config".
#pragma once

#include <string>

#include "framework/params.h"

namespace kt {

/// Checks both texts, which may name parameters as $name or ${name}. All that is wrong, with a mark below
/// each place; empty when nothing is.
std::string checkDomains(const std::string& domains, const std::string& toolConfiguration,
                         const Params& parameters);

}  // namespace kt
