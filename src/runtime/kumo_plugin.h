// The server for KUMO debuggers as a plug-in that the program has in itself.
#pragma once

#include "plugins/plugin_interfaces.h"

namespace scx {

/// What the plug-in manager knows the factory by, how every run asks for its plug-in, and what that is
/// called.
constexpr const char* kKUMOServerFactory = "KUMOIPCRemoteConnection";
constexpr const char* kKUMOServerRequest = "KUMOServer=<<internal><KUMOIPCRemoteConnection>>";
constexpr const char* kKUMOServerPlugin = "REMOTE_CONNECTION.KUMOServer";

QTR::v0::PluginFactory& kumoServerFactory();

}  // namespace scx
