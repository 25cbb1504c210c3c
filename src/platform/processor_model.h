// The processor is in a library of its own, next to the program.
#pragma once

#include <cstdint>
#include <string>

#include "components/component_type.h"

/// The component type of a processor model. Throws a std::runtime_error if the library is missing, has
/// another version or doesn't contain this model.
const kt::ComponentType& processorModel(const char* name);

/// The functions that the library exports.
extern "C" {
using GetModelVersion = void(int32_t* major, int32_t* minor, int32_t* build);  // getRQModelVersion
using MakeProcessorFactory = int(const char* model, const kt::ComponentType** type,
                                 std::string& error);  // makeCpuFactory: 0 for success
}
