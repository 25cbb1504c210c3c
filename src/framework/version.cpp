#include "framework/version.h"

#include <string_view>

namespace kt {
namespace {

constexpr std::string_view kBuildDate = __DATE__;  // "Jan  5 2030"

std::string rightsNotice() {
  return "Copyright (C) 2026-" + std::string(kBuildDate.substr(7)) + " the authors of this program.\n" +
         "All rights reserved.\n";
}

}  // namespace

std::string versionBanner() {
  return std::string("Lumetra [") + kProductVersion + " (" + std::string(kBuildDate) + ")]\n" +
         rightsNotice();
}

std::string validationBanner(const std::string& title) {
  return "Lumetra\n\n" + title + " " + kProductVersion + "  (" + std::string(kBuildDate) + ")\n" +
         rightsNotice() + "\n\n";
}

}  // namespace kt
