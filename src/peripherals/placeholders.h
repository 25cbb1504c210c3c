// Devices whose behaviour isn't written yet: they have their ports, read as zero and ignore writes. A device
// leaves this file when it gets a class of its own.
#pragma once

#include <string_view>
#include <vector>

#include "components/component_type.h"

namespace placeholder {

const std::vector<kt::ComponentType>& all();
const kt::ComponentType& type(std::string_view name);

}  // namespace placeholder
