// The root of the simulated platform.
#pragma once

#include "components/component_type.h"

namespace platform {

/// The component type ZEP_KALU2_Ombra_DRX_710.
const kt::ComponentType& topType();

}  // namespace platform
