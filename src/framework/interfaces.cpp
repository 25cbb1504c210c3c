#include "framework/interfaces.h"

#include <cstdio>

namespace eslapi {

KUInterfaceRegistry::KUInterfaceRegistry(std::string registryName) : registryName_(std::move(registryName)) {
  registerAs<KUInterface>(*this, this);
  registerAs(*this, this);
}

KUInterface* KUInterfaceRegistry::ObtainInterface(const char* name, uint32_t minRevision,
                                                  uint32_t* actualRevision) {
  auto entry = name ? entries_.find(name) : entries_.end();
  if (entry == entries_.end()) return nullptr;
  const auto& [available, interface] = entry->second;
  if (available < minRevision) {
    if (revisionErrors_)
      std::fprintf(stderr,
                   "Error: Newer revision '%u' of interface '%s' requested than available (%u).\n       %s",
                   minRevision, name, available, revisionHint_.c_str());
    return nullptr;
  }
  if (actualRevision) *actualRevision = available;
  return interface;
}

void KUInterfaceRegistry::RegisterInterface(const char* name, uint32_t revision, KUInterface* interface) {
  if (!interface || !name || !*name) return;
  auto [entry, isNew] = entries_.try_emplace(name, Entry{revision, interface});
  if (!isNew && revision >= entry->second.revision) entry->second = {revision, interface};
}

void KUInterfaceRegistry::UnregisterInterface(const char* name) {
  if (name) entries_.erase(name);
}

void KUInterfaceRegistry::EnumerateInterfaces(const Visitor& visitor) const {
  for (const auto& [name, entry] : entries_) visitor(name, entry.revision);
}

void KUInterfaceRegistry::EnableRevisionErrors(std::string hint) {
  revisionErrors_ = true;
  revisionHint_ = std::move(hint);
}

}  // namespace eslapi

namespace kt {

eslapi::KUInterface* ComponentRegistry::obtainComponentInterface(
    eslapi::KUInterface* from, const char* componentName, const char* interfaceName, uint32_t minRevision,
    uint32_t* actualRevision, const char** errorText) {
  auto fail = [&](const char* reason) {
    if (errorText) *errorText = reason;
    return nullptr;
  };
  if (!from) return fail("componentRegistryInterface pointer may not be NULL");
  if (!componentName) return fail("componentName pointer may not be NULL");
  if (!interfaceName) return fail("ifName pointer may not be NULL");
  auto* registry = eslapi::obtain<ComponentRegistry>(from);
  if (!registry) return fail("ComponentRegistry interface not found");
  auto* component = registry->getComponent(componentName);
  if (!component) return fail("component not found in component registry");
  auto* interface = component->ObtainInterface(interfaceName, minRevision, actualRevision);
  if (!interface) return fail("interface not found");
  return interface;
}

eslapi::KUInterface* SimpleComponentRegistry::ObtainInterface(const char* name, uint32_t minRevision,
                                                              uint32_t* actualRevision) {
  return owner_ ? owner_->ObtainInterface(name, minRevision, actualRevision)
                : eslapi::answerAs<ComponentRegistry>(this, name, minRevision, actualRevision);
}

SimpleComponentRegistry::Entry* SimpleComponentRegistry::find(const char* name) {
  auto found = name ? components_.find(name) : components_.end();
  return found == components_.end() ? nullptr : &found->second;
}

eslapi::KUInterface* SimpleComponentRegistry::getComponent(const char* name) {
  Entry* entry = find(name);
  return entry ? entry->component : nullptr;
}

void SimpleComponentRegistry::registerComponent(const char* name, eslapi::KUInterface* component) {
  if (name && component) components_.insert_or_assign(name, Entry{component});
}

void SimpleComponentRegistry::unregisterComponent(const char* name) {
  if (name) components_.erase(name);
}

void SimpleComponentRegistry::enumerateComponents(const Visitor& visitor) {
  if (!visitor) return;
  for (const auto& [name, entry] : components_)
    if (entry.visible) visitor(name, entry.component);
}

void SimpleComponentRegistry::hideComponent(const char* name) {
  if (Entry* entry = find(name)) entry->visible = false;
}

uint32_t SimpleComponentRegistry::addUseCount(const char* name, int32_t delta) {
  Entry* entry = find(name);
  return entry ? entry->useCount += static_cast<uint32_t>(delta) : 0;
}

namespace {
bool standalonePlatform = false;
}

void setStandalonePlatform() { standalonePlatform = true; }
bool isStandalonePlatform() { return standalonePlatform; }

}  // namespace kt
