// Where the program and its libraries lie, directories that it makes, and files that users name.
#pragma once

#include <filesystem>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>

namespace kt {

std::filesystem::path programPath();
/// The directory of the library (or program) that holds a function or an object; empty when none does.
std::filesystem::path moduleDirectory(const void* address);

/// Makes a directory with its missing parents. Its full path; empty when the path is relative or it can't be
/// made.
std::filesystem::path createDirectories(const std::filesystem::path& path);

/// The two parts of "INSTANCE=FILE". The instance may be missing, and the file's folders may have a '=' in
/// their names.
std::pair<std::string, std::string> splitInstance(std::string_view argument);

/// Opens a text in UTF-8 with line feeds, however Windows' editors and shells have written it.
std::istringstream openText(const std::filesystem::path& file);

}  // namespace kt
