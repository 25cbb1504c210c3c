#include "runtime/options.h"

#include <algorithm>
#include <ostream>

#include "foundations/text.h"

namespace scx {
namespace {

/// Finds the option for a "--word". `name` is the part between "--" and "=".
const Option& findByName(std::span<const Option> table, std::string_view name, const std::string& word) {
  const Option* found = nullptr;
  for (const Option& option : table) {
    if (option.name == name) return option;
  }
  for (const Option& option : table) {
    if (!std::string_view(option.name).starts_with(name)) continue;
    if (found) throw OptionError("option `" + word + "' is ambiguous");
    found = &option;
  }
  if (!found) throw OptionError("unrecognized option `" + word + "'");
  return *found;
}

std::string shownName(const Option& option) {
  return std::string("--") + option.name + (option.argument ? std::string(" ") + option.argument : "");
}

}  // namespace

ParsedOptions parseOptions(std::span<const Option> table, std::span<const std::string> words) {
  ParsedOptions result;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    if (word == "--") {
      result.others.insert(result.others.end(), words.begin() + i + 1, words.end());
      break;
    }
    if (word.starts_with("--")) {
      const size_t equals = word.find('=');
      const std::string_view name =
          std::string_view(word).substr(2, equals == word.npos ? word.npos : equals - 2);
      const Option& option = findByName(table, name, word);
      if (!option.argument) {
        if (equals != word.npos) throw OptionError("option `" + word + "' doesn't allow an argument");
        result.options.push_back({&option, ""});
      } else if (equals != word.npos) {
        result.options.push_back({&option, word.substr(equals + 1)});
      } else if (++i < words.size()) {
        result.options.push_back({&option, words[i]});
      } else {
        throw OptionError("option `" + word + "' requires an argument");
      }
    } else if (word.starts_with('-')) {
      for (size_t place = 1; place < word.size(); ++place) {
        const auto option = std::ranges::find(table, word[place], &Option::letter);
        if (option == table.end()) throw OptionError(std::string("invalid option -- ") + word[place]);
        if (!option->argument) {
          result.options.push_back({&*option, ""});
          continue;
        }
        const bool inWord = place + 1 < word.size();
        if (!inWord && ++i == words.size()) {
          throw OptionError(std::string("option requires an argument -- ") + word[place]);
        }
        result.options.push_back({&*option, inWord ? word.substr(place + 1) : words[i]});
        break;
      }
    } else {
      result.others.push_back(word);
    }
  }
  return result;
}

void printOptionHelp(std::ostream& out, std::span<const Option> table, bool showHidden) {
  size_t width = 0;
  for (const Option& option : table) width = std::max(width, shownName(option).size());

  const std::string newLine = "\n" + std::string(width + 6, ' ');
  for (const Option& option : table) {
    if (option.visibility == Option::Hidden && !showHidden) continue;
    const std::string letter = option.letter ? std::string{'-', option.letter, ',', ' '} : "    ";
    std::string name = shownName(option);
    name.resize(width, ' ');
    out << letter << name << "  " << kt::replaceAll(option.help, "\n", newLine) << "\n";
  }
}

}  // namespace scx
