// For authors of components: a line of text about each library that their code is built with, as the
// environment and the installed headers describe it.
#pragma once

#include <string>

namespace kt {

/// "$TQLIB_HOME = /opt/tq (Version = 11.14.24)", or why there is no version.
std::string busLibraryHomeReport();
std::string systemcHomeReport();
std::string tlmHomeReport();

}  // namespace kt
