#include "framework/paths.h"

#include <dlfcn.h>

#include <system_error>

namespace kt {

std::filesystem::path programPath() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::filesystem::path moduleDirectory(const void* address) {
  Dl_info info;
  if (!address || !dladdr(address, &info) || !info.dli_fname) return {};
  std::error_code error;
  return std::filesystem::canonical(info.dli_fname, error).parent_path();
}

std::filesystem::path createDirectories(const std::filesystem::path& path) {
  std::error_code error;
  if (!path.is_absolute()) return {};
  std::filesystem::create_directories(path, error);
  return std::filesystem::is_directory(path, error) ? std::filesystem::canonical(path, error)
                                                    : std::filesystem::path();
}

}  // namespace kt
