// The list of all parameters of the platform, as text for users or as JSON for tools.
#pragma once

#include <iosfwd>
#include <map>
#include <string>
#include <vector>

#include "components/view/records.h"

namespace scx {

enum class ListingFormat { Text, Json };

/// Writes the parameters in the order of their full names, each with its current value from `values`.
void writeParameterList(std::ostream& out, ListingFormat format,
                        const std::vector<eslapi::KUMOParameterInfo_t>& parameters,
                        const std::map<std::string, std::string>& values);

}  // namespace scx
