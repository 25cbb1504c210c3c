// The server for KUMO debuggers, as a built-in plug-in.
#pragma once

#include "plugins/plugin_interfaces.h"

namespace scx {

/// The name of the factory, the request that loads its plug-in in every run, and the name of the plug-in.
constexpr const char* kKUMOServerFactory = "KUMOIPCRemoteConnection";
constexpr const char* kKUMOServerRequest = "KUMOServer=<<internal><KUMOIPCRemoteConnection>>";
constexpr const char* kKUMOServerPlugin = "REMOTE_CONNECTION.KUMOServer";

QTR::v0::PluginFactory& kumoServerFactory();

}  // namespace scx
