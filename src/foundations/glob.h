// Shell-style patterns for names of instances and parameters.
#pragma once

#include <string_view>

namespace kt {

/// Whether the whole text matches the pattern. '*' matches any run of bytes, '?' any single byte, '[a-z]' a
/// byte of the set, '[!a-z]' any other byte, and '\' makes the next byte match itself. Throws a
/// std::runtime_error if matching reaches a set without an end, or a '\' at the end of the pattern.
bool GlobStyleMatch(std::string_view pattern, std::string_view text);

}  // namespace kt
