// What the parts of the scheduler share: their traces, and the fence around what components supply.
#pragma once

#include <cstdint>
#include <exception>
#include <systemc>
#include <utility>

#include "runtime/report_handler.h"

namespace scx {

/// The groups of trace lines, which SCX_EVS_VERBOSE chooses by their bits; bit 0 stands for all.
struct SchedulerTraces {
  enum Group : uint32_t {
    All = 0x001,
    Timers = 0x010,
    Threads = 0x020,
    Signals = 0x040,
    Tasks = 0x080,
    Stops = 0x100,
    Quantum = 0x800,
  };
  SchedulerTraces();
  bool operator()(Group group) const { return flags & (group | All); }

  const uint32_t flags;
};

/// Prints the values as a trace line when its group is on. A line that is off costs one test.
template <typename... Values>
void trace(const SchedulerTraces& traces, SchedulerTraces::Group group, const char* title, const char* format,
           const Values&... values) {
  if (traces(group)) getReportHandler().info_at(scx_report_handler::kTrace, title, format, values...);
}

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
