#include "runtime/target_parameters.h"

#include "components/parameter.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

constexpr const char* kTitle = "parameter error";
constexpr Trace trace("SimulationEngine");

struct Found {
  eslapi::KUMO* target;
  kt::ParameterInfo info;
};

std::optional<Found> find(const DebugTargets& targets, const std::string& name) {
  const size_t dot = name.rfind('.');
  const auto* target = dot == name.npos ? nullptr : targets.find(std::string_view(name).substr(0, dot));
  eslapi::KUMOParameterInfo_t record;
  if (!target || !target->isExternal ||
      target->debugView->KUMOGetParameterInfo(name.c_str() + dot + 1, &record))
    return {};
  return Found{target->debugView, kt::ParameterInfo::of(record)};
}

}  // namespace

bool readParameter(eslapi::KUMO& target, const kt::ParameterInfo& info, const std::string& fullName,
                   std::string& text) {
  eslapi::KUMOParameterValue_t record = info.record(kt::ParameterValue());
  uint32_t count = 0;
  if (target.KUMOGetParameterValues(1, &count, &record) || count != 1) {
    getReportHandler().warning(kTitle, "'%s': cannot get parameter value", fullName.c_str());
    return false;
  }
  text = info.valueOf(record).text;
  return true;
}

std::optional<bool> TargetParameters::set(const std::string& name, const std::string& text, bool isReset) {
  const auto found = find(targets_, name);
  if (!found) return {};
  trace("setExternalParameter('%s', '%s')", name.c_str(), text.c_str());
  const auto refuse = [&](const std::string& fault) {
    getReportHandler().warning(kTitle, "'%s': %s: '%s'", name.c_str(), fault.c_str(), text.c_str());
    return false;
  };
  if (isReset && found->info.change == kt::Change::AtStart) {
    getReportHandler().warning(kTitle, "'%s': cannot set init-time parameter", name.c_str());
    return false;
  }
  std::string fault;
  const auto value = found->info.parse(text, fault);
  if (!value) return refuse(fault);
  eslapi::KUMOParameterValue_t record = found->info.record(*value);
  eslapi::KUMOFactoryErrorMessage_t error;
  return found->target->KUMOSetParameters(1, &record, &error) ? refuse(error.message.str()) : true;
}

bool TargetParameters::get(const std::string& name, std::string& text) const {
  trace("getExternalParameter('%s')", name.c_str());
  const auto found = find(targets_, name);
  if (!found || !readParameter(*found->target, found->info, name, text)) return false;
  trace("getExternalParameter('%s'): '%s'", name.c_str(), text.c_str());
  return true;
}

std::vector<eslapi::KUMOParameterInfo_t> TargetParameters::list() const {
  std::vector<eslapi::KUMOParameterInfo_t> all;
  for (const DebugTargets::Target& target : targets_.all()) {
    if (!target.isExternal) continue;
    for (uint32_t i = 0; i < target.info.numberOfParameters; ++i) {
      eslapi::KUMOParameterInfo_t info;
      uint32_t count = 0;
      if (target.debugView->KUMOGetParameters(i, 1, &count, &info) || count != 1) {
        getReportHandler().warning(kTitle, "'%s': cannot retrieve parameter information",
                                   target.info.instanceName.c_str());
        continue;
      }
      info.name = target.info.instanceName + "." + info.name.str();
      all.push_back(info);
    }
  }
  return all;
}

std::map<std::string, std::string> TargetParameters::values() const {
  std::map<std::string, std::string> all;
  for (const auto& info : list()) get(info.name.str(), all[info.name.str()]);
  return all;
}

}  // namespace scx
