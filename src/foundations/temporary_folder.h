// A temporary folder, which is removed with everything in it.
#pragma once

#include <stdlib.h>

#include <cerrno>
#include <filesystem>
#include <string>
#include <system_error>

namespace kt {

class TemporaryFolder {
 public:
  /// Creates a folder with a unique name that begins with `start`. Throws if that fails.
  explicit TemporaryFolder(const std::filesystem::path& start) : path(make(start.string() + "XXXXXX")) {}
  TemporaryFolder(const TemporaryFolder&) = delete;
  ~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
  }

  std::string operator/(const std::string& name) const { return (path / name).string(); }

  const std::filesystem::path path;

 private:
  static std::filesystem::path make(std::string name) {
    if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    return name;
  }
};

}  // namespace kt
