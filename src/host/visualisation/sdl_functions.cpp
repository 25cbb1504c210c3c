#include "host/visualisation/sdl_functions.h"

#include <cstdio>

namespace {

kt::DynamicLibrary load() {
  std::string errors;
  auto library =
      kt::DynamicLibrary::loadBesideModule(reinterpret_cast<const void*>(&load), "libSDL2-2.0.so.0", errors);
  std::fputs(errors.c_str(), stderr);
  library.keep();  // newer versions leave memory behind when they are unloaded
  return library;
}

}  // namespace

SDLFunctions::SDLFunctions() : library_(load()) {}

void* SDLFunctions::resolveEntry(const char* name) {
  void* const entry = reinterpret_cast<void*>(library_.getSymbol<void()>(name));
  if (entry) return entry;
  if (library_) std::fprintf(stderr, "##########----- Could not resolve symbol '%s'\n", name);
  std::fprintf(stderr, "##########----- Error loading sdl function %s()\n", name);
  complete_ = false;
  return nullptr;
}
