// The debuggers that listen to a component.
#pragma once

#include <map>

#include "components/view/interface.h"
#include "framework/listeners.h"

namespace kt {

/// All debuggers as if they were one. It hears of the component's events on the simulation thread and passes
/// each one on to those who asked for it, in the order in which they came.
class Debuggers final : public eslapi::KUMOCallbackObj {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// `enable` has a flag for each KUMOCallbackId. One who is there already only changes them.
  Status add(KUMOCallbackObj* debugger, const uint8_t* enable);
  Status remove(KUMOCallbackObj* debugger);
  bool anyFor(eslapi::KUMOCallbackId event) const;

  /// Files are the affair of the first debugger that takes them; 0xFFFFFFFF when nobody does.
  uint32_t appliOpen(const char* sFileName, const char* mode) override;
  void appliInput(uint32_t streamId, uint32_t count, uint32_t* actualCount, char* buffer) override;
  /// The target's standard output (1) and error (2). Debuggers without a console get it as messages.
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
  /// Calls those who asked for the event, in order, until `call` answers true.
  template <class Call>
  bool untilDone(eslapi::KUMOCallbackId event, Call call);
  template <class Call>
  void tell(eslapi::KUMOCallbackId event, Call call);

  Listeners<KUMOCallbackObj*> debuggers_;
  std::map<KUMOCallbackObj*, uint32_t> enabled_;  // a bit for each event
};

}  // namespace kt
