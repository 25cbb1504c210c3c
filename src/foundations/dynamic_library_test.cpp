#include "foundations/dynamic_library.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "foundations/paths.h"

namespace kt {
namespace {

TEST(DynamicLibrary, FindsSymbolsBesideTheModule) {
  std::string errors;
  const auto address = reinterpret_cast<const void*>(&programPath);  // in the library next to the program
  const auto library = DynamicLibrary::loadBesideModule(address, "libkalu2base.dll", errors);
  ASSERT_TRUE(library) << errors;
  EXPECT_TRUE(library.getSymbol<void>("_ZTIN2kt4NodeE"));
  EXPECT_FALSE(library.getSymbol<void>("noSuchFunction"));
}

TEST(DynamicLibrary, SaysWhereItLooked) {
  std::string errors;
  EXPECT_FALSE(DynamicLibrary::loadBesideModule(nullptr, "nothing.dll", errors));
  EXPECT_EQ(std::ranges::count(errors, '\n'), 3);
  EXPECT_NE(errors.find(programPath().parent_path() / "nothing.so"), std::string::npos) << errors;
  EXPECT_FALSE(DynamicLibrary::load("", errors));
}

}  // namespace
}  // namespace kt
