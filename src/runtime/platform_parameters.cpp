#include "runtime/platform_parameters.h"

#include "foundations/name_filter.h"
#include "foundations/text.h"
#include "runtime/report_handler.h"
#include "runtime/target_parameters.h"

namespace scx {
namespace {

constexpr const char* kTitle = "parameter error";
constexpr Trace trace("ExportedVirtualSubsystem");

}  // namespace

PlatformParameters::PlatformParameters(std::string platformName,
                                       const std::vector<kt::DescribedInstance>& instances,
                                       const DebugTargets& targets)
    : platformName_(std::move(platformName)), instances_(instances), targets_(targets) {}

std::optional<PlatformParameters::Found> PlatformParameters::find(std::string_view name) const {
  if (const std::string prefix = platformName_ + "."; name.starts_with(prefix))
    name.remove_prefix(prefix.size());
  if (!kt::GlobalSystemAttributes::pass(name)) return {};
  for (const kt::DescribedInstance& instance : instances_) {
    if (!name.starts_with(instance.path)) continue;
    for (const kt::ParameterInfo& parameter : instance.parameters) {
      if (name.ends_with(parameter.name) && name == kt::childName(instance.path, parameter.name))
        return Found{std::string(name), &parameter};
    }
  }
  return {};
}

std::map<std::string, const kt::ParameterInfo*> PlatformParameters::infos() const {
  std::map<std::string, const kt::ParameterInfo*> infos;
  for (const kt::DescribedInstance& instance : instances_) {
    for (const kt::ParameterInfo& parameter : instance.parameters)
      if (const std::string name = kt::childName(instance.path, parameter.name);
          kt::GlobalSystemAttributes::pass(name))
        infos.insert_or_assign(name, &parameter);
  }
  return infos;
}

eslapi::KUMO* PlatformParameters::debugViewOf(const std::string& name) const {
  const size_t dot = name.rfind('.');
  const auto* target =
      targets_.find(dot == std::string::npos ? platformName_ : platformName_ + "." + name.substr(0, dot));
  if (target) return target->debugView;
  getReportHandler().warning("target instance not found", "'%s.%s'", platformName_.c_str(), name.c_str());
  return nullptr;
}

bool PlatformParameters::set(const std::string& fullName, const std::string& text) {
  const auto found = find(fullName);
  if (!found) {
    getReportHandler().warning(kTitle, "'%s': parameter not found", fullName.c_str());
    return false;
  }
  const auto& [name, info] = *found;
  const std::string shown = (info->change == kt::Change::AtRunTime ? platformName_ + "." : "") + name;
  auto refuse = [&](const std::string& fault) {
    getReportHandler().warning(kTitle, "'%s': %s: '%s'", shown.c_str(), fault.c_str(), text.c_str());
    return false;
  };
  if (info->change == kt::Change::AtRunTime) trace("setRunTimeParam('%s', '%s')", name.c_str(), text.c_str());
  std::string fault;
  const auto value = info->parse(text, fault);
  if (!value) return refuse(fault);
  if (isInComponent(*info)) {
    eslapi::KUMO* component = debugViewOf(name);
    if (!component) return false;
    eslapi::KUMOFactoryErrorMessage_t error;
    eslapi::KUMOParameterValue_t record = info->record(*value);
    if (component->KUMOSetParameters(1, &record, &error)) return refuse(error.message.str());
  } else {
    userValues_[name] = text;
  }
  return true;
}

bool PlatformParameters::get(const std::string& fullName, std::string& value) const {
  const auto found = find(fullName);
  if (!found) return false;
  const auto& [name, info] = *found;
  if (info->change == kt::Change::AtRunTime) trace("getRunTimeParam('%s')", name.c_str());
  if (isInComponent(*info)) {
    eslapi::KUMO* component = debugViewOf(name);
    if (!component || !readParameter(*component, *info, platformName_ + "." + name, value)) return false;
    trace("getRunTimeParam('%s'): '%s'", name.c_str(), value.c_str());
  } else if (!userValues_[name].getText(value)) {
    value = info->defaultText();
  }
  return true;
}

std::vector<eslapi::KUMOParameterInfo_t> PlatformParameters::list() const {
  std::vector<eslapi::KUMOParameterInfo_t> all;
  for (const auto& [name, info] : infos()) {
    all.push_back(info->record());
    all.back().name = name;
  }
  return all;
}

std::map<std::string, std::string> PlatformParameters::values() const {
  std::map<std::string, std::string> all;
  for (const auto& [name, info] : infos())
    if (std::string value; get(name, value)) all.emplace(name, std::move(value));
  return all;
}

}  // namespace scx
