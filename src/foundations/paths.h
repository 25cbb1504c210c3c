// The paths of the program and its libraries, directories that it creates, and files that users name.
#pragma once

#include <filesystem>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>

namespace kt {

std::filesystem::path programPath();
/// The directory of the library (or program) that contains a function or an object; empty if there is none.
std::filesystem::path moduleDirectory(const void* address);

/// Creates a directory with its missing parents. Returns its full path, or an empty one if the given path is
/// relative or the directory can't be created.
std::filesystem::path createDirectories(const std::filesystem::path& path);

/// The two parts of "INSTANCE=FILE". The instance may be missing, and the file's folders may have a '=' in
/// their names.
std::pair<std::string, std::string> splitInstance(std::string_view argument);

/// Opens a text file. Files from editors and shells on Windows are converted to UTF-8 with line feeds.
std::istringstream openText(const std::filesystem::path& file);

}  // namespace kt
