// Prints every event of every source on the standard error stream, one line each, without any plug-in: run
// the program with QN_TRACE_BYPASS=1. QN_TRACE_BYPASS_FORMAT=1 writes the names of enumeration values.
#pragma once

#include <iosfwd>
#include <span>

namespace kt {

class EventSourceBase;
struct TraceValue;

class BypassTraceConsumer {
 public:
  /// The process's consumer; null unless the environment asks for it.
  static BypassTraceConsumer* shared();

  BypassTraceConsumer(std::ostream& out, int format) : out_(out), format_(format) {}
  void print(const EventSourceBase& source, std::span<const TraceValue> values);

 private:
  std::ostream& out_;
  const int format_;
};

}  // namespace kt
