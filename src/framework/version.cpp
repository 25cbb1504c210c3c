#include "framework/version.h"

#include <string_view>

namespace kt {
namespace {

constexpr std::string_view kBuildDate = __DATE__;  // "Jan  5 2030"

/// A tool may write an extension of the version over it in the built program. Volatile, or the compiler would
/// read it once and for all.
const volatile char extensionField[] =
    "MARKER_____VEREXT_____PATCH_TOOL__DO_NOT_CHANGE!_____________________________________________________";
static_assert(sizeof extensionField == 102);

std::string versionExtension() {
  std::string text;
  for (const volatile char& next : extensionField) {  // which a tool may have filled to its last byte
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
