// Prints what target programs say through the debug interface.
#pragma once

#include <iostream>

#include "components/debug_interface.h"

namespace scx {

/// The engine's own listener on every component; it takes texts only.
class TargetConsole final : public eslapi::KUMOCallbackObj {
 public:
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<KUMOCallbackObj>(this, name, minRevision, actualRevision);
  }
  void doString(const char* text) override {
    if (text) std::cout << text << std::flush;
  }

  uint32_t appliOpen(const char*, const char*) override { return 0; }
  void appliInput(uint32_t, uint32_t, uint32_t*, char*) override {}
  void appliOutput(uint32_t, uint32_t, uint32_t*, const char*) override {}
  uint32_t appliClose(uint32_t) override { return 0; }
  void modeChange(uint32_t, uint32_t) override {}
  void reset(uint32_t) override {}
  void cycleTick() override {}
  void killInterface() override {}
  uint32_t bypass(uint32_t, const char*, uint32_t, char*) override { return 0; }
  uint32_t lookupSymbol(uint32_t, const char*, uint32_t, char*) override { return 0; }
  void refresh(uint32_t) override {}
};

}  // namespace scx
