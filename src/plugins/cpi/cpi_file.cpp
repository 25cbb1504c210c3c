#include "plugins/cpi/cpi_file.h"

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "foundations/paths.h"
#include "foundations/text.h"

namespace CPIPerClass {
namespace {

void report(const std::string& message) {
  if (!message.empty()) std::cerr << message << std::endl;
}

std::string cpuTypeOf(const Line& line) {
  return line.textIfGiven("CpuType").value_or(std::string(kAnyCpuType));
}

// The directives. They read their whole line before they use it, so that errors in its form are reported
// first.

void defineCpi(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  const std::string set = line.text("ISet");
  const double cpi = line.cycles("Cpi");
  const std::string cpuType = cpuTypeOf(line);
  line.finish();
  database.AddCpiDefinition({name, {GetInstructSetFromName(set), cpuType}, cpi});
}

void defineClass(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  Encoding encoding;
  encoding.pattern.mask = line.number("Mask");
  encoding.pattern.value = line.number("Value");
  const std::string set = line.text("ISet"), cpuType = cpuTypeOf(line);
  for (size_t i = 0;; ++i) {
    const auto mask = line.numberIfGiven("ProhibitedMask", i),
               value = line.numberIfGiven("ProhibitedValue", i);
    if (!mask && !value) break;
    if (!mask || !value)
      line.failWithText(
          "ProhibitedMask and ProhibitedValue attributes must be present as matched pairs if either are present.");
    encoding.prohibited.push_back({*mask, *value});
  }
  line.finish();
  const Scope scope{GetInstructSetFromName(set), cpuType};
  database.AddInstructionClass({name, scope, encoding, GetInstructionSize(encoding, scope.set)});
}

void defineGroup(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  const std::string set = line.text("ISet");
  const auto classes = line.list("Classes");
  const std::string cpuType = cpuTypeOf(line);
  const auto mixIns = line.listIfGiven("Mix");
  line.finish();
  database.AddClassGroup({name, {GetInstructSetFromName(set), cpuType}, classes, mixIns});
}

void defineMixIn(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  const std::string suffix = line.text("Suffix");
  line.requireLetters(suffix,
                      "Invalid Mix-In Suffix. Alphanumerical values only with '_ 'and '-' characters.");
  const uint32_t mask = line.number("Mask"), value = line.number("Value");
  database.AddMixIn({name, suffix, {mask, value}});
}

void defineCpuType(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  for (const std::string& set : line.list("ISets")) GetInstructSetFromName(set);
  database.AddCpuType(name);
}

void mapCpu(const Line& line, const std::string& name, CPIPerClassDatabase& database) {
  database.AddCpuMapping({name, line.text("ToCpuType")});
}

struct Directive {
  std::string_view keyword;
  const char* noName = nullptr;  // the error if the name is missing; null for directives without one
  const char* wrongLetters = nullptr;
  Usage usage;
  void (*apply)(const Line& line, const std::string& name, CPIPerClassDatabase& database) = nullptr;
};

constexpr const char* kUnknownInCpi = "Unknown attribute present. Accepts ISet, Cpi and CpuType";
constexpr const char* kUnknownInClass =
    "Unknown attribute present. Accepts Mask, Value, ISet and optionally CpuType, ProhibitedMask and ProhibitedValue";

constexpr Directive kDirectives[] = {
    {.keyword = "Defaults",
     .usage = {2, 3, "Should have attributes ISet and Cpi with optional attribute CpuType.", kUnknownInCpi},
     .apply = defineCpi},
    {.keyword = "DefineCpi",
     .noName = "Missing Instruction Class Name property",
     .usage = {2, 3, "Should have attributes ISet and Cpi with optional attribute CpuType.", kUnknownInCpi},
     .apply = defineCpi},
    {.keyword = "DefineClass",
     .noName = "Missing Instruction Class Name property",
     .wrongLetters =
         "Invalid Instruction class name. Alphanumerical values only with '_ 'and '-' characters.",
     .usage = {0, ~size_t{0}, kUnknownInClass, kUnknownInClass},
     .apply = defineClass},
    {.keyword = "DefineGroup",
     .noName = "Missing Instruction Class Group property",
     .wrongLetters =
         "Invalid Instruction group name. Alphanumerical values only with '_ 'and '-' characters.",
     .usage = {2, 4, "Should have attributes ISet and Classes with optional attributes CpuType and Mix",
               "Unknown attribute present. Accepts ISet and Classes and optionally CpuType and Mix."},
     .apply = defineGroup},
    {.keyword = "DefineMixIn",
     .noName = "Missing Mix In Class Name property",
     .wrongLetters = "Invalid Mix-In name. Alphanumerical values only with '_ 'and '-' characters.",
     .usage = {3, 3, "Should have attributes Mask, Value and Suffix"},
     .apply = defineMixIn},
    {.keyword = "DefineCpuType",
     .noName = "Missing CPU Type Name property",
     .usage = {1, 1, "Should have attribute ISets"},
     .apply = defineCpuType},
    {.keyword = "MapCpu",
     .noName = "Missing CPU Instance Name property",
     .usage = {1, 1, "Should have attribute ToCpuType"},
     .apply = mapCpu},
    {.keyword = "Include", .usage = {1, 1, "Should have a single attribute FilePath"}},
};

}  // namespace

bool CPIPerClassParser::ReadFile(const std::string& name) {
  name_ = name;
  Place place{name, 0};
  std::istringstream in = kt::openText(name);
  for (std::string text; std::getline(in, text);) {
    ++place.number;
    try {
      readLine(text, place);
    } catch (const std::runtime_error& error) {
      report(error.what());
      report(place.errorText(text, "Line Contains Errors"));
      return false;
    }
  }
  if (!in.eof()) {  // the file is missing, or a folder
    report("ERROR [" + name + "] File could not be opened");
    return false;
  }
  const char* failure = "";
  try {
    database.ResolveMixes(including_ ? &including_->database : nullptr);
    failure = "Failed to sort or deal with ambiguity";
    database.FinaliseDatabase();
    return true;
  } catch (const std::runtime_error& error) {
    report(error.what());
    report(failure);
    return false;
  }
}

void CPIPerClassParser::readLine(std::string_view text, const Place& place) {
  const size_t start = text.find_first_not_of(kBlanks);
  if (start == text.npos || text[start] == '#') return;
  for (const Directive& directive : kDirectives) {
    if (!text.substr(start).starts_with(directive.keyword)) continue;
    Line line(place, text, start + directive.keyword.size());
    const std::string name = directive.noName ? line.takeName(directive.noName, directive.wrongLetters) : "";
    line.takeAttributes(directive.usage);
    return directive.apply ? directive.apply(line, name, database) : include(line);
  }
  throw std::runtime_error("");
}

void CPIPerClassParser::include(const Line& line) {
  const std::string wanted(kt::unquote(line.text("FilePath")));
  const char* const home = std::getenv("TQLIB_HOME");
  std::vector<std::filesystem::path> candidates{wanted};
  for (const std::filesystem::path& folder :
       {std::filesystem::path(name_).parent_path(), std::filesystem::path(home ? home : "")})
    if (!folder.empty()) candidates.push_back(folder / wanted);

  std::string tried;
  for (const std::filesystem::path& candidate : candidates) {
    std::error_code none;
    if (is_regular_file(candidate, none) && std::ifstream(candidate)) {
      if (isReading(candidate)) line.fail("The File \"" + wanted + "\" includes itself.");
      CPIPerClassParser included(this);
      if (!included.ReadFile(candidate)) throw std::runtime_error("");
      return database.MergeDatabase(included.database);
    }
    tried += "\tINFO: Tried to read \"" + candidate.string() + "\"\n";
  }
  std::string message =
      "The File \"" + wanted + "\" included in \"" + name_ + "\" could not be read.\n" + tried;
  if (!home || !*home)
    message +=
        "\n" + line.place().errorText(
                   "TQLIB_HOME enviroment variable not defined. Is the Include file path relative to it?");
  line.fail(message);
}

/// Whether this is the file that is being read, or one that includes it.
bool CPIPerClassParser::isReading(const std::filesystem::path& file) const {
  std::error_code none;
  return equivalent(file, name_, none) || (including_ && including_->isReading(file));
}

}  // namespace CPIPerClass
