// Sorel plug-ins: libraries that export sorelInitPlugin and are given a table of C functions through which
// they take part in the message traffic.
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
