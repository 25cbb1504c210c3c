// Configuration files: each line, "instance.parameter=value", sets one parameter.
#pragma once

#include <functional>
#include <istream>
#include <string>

namespace scx {

/// Calls `set` for each assignment. It must return whether the parameter accepted the value. A '#' starts a
/// comment, unless the value is in quotes. Quotes around a value are removed, but blanks inside them stay.
/// Reports each error with its line, and returns false if there was one.
bool readAssignments(std::istream& in, const std::string& fileName,
                     const std::function<bool(const std::string& name, const std::string& value)>& set);

}  // namespace scx
