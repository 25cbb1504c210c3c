// The breakpoints that debuggers have set on a component.
#pragma once

#include <vector>

#include "components/view/interface.h"
#include "components/view/last_error.h"
#include "components/view/memory_spaces.h"
#include "components/view/register_list.h"

namespace kt {

/// Checks, numbers and lists breakpoints. The component itself notices hits. For the simulation thread only.
class Breakpoints {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// What a breakpoint can be set on.
  struct Targets {
    const RegisterList& registers;
    const MemorySpaces& memory;
    uint16_t handledTypes;  // bit n: breakpoints of type n
  };

  /// If a call is refused, `error` gets the reason.
  explicit Breakpoints(LastError& error) : error_(error) {}

  /// Breakpoints on the program come first, then those on registers, then those on memory.
  const std::vector<eslapi::KUMOBptDescription_t>& all() const { return all_; }

  Status getList(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMOBptDescription_t* out) const;
  Status get(uint32_t id, eslapi::KUMOBptRequest_t* out) const;
  Status set(const Targets& targets, eslapi::KUMOBptRequest_t* request, uint32_t* id);
  /// Removes a breakpoint, or all temporary ones for kNone.
  Status clear(uint32_t id);
  Status configure(uint32_t id, eslapi::KUMOBptConfigure_t configuration);

  /// A single step is a breakpoint that isn't reported. Returns false if there is already a step under way.
  bool beginStep(uint64_t address);
  void cancelStep();
  bool isStep(uint32_t id) const { return id == step_; }

 private:
  Status check(const Targets& targets, const eslapi::KUMOBptRequest_t& request);
  Status checkWatched(const Targets& targets, const eslapi::KUMOBptRequest_t& request);
  const eslapi::KUMOBptDescription_t* find(uint32_t id) const;
  uint32_t add(const eslapi::KUMOBptRequest_t& request);

  LastError& error_;
  std::vector<eslapi::KUMOBptDescription_t> all_;
  uint32_t lastId_ = 0;
  uint32_t step_ = eslapi::kNone;
};

}  // namespace kt
