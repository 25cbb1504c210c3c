#include "runtime/configuration_file.h"

#include "foundations/text.h"
#include "runtime/report_handler.h"

namespace scx {
namespace {

/// The line without its comment. A '#' in a quoted value doesn't start one.
std::string_view withoutComment(std::string_view line) {
  const size_t comment = line.find('#'), value = line.find_first_not_of(" \t", line.find('=') + 1);
  const bool isQuoted = value < comment && (line[value] == '"' || line[value] == '\'');
  const size_t closingQuote = isQuoted ? line.find(line[value], value + 1) : line.npos;
  return line.substr(0, closingQuote == line.npos ? comment : line.find('#', closingQuote));
}

}  // namespace

bool readAssignments(std::istream& in, const std::string& fileName,
                     const std::function<bool(const std::string& name, const std::string& value)>& set) {
  bool good = true;
  auto fault = [&](unsigned line, const std::string& text) {
    getReportHandler().error("configuration file error", "%s:%u: %s", fileName.c_str(), line, text.c_str());
    good = false;
  };
  std::string text;
  for (unsigned number = 1; std::getline(in, text); ++number) {
    const std::string_view line = kt::trim(withoutComment(text));
    if (line.empty()) continue;
    const size_t equals = line.find('=');
    const std::string name(kt::trim(line.substr(0, equals)));
    if (equals == line.npos) {
      fault(number, "Missing '='");
    } else if (name.empty()) {
      fault(number, "Missing lvalue");
    } else if (!set(name, std::string(kt::unquote(kt::trim(line.substr(equals + 1)))))) {
      fault(number, "Could not set parameter '" + name + "'");
    }
  }
  return good;
}

}  // namespace scx
