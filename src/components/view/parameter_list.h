// The parameters that a component shows to debuggers.
#pragma once

#include <string>
#include <vector>

#include "components/parameter.h"
#include "components/view/access.h"
#include "components/view/interface.h"

namespace kt {

struct DebugParameter {
  ParameterInfo info;
  DebugAccess access;  // of an int64_t or of a text, as the kind says; without `write` it can't be changed
  /// Only who knows its name or id finds it.
  bool isHidden = false;
};

/// Lists are for any thread, values for the simulation thread.
class ParameterList {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// What reports of a value of the wrong kind call the component; empty for none.
  std::string complainAs;

  void add(DebugParameter parameter) { parameters_.push_back(std::move(parameter)); }

  Status getInfos(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMOParameterInfo_t* out) const;
  Status getInfo(const char* name, eslapi::KUMOParameterInfo_t* out) const;

  Status read(uint32_t count, uint32_t* actual, eslapi::KUMOParameterValue_t* values) const;
  /// What comes before a refused value has changed. Numbers beyond a parameter's limits become the nearest
  /// one, in the caller's records, too.
  Status write(uint32_t count, eslapi::KUMOParameterValue_t* values,
               eslapi::KUMOFactoryErrorMessage_t& error) const;

 private:
  const DebugParameter* find(uint32_t id) const;
  bool fits(const DebugParameter& parameter, eslapi::KUMOParameterType_t type, const char* access) const;

  std::vector<DebugParameter> parameters_;
};

}  // namespace kt
