#include "components/view/component_kumo.h"

namespace kt {

using namespace eslapi;

namespace {

DebugAccess accessTo(const Register& row, WroughtComponent& component) {
  DebugAccess result([&] { return row.read(component); },
                     [&](uint64_t value) { return row.write(component, value); });
  if (!row.access.read) result.read = nullptr;
  if (!row.access.write) result.write = nullptr;
  return result;
}

}  // namespace

ComponentKUMO::ComponentKUMO(WroughtComponent& component)
    : KUMOBase(component.getName(),
               component.getContext() ? component.getContext()->getSimulationEngine() : nullptr,
               &component.trace),
      component_(component) {
  declareLater([this] { declare(); });
}

void ComponentKUMO::declare() {
  const ComponentType& type = component_.componentType();
  features.targetName = type.name;
  features.targetVersion = type.debugVersion.empty() ? type.version : type.debugVersion;
  for (const Parameter& parameter : type.parameters) AddParameter(debugParameter(parameter, component_));
  for (const Register& row : type.registers) {
    AddRegister({.name = row.name,
                 .description = row.description,
                 .id = row.offset,
                 .bits = row.bits,
                 .groups = row.group,
                 .attribute = row.debuggersMayWrite ? KUMO_REG_READ_WRITE : KUMO_REG_READ_ONLY},
                accessTo(row, component_));
  }
  // What a debugger may want to know beyond the fixed features, as a text. No component has more to say so
  // far.
  features.nExtendedTargetFeaturesRegNum = uint32_t(type.registers.size());
  AddRegister({.name = "ETFR",
               .description = "Extended Target Features",
               .id = type.registers.empty() ? 0u : 1u,
               .bits = 0,
               .groups = "ExtendedTargetFeatureRegisterGroup",
               .display = KUMO_REGTYPE_STRING,
               .attribute = KUMO_REG_READ_ONLY,
               .hasSideEffects = true,
               .inPseudoGroup = true},
              [] { return std::string(); });
}

KUMOReturn_t ComponentKUMO::getProperty(const std::string& name, std::string& value) {
  value = component_.getProperty(name);
  return KUMO_STATUS_OK;
}

KUMOReturn_t ComponentKUMO::execLoadApplicationDirect(const std::string& filename) {
  if (!component_.componentType().executesSoftware) {
    return fail(KUMO_STATUS_CmdNotSupported,
                component_.getHierarchicalName() + " runs no software, so it can't load a program");
  }
  component_.loadApplicationFile(filename);
  return KUMO_STATUS_OK;
}

}  // namespace kt
