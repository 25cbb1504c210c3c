// The product's version and the banners that name it.
#pragma once

#include <string>

namespace kt {

inline constexpr const char* kProductVersion = "11.14.24";

/// Three lines: product family, version and build date, and the copyright notice.
std::string versionBanner();
/// The banner of a platform that is run for validation.
std::string validationBanner(const std::string& title);

}  // namespace kt
