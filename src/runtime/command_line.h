// Turns the command line into settings of the simulation engine, before the platform is built.
#pragma once

#include <string>
#include <vector>

namespace scx {

class ConsoleControl;

/// Thrown when the command line ends the program: after help, after a list of parameters, and after an error
/// that has been reported.
struct ProgramEnd {
  int status;
};

/// `arguments` start with the program's name. `trailer` is printed at the end of the help text.
void scx_configure_from_args(const std::vector<std::string>& arguments, const std::string& trailer,
                             ConsoleControl& console);

}  // namespace scx
