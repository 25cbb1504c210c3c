#include "runtime/initialize.h"

#include <cstdlib>
#include <string_view>

#include "runtime/report_handler.h"
#include "runtime/simcontroller.h"
#include "runtime/simulation_engine.h"

namespace scx {
namespace {

/// The environment variables that configure a run.
constexpr const char* kVariables[] = {
    "QUARNEL_DISABLE_TA",
    "QUARNEL_AUTO_SYNC",
    "QUARNEL_DISABLE_NON_DMI_AUTO_SYNC",
    "QUARNEL_DISABLE_GENERIC_TIMERS_AUTO_SYNC",
    "QUARNEL_DISABLE_BARRIER_AUTO_SYNC",
    "QUARNEL_ICACHE_PREFETCH_ENABLED",
    "QUARNEL_ICACHE_PREFETCH_LEVEL",
    "QUARNEL_ICACHE_NPREFETCH",
    "QUARNEL_ENABLE_DCACHE_PREFETCH",
    "QN_SCX_ENABLE_TIMER_LOCAL_TIME",
    "KT_ENABLE_KUMO_LOG",
    "QN_ALLOW_DEBUG_PLUGIN",
    "QN_PLUGINS",
    "QN_PLUGINS_VERBOSE",
    "QN_TRACE_PLUGINS_VERBOSE",
    "QN_SCX_DEPRECATION_WARNINGS",
    "QN_SCX_VERBOSITY_LEVEL",
    "QN_SCX_ENABLE_ASYNC_REPORT",
    "QN_SCX_ASYNC_REPORT_MAX_SIZE",
    "SCX_EVS_VERBOSE",
    "QN_SCX_DISABLE_IDLE",
    "QN_SCX_STOP_PERIOD",
    "QN_SCX_DISABLE_KUMO_PROXYING",
    "QN_SCX_DISABLE_NON_DEFAULT_SYSC_ACTIONS",
    "ZURN_DISABLE_ANALYTICS",
};

void setDefault(const char* name, const char* value) {
  const char* present = std::getenv(name);
  if (!present || !*present) setenv(name, value, 1);
}

}  // namespace

void scx_initialize(const std::string& identifier, scx_simcontrol_if& controller) {
  setDefault("QN_SCX_DISABLE_KUMO_PROXYING", "0");
  setDefault("QUARNEL_DISABLE_TA", "0");
  for (const char* name : kVariables) {
    const char* value = std::getenv(name);
    controller.get_report_handler().info_at(scx_report_handler::kTrace, identifier.c_str(), "%s=%s", name,
                                            value ? value : "<not set>");
  }
  SimulationEngine::create(identifier, controller);
  if (std::string_view(std::getenv("QUARNEL_DISABLE_TA")) != "1")
    getSimulationEngine().plugins.load("InstPrefetch=<<internal><InstPrefetch>>");
}

}  // namespace scx
