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

std::pair<std::string, std::string> splitInstance(std::string_view argument) {
  const size_t place = argument.find_first_of("=/");
  if (place == argument.npos || argument[place] == '/') return {"", std::string(argument)};
  return {std::string(argument.substr(0, place)), std::string(argument.substr(place + 1))};
}

std::ifstream openText(const std::filesystem::path& file) {
  std::ifstream in(file);
  for (const char mark : {'\xEF', '\xBB', '\xBF'}) {
    if (in.peek() != std::char_traits<char>::to_int_type(mark)) break;
    in.get();
  }
  return in;
}

}  // namespace kt
