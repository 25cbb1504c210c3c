#include "foundations/dynamic_library.h"

#include <dlfcn.h>

#include <vector>

#include "foundations/paths.h"

namespace kt {
namespace {

// Callers use the names that libraries had on the first host system: "name.dll".
std::string hostName(std::string name) {
  if (name.ends_with(".dll")) name.replace(name.size() - 4, 4, ".so");
  return name;
}

}  // namespace

DynamicLibrary DynamicLibrary::load(const std::string& path, std::string& error) {
  DynamicLibrary library;
  if (path.empty()) {
    error = "no library is named";
  } else if (void* handle = dlopen(hostName(path).c_str(), RTLD_NOW | RTLD_LOCAL)) {
    library.handle_ = {handle, [](void* loaded) { dlclose(loaded); }};
  } else {
    error = dlerror();
  }
  return library;
}

DynamicLibrary DynamicLibrary::loadBesideModule(const void* address, const std::string& name,
                                                std::string& errors) {
  std::string lines;
  for (const auto& directory :
       {moduleDirectory(address), programPath().parent_path(), std::filesystem::path()}) {
    std::string error;
    if (DynamicLibrary library = load((directory / name).string(), error)) return library;
    lines += error + "\n";
  }
  errors = lines;
  return {};
}

void DynamicLibrary::keep() const {
  static auto& kept = *new std::vector<std::shared_ptr<void>>;
  kept.push_back(handle_);
}

void* DynamicLibrary::find(const char* name) const { return handle_ ? dlsym(handle_.get(), name) : nullptr; }

}  // namespace kt
