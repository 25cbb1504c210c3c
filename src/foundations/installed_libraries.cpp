#include "foundations/installed_libraries.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <vector>

#include "foundations/text.h"

namespace kt {

namespace {

using Definitions = std::map<std::string, std::string, std::less<>>;

std::optional<std::string> environment(const char* name) {
  const char* const value = std::getenv(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

/// The macros that a header defines, without quotes and comments. Returns nothing if it can't be read.
std::optional<Definitions> readDefinitions(const std::string& file) {
  std::ifstream in(file);
  if (!in) return {};
  Definitions all;
  for (std::string line; std::getline(in, line);) {
    std::string_view rest = trim(line);
    if (!rest.starts_with('#')) continue;
    rest = trim(rest.substr(1));
    if (!rest.starts_with("define")) continue;
    rest = trim(rest.substr(6));
    const size_t end = std::min(rest.find_first_of(kWhiteSpace), rest.size());
    const std::string_view value = rest.substr(end);
    all.emplace(rest.substr(0, end), unquote(trim(value.substr(0, value.find("//")))));
  }
  return all;
}

std::string valueOf(const Definitions& definitions, std::string_view name) {
  const auto found = definitions.find(name);
  return found == definitions.end() ? "" : found->second;
}

void assignNumber(int* output, const std::string& number) {
  if (output && !number.empty()) *output = std::atoi(number.c_str());
}

}  // namespace

std::string busLibraryHomeReport(int* major, int* minor) {
  const std::string title = "$TQLIB_HOME = ";
  const auto home = environment("TQLIB_HOME");
  if (!home) return title + "<not set>";
  if (!std::filesystem::exists(*home)) return title + *home + " (directory does not exist)";
  const Definitions header = readDefinitions(*home + "/include/tq/TQVersion.h").value_or(Definitions());
  assignNumber(major, valueOf(header, "WROUGHT_TQMODELLIB_MAJOR_STR"));
  assignNumber(minor, valueOf(header, "WROUGHT_TQMODELLIB_MINOR_STR"));
  const std::string build = valueOf(header, "WROUGHT_TQMODELLIB_BUILD_STR");
  return title + *home + " (Version = " + valueOf(header, "WROUGHT_TQMODELLIB_VER_STR") +
         (build.empty() ? "" : "." + build) + ")";
}

std::string systemcHomeReport(int* major, int* minor) {
  const std::string title = "$SYSTEMC_HOME = ";
  const auto home = environment("SYSTEMC_HOME");
  if (!home) return title + "<not set>";
  if (!std::filesystem::exists(*home)) return title + *home + " <directory does not exist>";
  const std::string path = *home + "/include/sysc/kernel/sc_ver.h";
  const auto header = readDefinitions(path);
  std::string version = header ? "" : "<file " + path + " not found>";
  if (header) {
    // The first implementations of the standard define only this macro, and no version.
    const bool isStandard = valueOf(*header, "IEEE_1666_SYSTEMC").substr(0, 6) >= "201101";
    const std::pair<const char*, const char*> parts[] = {
        {"SC_VERSION_MAJOR", "2"}, {"SC_VERSION_MINOR", "3"}, {"SC_VERSION_PATCH", "0"}};
    std::vector<std::string> numbers;
    for (const auto& [name, otherwise] : parts) {
      std::string number = valueOf(*header, name);
      if (number.empty() && isStandard) number = otherwise;
      if (number.empty()) {
        return title + *home + " (Version = <" + name + " not found in " + path + ">)";
      }
      numbers.push_back(number);
    }
    assignNumber(major, numbers[0]);
    assignNumber(minor, numbers[1]);
    const std::string originator = valueOf(*header, "SC_VERSION_ORIGINATOR");
    version = join(numbers, ".") + (originator.empty() ? "" : " <" + originator + ">");
  }
  return title + *home + " (Version = " + version + ")";
}

std::string tlmHomeReport(int* major, int* minor) {
  std::vector<std::string> problems;
  for (const char* variable : {"TLM_HOME", "SYSTEMC_HOME"}) {
    const auto home = environment(variable);
    if (!home) {
      problems.push_back(std::string(variable) + " not set");
    } else if (!std::filesystem::exists(*home)) {
      problems.push_back(std::string("$") + variable + "=" + *home + " does not exist");
    } else {
      for (const char* file : {"/include/tlm/tlm_h/tlm_version.h", "/include/tlm_core/tlm_2/tlm_version.h"}) {
        const auto header = readDefinitions(*home + file);
        if (!header) {
          problems.push_back("file " + *home + file + " not found");
          continue;
        }
        const std::string first = valueOf(*header, "TLM_VERSION_MAJOR");
        const std::string second = valueOf(*header, "TLM_VERSION_MINOR");
        if (first.empty()) {
          problems.push_back("TLM_VERSION_MAJOR not found in " + *home + file);
          continue;
        }
        assignNumber(major, first);
        assignNumber(minor, second);
        return "$TLM_HOME = " + *home + " (Version = " + first + "." + second + "." +
               valueOf(*header, "TLM_VERSION_PATCH") + ")";
      }
    }
  }
  return "<" + join(problems, ";") + ">";
}

}  // namespace kt
