// Command line options, with the usual syntax. One table describes them for the parser and the help text.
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
  char letter = 0;                 // the short form, if there is one
  const char* argument = nullptr;  // its name in the help; null if the option takes none
  const char* help = "";
  void (*apply)(CommandLine&, const std::string& argument) = nullptr;
  enum Visibility { Shown, Hidden } visibility = Shown;  // only --hhelp explains hidden options
};

/// An unknown option, or a missing or unexpected argument. The message has no line end.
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

/// Reads "--name VALUE", "--name=VALUE", "-n VALUE", "-nVALUE" and several letters in one word. A name can be
/// shortened if it stays unambiguous. Words after "--" are not options.
ParsedOptions parseOptions(std::span<const Option> table, std::span<const std::string> words);

void printOptionHelp(std::ostream& out, std::span<const Option> table, bool showHidden);

}  // namespace scx
