#include "components/domains.h"

#include <sstream>
#include <utility>
#include <vector>

#include "foundations/call_list.h"

namespace kt {

namespace {

void mark(std::ostream& out, size_t position) { out << std::string(4 + position, ' ') << "^--- HERE\n"; }

void checkToolConfiguration(const std::string& text, const Params& parameters, std::ostream& faults) {
  std::vector<Params::Unknown> unknown;
  const std::string expanded = parameters.substitute(text, unknown);
  if (!unknown.empty())
    faults << "Couldn't substitute parameters into mtdomains_tool_config:-\n    " << text << "\n";
  for (const Params::Unknown& reference : unknown) mark(faults, reference.position);

  std::vector<CallItem> calls;
  std::ostringstream diagnostics;
  if (parseCallList(expanded, calls, diagnostics)) return;
  faults << "Couldn't parse the mtdomains_tools_config property:-\n    " << text << "\n";
  if (expanded != text) faults << "which after substituting parameters is:-\n    " << expanded << "\n";
  faults << diagnostics.str();
}

void checkNames(const std::string& text, const Params& parameters, std::ostream& faults) {
  std::vector<CallItem> calls;
  std::ostringstream diagnostics;
  if (!parseCallList(text, calls, diagnostics)) {
    faults << "Having difficulty parsing the mtdomains property:-\n    " << text << "\n"
           << diagnostics.str() << "\n";
    return;
  }
  bool isFirst = true;
  for (const CallItem& call : calls) {
    std::vector<Params::Unknown> unknown;
    parameters.substitute(call.name.text, unknown);
    for (const Params::Unknown& reference : unknown) {
      if (std::exchange(isFirst, false)) {
        faults << "Substituting parameters into domain names in the mtdomain property failed:-\n    " << text
               << "\n";
      }
      mark(faults, call.name.position + reference.position);
    }
  }
}

}  // namespace

std::string checkDomains(const std::string& domains, const std::string& toolConfiguration,
                         const Params& parameters) {
  std::ostringstream faults;
  checkToolConfiguration(toolConfiguration, parameters, faults);
  checkNames(domains, parameters, faults);
  return faults.str();
}

}  // namespace kt
