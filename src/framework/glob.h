// Shell-style patterns for names of instances and parameters.
#pragma once

#include <string_view>

namespace kt {

/// Whether the whole text matches the pattern: '*' for any run of bytes, '?' for one, '[a-z]' and '[!a-z]'
/// for one of a set, '\' before a byte that stands for itself. Throws std::runtime_error when matching meets
/// a set without its end or a '\' at the end of the pattern.
bool GlobStyleMatch(std::string_view pattern, std::string_view text);

}  // namespace kt
