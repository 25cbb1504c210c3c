#include "framework/singleton_registry.h"

namespace kt {

namespace {

constexpr const char* kComponent = "SingletonRegistry";

}  // namespace

SingletonRegistry* SingletonRegistry::obtain(KUInterface* simulation) {
  auto* const components = eslapi::obtain<ComponentRegistry>(simulation);
  if (!components) return nullptr;
  if (auto* const known = components->getComponent(kComponent)) {
    return eslapi::obtain<SingletonRegistry>(known);
  }
  return new SingletonRegistry(*components);
}

void SingletonRegistry::dropHold(KUInterface* simulation) {
  auto* const components = eslapi::obtain<ComponentRegistry>(simulation);
  auto* const registry = components ? components->getComponent(kComponent) : nullptr;
  if (registry) eslapi::obtain<SingletonRegistry>(registry)->dropHold();
}

SingletonRegistry::SingletonRegistry(ComponentRegistry& owner) : owner_(owner) {
  registerAs(interfaces_, this);
  owner_.registerComponent(kComponent, this);
}

SingletonRegistry::~SingletonRegistry() {
  for (auto& [name, entry] : entries_) {
    if (entry.users == 0 && entry.disposer) entry.disposer->dispose();
  }
  owner_.unregisterComponent(kComponent);
}

void SingletonRegistry::registerObject(const std::string& name, void* object,
                                       std::unique_ptr<Disposer> disposer) {
  const std::lock_guard lock(mutex_);
  Entry& entry = entries_[name];
  if (entry.users == 0) ++holds_;
  entry = {object, 1, std::move(disposer)};
}

void* SingletonRegistry::lookup(const std::string& name, bool addReference) {
  const std::lock_guard lock(mutex_);
  const auto found = entries_.find(name);
  if (found == entries_.end()) return nullptr;
  if (addReference && found->second.users++ == 0) ++holds_;
  return found->second.object;
}

void SingletonRegistry::release(const std::string& name) {
  {
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(name);
    if (found == entries_.end() || found->second.users == 0 || --found->second.users > 0) return;
  }
  dropHold();
}

void SingletonRegistry::dropHold() {
  {
    const std::lock_guard lock(mutex_);
    if (--holds_ > 0) return;
  }
  delete this;
}

}  // namespace kt
