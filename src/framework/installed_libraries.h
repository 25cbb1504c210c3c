// For authors of components: a line of text about each library that their code is built with, as the
// environment and the installed headers describe it.
#pragma once

#include <string>

namespace kt {

/// "$TQLIB_HOME = /opt/tq (Version = 11.14.24)", or why there is no version. The numbers that the headers
/// give also go to `major` and `minor`; the others stay as they are.
std::string busLibraryHomeReport(int* major = nullptr, int* minor = nullptr);
std::string systemcHomeReport(int* major = nullptr, int* minor = nullptr);
std::string tlmHomeReport(int* major = nullptr, int* minor = nullptr);

}  // namespace kt
