// The wrappers for objects that are passed in debug calls: callback objects, through which the target calls
// debuggers, and disassemblers with their own callbacks.
#include "debug/kumo/call_log.h"
#include "foundations/text.h"

namespace kumo {

using namespace eslapi;

namespace {

class LoggedCallbacks final : public KUMOCallbackObj {
 public:
  LoggedCallbacks(CallRecorder& recorder, KUMOCallbackObj& debugger)
      : recorder_(recorder), debugger_(debugger) {}

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return log(
        {"KUMO.KUInterface.ObtainInterface", "KUMOCALLBACK_ObtainInterface"},
        [&] { return debugger_.ObtainInterface(ifName, minRev, actualRev); }, "ifName[in]", ifName,
        "minRev[in]", minRev, "actualRev[out]", actualRev);
  }
  uint32_t appliOpen(const char* fileName, const char* mode) override {
    return log(
        {"KUMOCallbackObj.appliOpen", "AppliOpen"}, [&] { return debugger_.appliOpen(fileName, mode); },
        "sFileName[in]", fileName, "mode[in]", mode);
  }
  void appliInput(uint32_t stream, uint32_t count, uint32_t* actual, char* buffer) override {
    uint32_t length = 0;
    log(
        {"KUMOCallbackObj.appliInput", "AppliInput"},
        [&] {
          debugger_.appliInput(stream, count, actual, buffer);
          if (actual && *actual <= count) length = *actual;
        },
        "streamId[in]", stream, "count[in]", count, "actualCount[out]", actual, "buffer[out]",
        Characters{buffer, &length});
  }
  void appliOutput(uint32_t stream, uint32_t count, uint32_t* actual, const char* buffer) override {
    log(
        {"KUMOCallbackObj.appliOutput", "AppliOutput"},
        [&] { debugger_.appliOutput(stream, count, actual, buffer); }, "streamId[in]", stream, "count[in]",
        count, "actualCount[out]", actual, "buffer[out]", Characters{buffer, &count});
  }
  uint32_t appliClose(uint32_t stream) override {
    return log(
        {"KUMOCallbackObj.appliClose", "AppliClose"}, [&] { return debugger_.appliClose(stream); },
        "streamID[in]", stream);
  }
  void doString(const char* text) override {
    log(
        {"KUMOCallbackObj.doString", "DoString"}, [&] { debugger_.doString(text); }, "stringArg[in]", text);
  }
  void modeChange(uint32_t newMode, uint32_t bptNumber) override {
    log(
        {"KUMOCallbackObj.modeChange", "ModeChange"}, [&] { debugger_.modeChange(newMode, bptNumber); },
        "newMode[in]", KUMOExecModeNumber_t(newMode), "bptNumber[in]", bptNumber);
  }
  void reset(uint32_t level) override {
    log(
        {"KUMOCallbackObj.reset", "Reset"}, [&] { debugger_.reset(level); }, "resetLevel[in]", level);
  }
  void cycleTick() override {
    log({"KUMOCallbackObj.cycleTick", "CycleTick"}, [&] { debugger_.cycleTick(); });
  }
  void killInterface() override {
    log({"KUMOCallbackObj.killInterface", "KillInterface"}, [&] { debugger_.killInterface(); });
  }
  uint32_t bypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                  char* response) override {
    return log(
        {"KUMOCallbackObj.bypass", "Bypass"},
        [&] { return debugger_.bypass(commandLength, command, maxResponseLength, response); },
        "commandLength[in]", commandLength, "command[in]", Characters{command, &commandLength},
        "maxResponseLength[in]", maxResponseLength, "response[out]",
        Characters{response, &maxResponseLength});
  }
  uint32_t lookupSymbol(uint32_t symbolLength, const char* symbol, uint32_t maxResponseLength,
                        char* response) override {
    return log(
        {"KUMOCallbackObj.lookupSymbol", "LookupSymbol"},
        [&] { return debugger_.lookupSymbol(symbolLength, symbol, maxResponseLength, response); },
        "symbolLength[in]", symbolLength, "symbol[in]", Characters{symbol, &symbolLength},
        "maxResponseLength[in]", maxResponseLength, "response[out]",
        Characters{response, &maxResponseLength});
  }
  void refresh(uint32_t reason) override {
    log(
        {"KUMOCallbackObj.refresh", "Refresh"}, [&] { debugger_.refresh(reason); }, "refreshReason[in]",
        reason);
  }

 private:
  template <class Call, class... Arguments>
  std::invoke_result_t<Call> log(const Method& method, Call call, const Arguments&... arguments) {
    return recorder_.log(method, nullptr, call, arguments...);
  }

  CallRecorder& recorder_;
  KUMOCallbackObj& debugger_;
};

// ---- Disassemblers

/// The name of a value, or a text with the value if it has no name.
std::string nameOf(uint32_t value, std::initializer_list<const char*> names, const char* unknown,
                   const char* end = "\n") {
  return value < names.size() ? names.begin()[value] : kt::formatText("%s%x%s", unknown, value, end);
}

std::string statusName(uint32_t status) {
  return nameOf(status,
                {"KUMO_DISASSEMBLER_STATUS_OK", "KUMO_DISASSEMBLER_STATUS_NO_INSTRUCTION",
                 "KUMO_DISASSEMBLER_STATUS_ILLEGAL_ADDRESS", "KUMO_DISASSEMBLER_STATUS_ERROR"},
                "Invalid disassembler status value: 0x");
}

/// Passes the results of one call on to its caller, so that no caller gets those of another.
class LoggedResults final : public KUMODisassemblerCB {
 public:
  LoggedResults(CallRecorder& recorder, const KUMODisassembler& disassembler, KUMODisassemblerCB& caller)
      : recorder_(recorder), disassembler_(disassembler), caller_(caller) {}

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return caller_.ObtainInterface(ifName, minRev, actualRev);
  }
  void ReceiveModeName(uint32_t mode, const char* name) override {
    recorder_.log(
        {"KUMODisassemblerCB.ReceiveModeName", "RecuieveModeName"}, &disassembler_,
        [&] { caller_.ReceiveModeName(mode, name); }, "mode[in]", mode, "modename[out]", name);
  }
  void ReceiveSourceReference(const KUMOAddress_t& address, const char* file, int32_t line) override {
    recorder_.log(
        {"KUMODisassemblerCB.ReceiveSourceReference", "RecieveSourceReference"}, &disassembler_,
        [&] { caller_.ReceiveSourceReference(address, file, line); }, "addr[in]", address, "sourceFile[out]",
        file, "sourceLine[in]", line);
  }
  void ReceiveDisassembly(const KUMOAddress_t& address, const char* opcodes, const char* text) override {
    const Method method{"KUMODisassemblerCB.ReceiveDisassembly", "RecieveDisassembly"};
    const auto call = [&] { caller_.ReceiveDisassembly(address, opcodes, text); };
    if (!recorder_.wants(method)) return call();
    recorder_.log(method, &disassembler_, call, "addr[in]", address, "opcodes[out]", opcodes,
                  "disassembly[out]", text);
  }

 private:
  CallRecorder& recorder_;
  const KUMODisassembler& disassembler_;
  KUMODisassemblerCB& caller_;
};

class LoggedDisassembler final : public KUMODisassembler {
 public:
  LoggedDisassembler(CallRecorder& recorder, KUMODisassembler& disassembler)
      : recorder_(recorder), disassembler_(disassembler) {}

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return log(
        {"KUMO.KUInterface.ObtainInterface", "KUMODISASSEMBLER_ObtainInterface"},
        [&] { return disassembler_.ObtainInterface(ifName, minRev, actualRev); }, "ifName", ifName, "minRev",
        minRev, "actualRev", actualRev);
  }
  uint32_t GetType() override {
    uint32_t type = 0;
    std::string name;
    log(
        {"KUMODisassembler.GetType", "GetType"},
        [&] {
          type = disassembler_.GetType();
          name = nameOf(type,
                        {"KUMO_DISASSEMBLER_TYPE_STANDARD", "KUMO_DISASSEMBLER_TYPE_STANDARD",
                         "KUMO_DISASSEMBLER_TYPE_SOURCELEVEL", "KUMO_DISASSEMBLER_TYPE_INTERPRETER"},
                        "Invalid disassembler type: 0x");
        },
        "return", name);
    return type;
  }
  uint32_t GetModeCount() override {
    return log({"KUMODisassembler.GetModeCount", "GetModeCount"},
               [&] { return disassembler_.GetModeCount(); });
  }
  void GetModeNames(KUMODisassemblerCB* callback) override {
    withResults(callback, [&](KUMODisassemblerCB* results) {
      log(
          {"KUMODisassembler.GetModeNames", "GetModeNames"}, [&] { disassembler_.GetModeNames(results); },
          "callback[out]", Pointer{&callback});
    });
  }
  uint32_t GetCurrentMode() override {
    return log({"KUMODisassembler.GetCurrentMode", "GetCurrentMode"},
               [&] { return disassembler_.GetCurrentMode(); });
  }
  KUMODisassemblerStatus GetSourceReferenceForAddress(KUMODisassemblerCB* callback,
                                                      const KUMOAddress_t& address) override {
    return withResults(callback, [&](KUMODisassemblerCB* results) {
      return logStatus(
          {"KUMODisassembler.GetSourceReferenceForAddress", "GetSourceReferenceForAddress"},
          [&] { return disassembler_.GetSourceReferenceForAddress(results, address); }, "callback[in]",
          Pointer{&callback}, "address[out]", address);
    });
  }
  KUMODisassemblerStatus GetAddressForSourceReference(const char* file, uint32_t line,
                                                      KUMOAddress_t& address) override {
    return logStatus(
        {"KUMODisassembler.GetAddressForSourceReference", "GetAddressForSourceReference"},
        [&] { return disassembler_.GetAddressForSourceReference(file, line, address); }, "sourceFile[in]",
        file, "sourceLine[in]", line, "address[out]", address);
  }
  KUMODisassemblerStatus GetDisassembly(KUMODisassemblerCB* callback, const KUMOAddress_t& address,
                                        KUMOAddress_t& next, uint32_t mode, uint32_t count) override {
    return withResults(callback, [&](KUMODisassemblerCB* results) {
      const Method method{"KUMODisassembler.GetDisassembly", "GetDisassembly"};
      const auto call = [&] { return disassembler_.GetDisassembly(results, address, next, mode, count); };
      if (!recorder_.wants(method)) return call();
      return logStatus(method, call, "callback[in]", Pointer{&callback}, "address[in]", address,
                       "nextAddr[out]", next, "mode[in]", mode, "desiredCount[in]", count);
    });
  }
  KUMODisassemblerStatus GetInstructionType(const KUMOAddress_t& address, uint32_t& type) override {
    std::string name;
    return logStatus(
        {"KUMODisassembler.GetInstructionType", "GetInstructionType"},
        [&] {
          const auto status = disassembler_.GetInstructionType(address, type);
          name = nameOf(
              type, {"KUMO_DISASSEMBLER_INSTRUCTION_TYPE_NOCALL", "KUMO_DISASSEMBLER_INSTRUCTION_TYPE_CALL"},
              "Invalid disassembler instruction type: 0x", "");
          return status;
        },
        "address[in]", address, "insn_type[out]", name);
  }

 private:
  template <class Call, class... Arguments>
  std::invoke_result_t<Call> log(const Method& method, Call call, const Arguments&... arguments) {
    return recorder_.log(method, &disassembler_, call, arguments...);
  }
  template <class Call, class... Arguments>
  KUMODisassemblerStatus logStatus(const Method& method, Call call, const Arguments&... arguments) {
    auto status = KUMO_DISASSEMBLER_STATUS_ERROR;
    std::string name;
    log(
        method,
        [&] {
          status = call();
          name = statusName(status);
        },
        arguments..., "return", name);
    return status;
  }
  template <class Call>
  std::invoke_result_t<Call, KUMODisassemblerCB*> withResults(KUMODisassemblerCB* caller, Call call) {
    if (!caller) return call(nullptr);
    LoggedResults results(recorder_, disassembler_, *caller);
    return call(&results);
  }

  CallRecorder& recorder_;
  KUMODisassembler& disassembler_;
};

/// Returns the wrapper of an object. Creates it if there is none yet.
template <class Wrapper, class Object>
Object* findOrMake(Object* object, std::map<Object*, Object*>& known,
                   std::vector<std::unique_ptr<KUInterface>>& all, CallRecorder& recorder) {
  if (!object) return nullptr;
  Object*& wrapper = known[object];
  if (!wrapper) {
    auto made = std::make_unique<Wrapper>(recorder, *object);
    wrapper = made.get();
    all.push_back(std::move(made));
  }
  return wrapper;
}

}  // namespace

KUMOCallbackObj* Wrappers::find(KUMOCallbackObj* callbacks) {
  const std::lock_guard lock(mutex_);
  return findOrMake<LoggedCallbacks>(callbacks, callbacks_, all_, recorder_);
}

/// The wrapper itself is kept, because the target may just be calling it.
KUMOCallbackObj* Wrappers::forget(KUMOCallbackObj* callbacks) {
  const std::lock_guard lock(mutex_);
  const auto wrapper = callbacks_.extract(callbacks);
  return wrapper ? wrapper.mapped() : nullptr;
}

KUMODisassembler* Wrappers::find(KUMODisassembler* disassembler) {
  const std::lock_guard lock(mutex_);
  return findOrMake<LoggedDisassembler>(disassembler, disassemblers_, all_, recorder_);
}

}  // namespace kumo
