// The options of a command line: described by a table, parsed as users know it from other programs, and
// explained by the same table.
#pragma once

#include <iosfwd>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

namespace scx {

struct CommandLine;

struct Option {
  const char* name;
  char letter = 0;                 // of the short form, if there is one
  const char* argument = nullptr;  // its name in the help; null when the option takes none
  const char* help = "";
  void (*apply)(CommandLine&, const std::string& argument) = nullptr;
  enum Visibility { Shown, Hidden } visibility = Shown;  // only --hhelp explains hidden options
};

/// A word of the command line that is no option, or that misses something. The message has no line end.
struct OptionError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

struct ParsedOptions {
  struct Found {
    const Option* option;
    std::string argument;
  };
  std::vector<Found> options;
  std::vector<std::string> others;
};

/// Reads "--name VALUE", "--name=VALUE", "-n VALUE", "-nVALUE" and several letters in one word; a name may be
/// cut short while it is unambiguous. Everything after "--" is no option.
ParsedOptions parseOptions(std::span<const Option> table, std::span<const std::string> words);

void printOptionHelp(std::ostream& out, std::span<const Option> table, bool showHidden);

}  // namespace scx
