// The functions that the simulator looks up in this library.

#include <cstdio>
#include <cstring>

#include "foundations/version.h"
#include "platform/processor_model.h"
#include "processor.h"

extern "C" {

GetModelVersion getRQModelVersion;
MakeProcessorFactory makeCpuFactory;

void getRQModelVersion(int32_t* major, int32_t* minor, int32_t* build) {
  std::sscanf(kt::kProductVersion, "%d.%d.%d", major, minor, build);
}

/// Returns 0 and sets `type`, or returns 1 and sets `error` if there is no such model.
int makeCpuFactory(const char* model, const kt::ComponentType** type, std::string& error) {
  if (std::strcmp(model, "ZURN_Pexim-K7") != 0) {
    error = std::string("This library has no processor model '") + model + "'; it has ZURN_Pexim-K7.\n";
    return 1;
  }
  *type = &pexim::Processor::type();
  return 0;
}
}
