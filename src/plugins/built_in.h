// The plug-ins that the program has in itself for the timing and the caches of its processor.
#pragma once

#include <map>
#include <string>

#include "plugins/plugin_interfaces.h"

namespace kt {

QTR::v0::PluginFactory& cpiPluginFactory();
QTR::v0::PluginFactory& dataPrefetchFactory();
QTR::v0::PluginFactory& instructionPrefetchFactory();

/// Their factories, by the names that users write.
std::map<std::string, QTR::v0::PluginFactory*> builtInPlugins();

}  // namespace kt
