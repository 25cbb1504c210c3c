// Thread domains, which a component type can request in the properties "mtdomains" and
// "mtdomains_tool_config".
#pragma once

#include <string>

#include "framework/params.h"

namespace kt {

/// Checks both texts, which may refer to parameters as $name or ${name}. Returns all errors, with a mark
/// below each, or an empty text.
std::string checkDomains(const std::string& domains, const std::string& toolConfiguration,
                         const Params& parameters);

}  // namespace kt
