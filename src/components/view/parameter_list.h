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
  DebugAccess access;  // to an int64_t or a text, as the kind says; read-only without `write`
  /// It isn't listed, and can only be found by its name or id.
  bool isHidden = false;
};

/// Any thread may read the lists, but only the simulation thread the values.
class ParameterList {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// The component's name in reports of accesses with the wrong type; empty for no reports.
  std::string complainAs;

  void add(DebugParameter parameter) { parameters_.push_back(std::move(parameter)); }

  Status getInfos(uint32_t start, uint32_t desired, uint32_t* actual, eslapi::KUMOParameterInfo_t* out) const;
  Status getInfo(const char* name, eslapi::KUMOParameterInfo_t* out) const;

  Status read(uint32_t count, uint32_t* actual, eslapi::KUMOParameterValue_t* values) const;
  /// Stops at the first value that is refused; those before it are set. A number beyond a parameter's limits
  /// becomes the nearest valid one, also in the caller's records.
  Status write(uint32_t count, eslapi::KUMOParameterValue_t* values,
               eslapi::KUMOFactoryErrorMessage_t& error) const;

 private:
  const DebugParameter* find(uint32_t id) const;
  bool fits(const DebugParameter& parameter, eslapi::KUMOParameterType_t type, const char* access) const;

  std::vector<DebugParameter> parameters_;
};

}  // namespace kt
