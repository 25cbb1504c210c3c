// Used by all parts of the scheduler: its traces, and a guard for the code of components.
#pragma once

#include <cstdint>
#include <exception>
#include <systemc>
#include <utility>

#include "runtime/report_handler.h"

namespace scx {

/// The groups of the scheduler's trace lines. The bits of SCX_EVS_VERBOSE select them; bit 0 selects all.
///
///   if (traces(SchedulerTraces::Threads)) threadTrace("start() name=%s", name);
struct SchedulerTraces {
  enum Group : uint32_t {
    All = 0x001,
    SystemC = 0x002,  // the calls to SystemC
    Timers = 0x010,
    Threads = 0x020,
    Signals = 0x040,
    Callbacks = 0x080,  // the tasks of other host threads
    Stops = 0x100,
    Quantum = 0x800,
  };
  SchedulerTraces();
  bool operator()(Group group) const { return flags & (group | All); }

  const uint32_t flags;
};

/// Runs a function of a component. If it throws, prints a warning with the given name and returns false.
template <typename Work>
bool guarded(const char* name, const char* what, Work&& work) {
  try {
    std::forward<Work>(work)();
    return true;
  } catch (const sc_core::sc_unwind_exception&) {
    throw;  // SystemC ends the process
  } catch (const std::exception& error) {
    getReportHandler().warning(name, "Uncaught exception, thread terminated - %s", error.what());
  } catch (...) {
    getReportHandler().warning(name, "Uncaught exception, %s terminated", what);
  }
  ++getReportHandler().componentFailures;
  return false;
}

}  // namespace scx
