#include "foundations/paths.h"

#include <dlfcn.h>
#include <link.h>

#include <fstream>
#include <system_error>

#include "foundations/escapes.h"
#include "foundations/text.h"

namespace kt {
namespace {

std::string toUtf8(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  if (!text.starts_with("\xFF\xFE")) return std::string(text);
  std::string result;  // from UTF-16, in which PowerShell saves the output of programs
  for (size_t i = 2; i + 1 < text.size(); i += 2)
    appendUtf8(result, static_cast<uint8_t>(text[i]) | static_cast<uint8_t>(text[i + 1]) << 8);
  return result;
}

}  // namespace

std::filesystem::path programPath() {
  std::error_code error;
  return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::filesystem::path moduleDirectory(const void* address) {
  Dl_info info;
  void* module = nullptr;
  if (!address || !dladdr1(address, &info, &module, RTLD_DL_LINKMAP)) return {};
  const std::string_view file = static_cast<const link_map*>(module)->l_name;
  // It is empty for the program itself. `info` only has the name that was typed to start it, which may mean
  // another file in the current directory.
  if (file.empty()) return programPath().parent_path();
  std::error_code error;
  return std::filesystem::canonical(file, error).parent_path();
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

std::istringstream openText(const std::filesystem::path& file) {
  std::ifstream in(file);
  std::ostringstream bytes;
  if (in.peek() != std::ifstream::traits_type::eof()) bytes << in.rdbuf();
  std::istringstream text(replaceAll(toUtf8(bytes.str()), "\r\n", "\n"));
  text.setstate(in.rdstate() & ~std::ios::eofbit);  // a missing file or a folder is an error
  return text;
}

}  // namespace kt
