// Files of lines "instance.parameter=value", each of which sets one parameter.
#pragma once

#include <functional>
#include <istream>
#include <string>

namespace scx {

/// Hands every assignment to `set`, which answers whether the parameter took the value. '#' begins a comment,
/// and quotes around a value keep what is inside them. Faults are reported with their line; false when there
/// was one.
bool readAssignments(std::istream& in, const std::string& fileName,
                     const std::function<bool(const std::string& name, const std::string& value)>& set);

}  // namespace scx
