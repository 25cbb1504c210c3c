// The plug-ins that the program has in itself for the timing and the caches of its processor. Two of them are
// examples of prefetchers, and show what a program would find in caches of 16 KiB, which have 4 ways
// and lines of 64 bytes:
//
//   --plugin '<<internal><DataPrefetch>>'    for its data
//   --plugin '<<internal><InstPrefetch>>'    for its instructions
//
// With QN_TRACE_BYPASS=1 in the environment, `cpu0.CACHE_LINE` tells of every line that comes into a cache:
// CACHE is 0 for instructions and 1 for data, REASON 0 for a miss and 1 for a prefetch. Programs run several
// times slower then, and misses cost no simulated time.
//
// What a program misses without a prefetcher shows with `-C DataPrefetch.DataPrefetch.pf_count=0`, and for
// instructions with tests/plugins/profile.cpp in the place of the second one.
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
