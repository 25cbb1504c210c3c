#include "plugins/built_in.h"

namespace kt {

std::map<std::string, QTR::v0::PluginFactory*> builtInPlugins() {
  return {{"CPIPerClass", &cpiPluginFactory()},
          {"DataPrefetch", &dataPrefetchFactory()},
          {"InstPrefetch", &instructionPrefetchFactory()}};
}

}  // namespace kt
