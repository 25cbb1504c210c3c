#include "foundations/version.h"

#include <string_view>

namespace kt {
namespace {

constexpr std::string_view kBuildDate = __DATE__;  // "Jan  5 2030"

/// In the built program, a tool may replace this text with an extension of the version. It is volatile,
/// because the compiler would otherwise assume that it never changes.
const volatile char extensionField[] =
    "MARKER_____VEREXT_____PATCH_TOOL__DO_NOT_CHANGE!_____________________________________________________";
static_assert(sizeof extensionField == 102);

std::string versionExtension() {
  std::string text;
  for (const volatile char& next : extensionField) {  // a tool may have left no zero at the end
    if (!next) break;
    text += next;
  }
  return text.starts_with("MARKER") ? "" : text;
}

std::string rightsNotice() {
  return "Copyright (C) 2000-" + std::string(kBuildDate.substr(7)) + " the authors of this program.\n" +
         "All rights reserved.\n";
}

}  // namespace

std::string versionBanner() {
  return std::string("Lumetra [") + kProductVersion + " (" + std::string(kBuildDate) + ")]\n" +
         rightsNotice();
}

std::string validationBanner(const std::string& title) {
  const std::string extension = versionExtension();
  return "Lumetra\n\n" + title + " " + kProductVersion + (extension.empty() ? "" : " " + extension) + "  (" +
         std::string(kBuildDate) + ")\n" + rightsNotice() + "\n\n";
}

}  // namespace kt
