// Where the program and its libraries lie, and directories that it makes.
#pragma once

#include <filesystem>

namespace kt {

std::filesystem::path programPath();
/// The directory of the library (or program) that holds a function or an object; empty when none does.
std::filesystem::path moduleDirectory(const void* address);

/// Makes a directory with its missing parents. Its full path; empty when the path is relative or it can't be
/// made.
std::filesystem::path createDirectories(const std::filesystem::path& path);

}  // namespace kt
