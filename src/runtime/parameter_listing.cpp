#include "runtime/parameter_listing.h"

#include <iostream>

#include "foundations/json.h"
#include "foundations/numbers.h"
#include "foundations/text.h"

namespace scx {
namespace {

using Info = eslapi::KUMOParameterInfo_t;

const char* typeName(const Info& parameter) {
  switch (parameter.dataType) {
    case eslapi::KUMO_PARAM_INVALID:
      return "(invalid)";
    case eslapi::KUMO_PARAM_STRING:
      return "string";
    case eslapi::KUMO_PARAM_BOOL:
      return "bool";
    case eslapi::KUMO_PARAM_INT:
      return "int";
  }
  return "(error)";
}

std::string defaultText(const Info& parameter) {
  switch (parameter.dataType) {
    case eslapi::KUMO_PARAM_BOOL:
      return parameter.defaultValue ? "1" : "0";
    case eslapi::KUMO_PARAM_INT:
      return kt::formatText("0x%lx", parameter.defaultValue);
    default:
      return parameter.defaultString.str();
  }
}

/// Puts a value into quotes if a configuration file needs them: there, a '#' without quotes starts a comment,
/// and blanks at the ends are ignored.
std::string quoted(const std::string& value) {
  const std::string quote = value.find('"') == value.npos ? "\"" : "'";
  const bool isPlain = value.find_first_of("#'\"") == value.npos && kt::trim(value) == value;
  return isPlain ? value : quote + value + quote;
}

void writeText(std::ostream& out, const Info& parameter, const std::string& value) {
  static const std::string continuation =
      "\n" + std::string(52, ' ') + "  #  " + std::string(37, ' ') + " : ";
  out << kt::formatText(
             "%-52s  # (%-6s, %-9s) default = %-8s : ", (parameter.name.str() + "=" + quoted(value)).c_str(),
             typeName(parameter), parameter.isRunTime ? "run-time" : "init-time",
             ("'" + defaultText(parameter) + "'").c_str())
      << kt::replaceAll(parameter.description.str(), "\n", continuation) << "\n";
}

kt::JSONValue makeJson(const Info& parameter, std::string value) {
  if (parameter.dataType == eslapi::KUMO_PARAM_INT) {
    if (const auto number = kt::parseNumber(value)) {
      value = kt::formatText("0x%lx", *number);
    } else {
      std::cerr << "Error: Value could not be converted to hex equivalent";
    }
  }
  return kt::JSONValue::Object{{"parameter_name", parameter.name.str()},
                               {"description", parameter.description.str()},
                               {"data_type", typeName(parameter)},
                               {"mode", parameter.isRunTime ? "run-time " : "init-time"},
                               {"value", value},
                               {"default_value", defaultText(parameter)}};
}

}  // namespace

void writeParameterList(std::ostream& out, ListingFormat format, const std::vector<Info>& parameters,
                        const std::map<std::string, std::string>& values) {
  std::map<std::string, const Info*> sorted;
  for (const Info& parameter : parameters) sorted.emplace(parameter.name.str(), &parameter);
  const auto valueOf = [&](const std::string& name) {
    const auto found = values.find(name);
    return found == values.end() ? std::string() : found->second;
  };

  if (format == ListingFormat::Json) {
    kt::JSONValue list = kt::JSONValue::makeArray();
    for (const auto& [name, parameter] : sorted) list.append(makeJson(*parameter, valueOf(name)));
    kt::JSONStreamWriter(true, true).write(out, kt::JSONValue::Object{{"parameter_list", list}});
    return;
  }
  const std::string line = "#" + std::string(78, '-') + "\n";
  out << "# Parameters:\n"
         "# instance.parameter=value       #(type, mode) default = 'def value' : description : [min..max]\n"
      << line;
  for (const auto& [name, parameter] : sorted) writeText(out, *parameter, valueOf(name));
  out << line;
}

}  // namespace scx
