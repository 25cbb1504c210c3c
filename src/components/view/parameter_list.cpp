#include "components/view/parameter_list.h"

#include <algorithm>
#include <cstdio>

#include "foundations/text.h"

namespace kt {

using namespace eslapi;

KUMOReturn_t ParameterList::getInfos(uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMOParameterInfo_t* out) const {
  std::vector<const ParameterInfo*> shown;
  for (const DebugParameter& parameter : parameters_) {
    if (!parameter.isHidden) shown.push_back(&parameter.info);
  }
  const Status status = copyPage(shown.size(), start, desired, actual, out,
                                 [&](size_t i, KUMOParameterInfo_t& record) { record = shown[i]->record(); });
  return status == KUMO_STATUS_OK && parameters_.empty() ? KUMO_STATUS_CmdNotSupported : status;
}

KUMOReturn_t ParameterList::getInfo(const char* name, KUMOParameterInfo_t* out) const {
  if (!name || !out) return KUMO_STATUS_IllegalArgument;
  if (parameters_.empty()) return KUMO_STATUS_CmdNotSupported;
  for (const DebugParameter& parameter : parameters_) {
    if (parameter.info.name != name) continue;
    *out = parameter.info.record();
    return KUMO_STATUS_OK;
  }
  return KUMO_STATUS_GeneralError;
}

const DebugParameter* ParameterList::find(uint32_t id) const {
  const auto found =
      std::ranges::find(parameters_, id, [](const DebugParameter& parameter) { return parameter.info.id(); });
  return found == parameters_.end() ? nullptr : &*found;
}

/// Whether the type fits: a text can't be accessed as a number, nor a number as a text.
bool ParameterList::fits(const DebugParameter& parameter, KUMOParameterType_t type,
                         const char* access) const {
  const bool isText = type == KUMO_PARAM_STRING;
  if (!isText && type != KUMO_PARAM_BOOL && type != KUMO_PARAM_INT) return false;
  if (isText == (parameter.info.kind == ParameterInfo::Kind::Text)) return true;
  if (!complainAs.empty()) {
    std::printf("error: %s::parameter_%s%s_func: undefined parameter id '0x%08x'\n", complainAs.c_str(),
                access, isText ? "_string" : "", parameter.info.id());
    std::fflush(stdout);
  }
  return false;
}

KUMOReturn_t ParameterList::read(uint32_t count, uint32_t* actual, KUMOParameterValue_t* values) const {
  if (!actual || !values) return KUMO_STATUS_IllegalArgument;
  for (*actual = 0; *actual < count; ++*actual) {
    KUMOParameterValue_t& value = values[*actual];
    const DebugParameter* parameter = find(value.parameterID);
    if (!parameter || !fits(*parameter, value.dataType, "read") || !parameter->access.read)
      return KUMO_STATUS_GeneralError;
    const std::string bytes = parameter->access.read();
    if (value.dataType == KUMO_PARAM_STRING) {
      value.stringValue = bytes;
    } else {
      value.intValue = DebugAccess::fromBytes<int64_t>(bytes);
    }
  }
  return KUMO_STATUS_OK;
}

KUMOReturn_t ParameterList::write(uint32_t count, KUMOParameterValue_t* values,
                                  KUMOFactoryErrorMessage_t& error) const {
  if (!values) {
    error.errorCode = 11;
    error.message = "Argument 'params' must not be NULL";
    return KUMO_STATUS_IllegalArgument;
  }
  for (uint32_t i = 0; i < count; ++i) {
    KUMOParameterValue_t& value = values[i];
    const DebugParameter* parameter = find(value.parameterID);
    if (!parameter) {
      error.errorCode = 10;
      error.message = formatText(
          "Invalid parameter ID %d (note that the parameter IDs reported by KUMOFactory::GetParameters()                          can not be used for KUMO::KUMOSetParameters(), instead the ones reported by KUMO::KUMOGetparameters()                          of the same KUMO interface must be used)\n",
          value.parameterID);
      return KUMO_STATUS_GeneralError;
    }
    if (!fits(*parameter, value.dataType, "write")) return KUMO_STATUS_GeneralError;
    if (!parameter->access.write) return KUMO_STATUS_IllegalArgument;
    const bool isText = value.dataType == KUMO_PARAM_STRING;
    if (!isText) value.intValue = parameter->info.clamp(value.intValue).number;
    const Status status =
        parameter->access.write(isText ? value.stringValue.str() : DebugAccess::toBytes(value.intValue));
    if (status != KUMO_STATUS_OK) return status;
    // The component may have kept fewer bits.
    if (!isText && parameter->access.read)
      value.intValue = DebugAccess::fromBytes<int64_t>(parameter->access.read());
  }
  return KUMO_STATUS_OK;
}

}  // namespace kt
