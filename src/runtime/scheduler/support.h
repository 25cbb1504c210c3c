// What the parts of the scheduler share: their traces, and the fence around what components supply.
#pragma once

#include <cstdint>
#include <exception>
#include <systemc>
#include <utility>

#include "runtime/report_handler.h"

namespace scx {

/// The groups of the scheduler's trace lines, which SCX_EVS_VERBOSE chooses by their bits; bit 0 stands for
/// all.
///
///   if (traces(SchedulerTraces::Threads)) threadTrace("start() name=%s", name);
struct SchedulerTraces {
  enum Group : uint32_t {
    All = 0x001,
    SystemC = 0x002,  // what SystemC is called for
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

/// Runs what a component supplied. An exception becomes a warning under the component's name, and the answer
/// false.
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
  return false;
}

}  // namespace scx
