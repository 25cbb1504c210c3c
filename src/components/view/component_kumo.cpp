#include "components/view/component_kumo.h"

#include <algorithm>

#include "foundations/text.h"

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

/// Whether the type itself, or anything inside it, runs software.
bool runsSoftware(const ComponentType& type) {
  return type.executesSoftware ||
         std::ranges::any_of(type.children, [](const Child& child) { return runsSoftware(*child.type); });
}

/// Whether users see a component's parameter. All components above it may hide or change the parameter.
bool isShown(ParameterInfo& parameter, const WroughtComponent& component) {
  std::string path;
  const Node* node = &component;
  while (const auto* parent = dynamic_cast<const WroughtComponent*>(node->getParent())) {
    const auto& rows = parent->componentType().children;
    const auto row = std::ranges::find(rows, node->getName(), &Child::name);
    if (row != rows.end() && !row->shows(parameter, path)) return false;
    path = childName(node->getName(), path);
    node = parent;
  }
  return true;
}

}  // namespace

ComponentKUMO::ComponentKUMO(WroughtComponent& component)
    : KUMOBase(component.getName(),
               component.getContext() ? component.getContext()->getSimulationEngine() : nullptr,
               &component.trace),
      component_(component) {
  component.trace.owner = this;
  declareLater([this] { declare(); });
}

void ComponentKUMO::declare() {
  const ComponentType& type = component_.componentType();
  features.targetName = type.name;
  features.targetVersion = type.debugVersion.empty() ? type.version : type.debugVersion;
  if (type.exposure != Exposure::Full) return;
  if (!type.firstParameterId && !type.executesSoftware) complainAs("Component__" + type.name);
  const std::vector<ParameterInfo> infos = type.parameterInfos();
  for (size_t i = 0; i < infos.size(); ++i) {
    ParameterInfo info = infos[i];
    const bool isHidden = !isShown(info, component_);
    DebugParameter parameter = debugParameter(type.parameters[i], component_, isHidden ? infos[i] : info);
    parameter.isHidden = isHidden;
    if (type.firstParameterId) parameter.access.write = nullptr;
    AddParameter(std::move(parameter));
  }
  for (const Register& row : type.registers) {
    AddRegister({.name = row.name,
                 .description = row.description,
                 .id = row.offset,
                 .bits = row.bits,
                 .groups = row.group,
                 .attribute = row.debuggersMayWrite ? KUMO_REG_READ_WRITE : KUMO_REG_READ_ONLY},
                accessTo(row, component_));
  }
  if (type.firstParameterId) return;
  // A text with more features than the fixed ones. So far, no component has any.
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
  const auto found = component_.findProperty(name);
  value = found.value_or("");
  return found ? KUMO_STATUS_OK : KUMO_STATUS_GeneralError;
}

KUMOReturn_t ComponentKUMO::execLoadApplicationDirect(const std::string& filename) {
  if (!runsSoftware(component_.componentType())) {
    return fail(KUMO_STATUS_CmdNotSupported,
                component_.getHierarchicalName() + " runs no software, so it can't load a program");
  }
  try {
    component_.loadApplicationFile(filename);
    return KUMO_STATUS_OK;
  } catch (const std::runtime_error& error) {
    return fail(KUMO_STATUS_GeneralError, error.what());
  }
}

}  // namespace kt
