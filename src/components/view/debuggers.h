// The debuggers that listen to a component.
#pragma once

#include <map>

#include "components/view/interface.h"
#include "foundations/listeners.h"

namespace kt {

/// All debuggers, combined into one. It gets the component's events on the simulation thread, and passes each
/// event on to the debuggers that have enabled it, in the order in which they were added.
class Debuggers final : public eslapi::KUMOCallbackObj {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// `enable` has a flag for each KUMOCallbackId. Adding a debugger again only changes its flags.
  Status add(KUMOCallbackObj* debugger, const uint8_t* enable);
  Status remove(KUMOCallbackObj* debugger);
  bool anyFor(eslapi::KUMOCallbackId event) const;

  /// Opens a file at the first debugger that has enabled this event; 0xFFFFFFFF if there is none.
  uint32_t appliOpen(const char* sFileName, const char* mode) override;
  void appliInput(uint32_t streamId, uint32_t count, uint32_t* actualCount, char* buffer) override;
  /// The target's standard output (1) and error (2). If no debugger has a console, they get it as messages.
  void appliOutput(uint32_t streamId, uint32_t count, uint32_t* actualCount, const char* buffer) override;
  uint32_t appliClose(uint32_t streamID) override;
  void doString(const char* stringArg) override;
  void modeChange(uint32_t newMode, uint32_t bptNumber) override;
  void reset(uint32_t resetLevel) override;
  void cycleTick() override;
  void killInterface() override;
  uint32_t bypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                  char* response) override;
  uint32_t lookupSymbol(uint32_t symbolLength, const char* symbol, uint32_t maxResponseLength,
                        char* response) override;
  void refresh(uint32_t refreshReason) override;

 private:
  /// Calls the debuggers that have enabled the event, in order, until `call` returns true.
  template <class Call>
  bool untilDone(eslapi::KUMOCallbackId event, Call call);
  template <class Call>
  void tell(eslapi::KUMOCallbackId event, Call call);

  Listeners<KUMOCallbackObj*> debuggers_;
  std::map<KUMOCallbackObj*, uint32_t> enabled_;  // a bit for each event
};

}  // namespace kt
