#include "components/view/debuggers.h"

#include <algorithm>
#include <string>

namespace kt {

using namespace eslapi;

KUMOReturn_t Debuggers::add(KUMOCallbackObj* debugger, const uint8_t* enable) {
  if (!debugger || !enable) return KUMO_STATUS_IllegalArgument;
  if (!enabled_.contains(debugger)) debuggers_.add(debugger);
  uint32_t& events = enabled_[debugger] = 0;
  for (uint32_t event = 0; event < KUMO_CB_Count; ++event) {
    if (enable[event]) events |= 1u << event;
  }
  return KUMO_STATUS_OK;
}

KUMOReturn_t Debuggers::remove(KUMOCallbackObj* debugger) {
  if (!debugger) return KUMO_STATUS_ArgNotSupported;
  enabled_.erase(debugger);
  return debuggers_.remove(debugger) ? KUMO_STATUS_OK : KUMO_STATUS_IllegalArgument;
}

bool Debuggers::anyFor(KUMOCallbackId event) const {
  return std::ranges::any_of(enabled_, [&](const auto& entry) { return entry.second >> event & 1; });
}

template <class Call>
bool Debuggers::untilDone(KUMOCallbackId event, Call call) {
  bool done = false;
  debuggers_.each([&](KUMOCallbackObj* debugger) {
    if (!done && enabled_[debugger] >> event & 1) done = call(*debugger);
  });
  return done;
}

template <class Call>
void Debuggers::tell(KUMOCallbackId event, Call call) {
  untilDone(event, [&](KUMOCallbackObj& debugger) {
    call(debugger);
    return false;
  });
}

uint32_t Debuggers::appliOpen(const char* sFileName, const char* mode) {
  uint32_t stream = kNone;
  if (!sFileName || !mode) return stream;
  untilDone(KUMO_CB_AppliOpen, [&](KUMOCallbackObj& debugger) {
    stream = debugger.appliOpen(sFileName, mode);
    return true;
  });
  return stream;
}

void Debuggers::appliInput(uint32_t streamId, uint32_t count, uint32_t* actualCount, char* buffer) {
  if (!actualCount || !buffer) return;
  untilDone(KUMO_CB_AppliInput, [&](KUMOCallbackObj& debugger) {
    debugger.appliInput(streamId, count, actualCount, buffer);
    return true;
  });
}

void Debuggers::appliOutput(uint32_t streamId, uint32_t count, uint32_t* actualCount, const char* buffer) {
  if ((streamId != 1 && streamId != 2) || !actualCount || !buffer) return;
  if (anyFor(KUMO_CB_AppliOutput)) {
    tell(KUMO_CB_AppliOutput,
         [&](auto& debugger) { debugger.appliOutput(streamId, count, actualCount, buffer); });
  } else if (anyFor(KUMO_CB_String)) {
    doString(std::string(buffer, count).c_str());
    *actualCount = count;
  }
}

uint32_t Debuggers::appliClose(uint32_t streamID) {
  uint32_t status = 0;
  untilDone(KUMO_CB_AppliClose, [&](KUMOCallbackObj& debugger) {
    status = debugger.appliClose(streamID);
    return true;
  });
  return status;
}

void Debuggers::doString(const char* stringArg) {
  if (stringArg) tell(KUMO_CB_String, [&](auto& debugger) { debugger.doString(stringArg); });
}

void Debuggers::modeChange(uint32_t newMode, uint32_t bptNumber) {
  tell(KUMO_CB_ModeChange, [&](auto& debugger) { debugger.modeChange(newMode, bptNumber); });
}

void Debuggers::reset(uint32_t resetLevel) {
  tell(KUMO_CB_Reset, [&](auto& debugger) { debugger.reset(resetLevel); });
}

void Debuggers::cycleTick() {
  tell(KUMO_CB_CycleTick, [](auto& debugger) { debugger.cycleTick(); });
}

void Debuggers::killInterface() {
  tell(KUMO_CB_KillInterface, [](auto& debugger) { debugger.killInterface(); });
}

uint32_t Debuggers::bypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                           char* response) {
  uint32_t status = 0;
  if (!command) return status;
  tell(KUMO_CB_Bypass, [&](KUMOCallbackObj& debugger) {
    if (uint32_t answer = debugger.bypass(commandLength, command, maxResponseLength, response))
      status = answer;
  });
  return status;
}

uint32_t Debuggers::lookupSymbol(uint32_t symbolLength, const char* symbol, uint32_t maxResponseLength,
                                 char* response) {
  uint32_t status = 1;
  if (!symbol) return status;
  untilDone(KUMO_CB_LookupSymbol, [&](KUMOCallbackObj& debugger) {
    status = debugger.lookupSymbol(symbolLength, symbol, maxResponseLength, response);
    return status == 0;
  });
  return status;
}

void Debuggers::refresh(uint32_t refreshReason) {
  tell(KUMO_CB_Refresh, [&](auto& debugger) { debugger.refresh(refreshReason); });
}

}  // namespace kt
