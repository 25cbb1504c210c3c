// For authors of components: describes the libraries that their code is built with, in one line each. The
// facts come from the environment and the installed headers.
#pragma once

#include <string>

namespace kt {

/// "$TQLIB_HOME = /opt/tq (Version = 11.14.24)", or the reason why there is no version. `major` and `minor`
/// get the numbers in the headers, and keep their values if there are none.
std::string busLibraryHomeReport(int* major = nullptr, int* minor = nullptr);
std::string systemcHomeReport(int* major = nullptr, int* minor = nullptr);
std::string tlmHomeReport(int* major = nullptr, int* minor = nullptr);

}  // namespace kt
