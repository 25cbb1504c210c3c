// The plug-ins that are built into the program, for the timing and the caches of its processor. Two of them
// are examples of prefetchers, and show what a program would find in caches of 16 KiB with 4 ways and lines
// of 64 bytes:
//
//   --plugin '<<internal><DataPrefetch>>'    for its data
//   --plugin '<<internal><InstPrefetch>>'    for its instructions
//
// With QN_TRACE_BYPASS=1 in the environment, the event `cpu0.CACHE_LINE` reports every line that enters a
// cache: CACHE is 0 for instructions and 1 for data, REASON 0 for a miss and 1 for a prefetch. Programs run
// several times slower then, and misses cost no simulated time.
//
// To see a program's misses without a prefetcher, add `-C DataPrefetch.DataPrefetch.pf_count=0`. For
// instructions, load tests/plugins/profile.cpp instead of the second plug-in.
#pragma once

#include <map>
#include <string>

#include "plugins/plugin_interfaces.h"

namespace kt {

QTR::v0::PluginFactory& cpiPluginFactory();
QTR::v0::PluginFactory& dataPrefetchFactory();
QTR::v0::PluginFactory& instructionPrefetchFactory();

/// The factories of all built-in plug-ins, by the names that users write.
std::map<std::string, QTR::v0::PluginFactory*> builtInPlugins();

}  // namespace kt
