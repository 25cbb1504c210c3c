// The processor comes from a library of its own, which is loaded from beside the program.
#pragma once

#include <cstdint>
#include <string>

#include "components/component_type.h"

/// The component type of a processor model. Throws a std::runtime_error when the library is missing, is of
/// another version or has no such model.
const kt::ComponentType& processorModel(const std::string& name);

/// What the library exports.
extern "C" {
using GetModelVersion = void(int32_t* major, int32_t* minor, int32_t* build);  // getRQModelVersion
using MakeProcessorFactory = int(const char* model, const kt::ComponentType** type,
                                 std::string& error);  // makeCpuFactory: 0 for success
}
