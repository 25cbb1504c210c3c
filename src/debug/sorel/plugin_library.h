// Sorel plug-ins: libraries that export sorelInitPlugin. It gets a table of C functions, with which the
// plug-in sends and receives messages.
#pragma once

#include <string>

#include "debug/sorel/global_instance.h"

namespace sorel {

class SorelPlugin {
 public:
  /// Loads the library and lets it register its instances. Throws a SorelErrorException.
  SorelPlugin(SorelGlobalInstance& globalInstance, std::string path);
  SorelPlugin(const SorelPlugin&) = delete;

 private:
  struct Functions;

  SorelGlobalInstance& globalInstance_;
  const std::string path_;  // as the client wrote it
};

}  // namespace sorel
