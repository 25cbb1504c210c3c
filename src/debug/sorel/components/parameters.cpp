#include "debug/sorel/components/parts.h"

#include <memory>

#include "components/view/client.h"
#include "debug/sorel/services/resources.h"

namespace sorel {

using namespace eslapi;

namespace {

KUMOParameterType_t parameterTypeOf(const ResourceInfo& info) {
  return info.isString() ? KUMO_PARAM_STRING : info.bitWidth == 1 ? KUMO_PARAM_BOOL : KUMO_PARAM_INT;
}

int32_t readParameter(KUMO& target, const ResourceInfo& info, ResourceReadResult& result) {
  KUMOParameterValue_t value;
  value.parameterID = static_cast<uint32_t>(info.subRscId);
  value.dataType = parameterTypeOf(info);
  uint32_t count = 0;
  if (target.KUMOGetParameterValues(1, &count, &value)) return E_error_reading_resource;
  if (info.isString()) {
    result.strings.push_back(value.stringValue.str());
  } else {
    result.data.push_back(static_cast<uint64_t>(value.intValue));
  }
  return E_ok;
}

int32_t writeParameter(KUMO& target, const ResourceInfo& info, const ResourceWriteValue& value) {
  KUMOParameterValue_t parameter;
  parameter.parameterID = static_cast<uint32_t>(info.subRscId);
  parameter.dataType = parameterTypeOf(info);
  if (info.isString()) {
    parameter.stringValue = std::string(value.text);
  } else {
    parameter.intValue = static_cast<int64_t>(value.data[0]);
  }
  const auto error = std::make_unique<KUMOFactoryErrorMessage_t>();
  return target.KUMOSetParameters(1, &parameter, error.get()) ? E_error_writing_resource : E_ok;
}

}  // namespace

void publishParameters(KUMO& target, SorelInstance& instance) {
  const auto parameters =
      readList<KUMOParameterInfo_t>([&](auto... page) { return target.KUMOGetParameters(page...); });
  if (parameters.empty()) return;
  auto& resources = instance.get<SorelInstanceResource>();
  resources.beginResourceGroup("Parameters", "Group containing parameters of this component.");
  for (const KUMOParameterInfo_t& parameter : parameters) {
    if (parameter.description == "null") continue;
    const bool isText = parameter.dataType == KUMO_PARAM_STRING,
               isBool = parameter.dataType == KUMO_PARAM_BOOL;
    const bool isSigned = parameter.minValue < parameter.maxValue && parameter.minValue < 0;
    auto& resource = resources.addResource(isText                ? "string"
                                           : !isBool && isSigned ? "numericSigned"
                                                                 : "",
                                           parameter.name.str(), parameter.description.str());
    ResourceInfo& info = resource.info;
    info.subRscId = parameter.id;
    info.rwMode = parameter.isRunTime ? "" : "r";
    ParameterInfo& details = info.parameterInfo.emplace();
    details.initOnly = !parameter.isRunTime;
    if (isText) {
      details.defaultString = parameter.defaultString.str();
    } else if (isBool) {
      info.bitWidth = 1;
      details.defaultData = {parameter.defaultValue != 0};
    } else {
      info.bitWidth = 64;
      details.defaultData = {static_cast<uint64_t>(parameter.defaultValue)};
      details.min = {static_cast<uint64_t>(parameter.minValue)};
      details.max = {static_cast<uint64_t>(parameter.maxValue)};
    }
    resource.read = [&target](auto& info, auto& result) { return readParameter(target, info, result); };
    resource.write = [&target](auto& info, auto& value) { return writeParameter(target, info, value); };
  }
}

}  // namespace sorel
