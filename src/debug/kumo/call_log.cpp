#include "debug/kumo/call_log.h"

#include <cstdlib>
#include <iostream>

#include "foundations/paths.h"

namespace kumo {

using namespace eslapi;

namespace {

/// The names in parameter files. Some differ from the names in the log, and from those of the methods.
constexpr const char* kMethodIds[] = {
    // of a debug view
    "KUMOGetParameters", "KUMOSetParameters", "KUMOXfaceGetFeature", "KUMOXfaceGetError",
    "KUMOXfaceAddCallback", "KUMOXfaceRemoveCallback", "KUMOXfaceBypass", "KUMOBptGetList", "KUMOBptSet",
    "KUMOBptClear", "KUMOBptConfigure", "KUMOExecGetModes", "KUMOExecGetResetLevels", "KUMOExecSetMode",
    "KUMOExecGetMode", "KUMOExecSingleStep", "KUMOExecReset", "KUMOExecContinue", "KUMOExecStop",
    "KUMOExecGetExeptions", "KUMOExecAssertException", "KUMOExecGetPipeStages", "KUMOExecGetPipeStageFields",
    "KUMOGetInstructionCount", "KUMOGetCycleCount", "KUMORegGetGroups", "KUMORegGetMap", "KUMORegGetCompound",
    "KUMORegWrite", "KUMORegRead", "KUMOGetPC", "KUMOGetPC_bool", "KUMOMemGetSpaces", "KUMOMemGetBlocks",
    "KUMOMemWrite", "KUMOMemRead", "KUMOMemGetOverlays", "KUMOGetCacheInfo", "KUMOCacheRead",
    "KUMOCacheWrite", "KUMOVirtualToPhysical", "KUMOPhysicalToVirtual", "KUMOGetDisassembler",
    "KUMO_ObtainInterface", "KUMOExecGetLoadedApplication", "KUMOGetParameterInfo", "KUMOGetParameterValues",
    "KUMO_GetTargetInfo", "KUMOBptRead", "KUMOExecLoadApplication", "KUMOExecUnloadApplication",
    "KUMOGetCommitedPCs",
    // of a disassembler
    "GetType", "GetModeCount", "GetModeNames", "GetCurrentMode", "GetDisassembly",
    "GetSourceReferenceForAddress", "GetAddressForSourceReference", "RecuieveModeName",
    "RecieveSourceReference", "RecieveDisassembly", "KUMODISASSEMBLER_ObtainInterface", "GetInstructionType",
    // of a callback object
    "AppliOpen", "AppliInput", "AppliOutput", "AppliClose", "ModeChange", "Reset", "CycleTick",
    "KillInterface", "Bypass", "LookupSymbol", "DoString", "Refresh", "KUMOCALLBACK_ObtainInterface"};

class CallLog final : public KUMO {
 public:
  CallLog(KUMO& target, const std::string& name, const LogFilter& filter)
      : target_(target), recorder_(name, filter) {}

  /// Other interfaces, such as traces and checkpoints, are returned without a wrapper.
  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    KUInterface* const found = log(
        {"KUMO.KUInterface.ObtainInterface", "KUMO_ObtainInterface"},
        [&] { return target_.ObtainInterface(ifName, minRev, actualRev); }, "ifName[in]", ifName,
        "minRev[in]", minRev, "actualRev[out]", actualRev);
    return ifName && std::string_view(ifName) == KUMO::name && minRev <= KUMO::revision ? this : found;
  }

  Status KUMOXfaceGetFeatures(KUMOTargetFeatures_t* features) override {
    return log(
        {"KUMOXfaceGetFeatures", "KUMOXfaceGetFeature"},
        [&] { return target_.KUMOXfaceGetFeatures(features); }, "features[out]", features);
  }
  Status KUMOXfaceGetError(uint32_t maxLength, uint32_t* actualLength, char* message) override {
    uint32_t length = 0;
    return log(
        "KUMOXfaceGetError",
        [&] {
          const Status status = target_.KUMOXfaceGetError(maxLength, actualLength, message);
          if (status == KUMO_STATUS_OK && actualLength) length = std::min(*actualLength, maxLength);
          return status;
        },
        "maxMessageLength[in]", maxLength, "actualMessageLength[out]", actualLength, "errorMessage[out]",
        Characters{message, &length});
  }
  Status KUMOXfaceAddCallback(KUMOCallbackObj* callback, const uint8_t* enable) override {
    return log(
        "KUMOXfaceAddCallback",
        [&] { return target_.KUMOXfaceAddCallback(wrappers_.find(callback), enable); }, "callback[in]",
        Pointer{&callback}, "enable[in]", Given{enable, KUMO_CB_Count, "bool_array", Show::Bool});
  }
  Status KUMOXfaceRemoveCallback(KUMOCallbackObj* callback) override {
    return log(
        "KUMOXfaceRemoveCallback",
        [&] { return target_.KUMOXfaceRemoveCallback(wrappers_.forget(callback)); }, "callback[in]",
        Pointer{&callback});
  }
  Status KUMOXfaceBypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                         char* response) override {
    return log(
        "KUMOXfaceBypass",
        [&] { return target_.KUMOXfaceBypass(commandLength, command, maxResponseLength, response); },
        "commandLength[in]", commandLength, "command[in]", Characters{command, &commandLength},
        "maxResponseLength[in]", maxResponseLength, "response[out]",
        Characters{response, &maxResponseLength});
  }
  Status KUMOGetTargetInfo(KUMOTargetInfo_t* info) override {
    return log(
        {"KUMOGetTargetInfo", "KUMO_GetTargetInfo"}, [&] { return target_.KUMOGetTargetInfo(info); },
        "targetInfo[out]", info);
  }

  Status KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                           KUMOParameterInfo_t* params) override {
    return log(
        "KUMOGetParameters", [&] { return target_.KUMOGetParameters(start, desired, actual, params); },
        "startIndex", start, "desiredNumOfParams", desired, "actualNumOfParams", actual, "params",
        Filled{params, desired, actual, "param"});
  }
  Status KUMOGetParameterInfo(const char* name, KUMOParameterInfo_t* param) override {
    return log(
        "KUMOGetParameterInfo", [&] { return target_.KUMOGetParameterInfo(name, param); },
        "parameterName[in]", name, "param[out]", param);
  }
  Status KUMOGetParameterValues(uint32_t count, uint32_t* actual, KUMOParameterValue_t* values) override {
    return log(
        "KUMOGetParameterValues", [&] { return target_.KUMOGetParameterValues(count, actual, values); },
        "parameterCount[in]", count, "actualNumOfParamsRead[out]", actual, "paramValuesOut[out]",
        Filled{values, count, actual, "parameterValue"});
  }
  Status KUMOSetParameters(uint32_t count, KUMOParameterValue_t* parameters,
                           KUMOFactoryErrorMessage_t* error) override {
    return log(
        "KUMOSetParameters", [&] { return target_.KUMOSetParameters(count, parameters, error); },
        "parameterCount[in]", count, "parameters", Given{parameters, count, "parameterValue"}, "error",
        error);
  }

  Status KUMOExecGetModes(uint32_t start, uint32_t desired, uint32_t* actual,
                          KUMOExecMode_t* modes) override {
    return log(
        "KUMOExecGetModes", [&] { return target_.KUMOExecGetModes(start, desired, actual, modes); },
        "startModeIndex[in]", start, "desiredNumOfModes[in]", desired, "actualNumOfModes[out]", actual,
        "execModes[out]", Filled{modes, desired, actual, "execMode"});
  }
  Status KUMOExecGetResetLevels(uint32_t start, uint32_t desired, uint32_t* actual,
                                KUMOResetLevel_t* levels) override {
    return log(
        "KUMOExecGetResetLevels",
        [&] { return target_.KUMOExecGetResetLevels(start, desired, actual, levels); },
        "startResetLevelIndex[in]", start, "desiredNumOfResetLevels[in]", desired,
        "actualNumOfResetLevels[out]", actual, "resetLevels[out]",
        Filled{levels, desired, actual, "resetLevel"});
  }
  Status KUMOExecSetMode(uint32_t mode) override {
    return log(
        "KUMOExecSetMode", [&] { return target_.KUMOExecSetMode(mode); }, "execMode[in]",
        KUMOExecModeNumber_t(mode));
  }
  Status KUMOExecGetMode(uint32_t* mode) override {
    auto seen = KUMO_EXECMODE_Stop;
    return log(
        "KUMOExecGetMode",
        [&] {
          const Status status = target_.KUMOExecGetMode(mode);
          if (mode) seen = KUMOExecModeNumber_t(*mode);
          return status;
        },
        "execMode[out]", seen);
  }
  Status KUMOExecSingleStep(uint32_t count, int8_t stepCycle, int8_t stepOver) override {
    return log(
        "KUMOExecSingleStep", [&] { return target_.KUMOExecSingleStep(count, stepCycle, stepOver); },
        "instructionCount[in]", count, "stepCycle[in]", stepCycle, "stepOver[in]", stepOver);
  }
  Status KUMOExecReset(uint32_t level) override {
    return log(
        "KUMOExecReset", [&] { return target_.KUMOExecReset(level); }, "resetLevel0[in]", level);
  }
  Status KUMOExecContinue() override {
    return log("KUMOExecContinue", [&] { return target_.KUMOExecContinue(); });
  }
  Status KUMOExecStop() override {
    return log("KUMOExecStop", [&] { return target_.KUMOExecStop(); });
  }
  Status KUMOExecGetExceptions(uint32_t start, uint32_t desired, uint32_t* actual,
                               KUMOException_t* exceptions) override {
    return log(
        {"KUMOExecGetExceptions", "KUMOExecGetExeptions"},
        [&] { return target_.KUMOExecGetExceptions(start, desired, actual, exceptions); },
        "startExceptionIndex[in]", start, "desiredNumOfExceptions[in]", desired, "actualNumOfExceptions[out]",
        actual, "exceptions[out]", Filled{exceptions, desired, actual, "exception"});
  }
  Status KUMOExecAssertException(uint32_t exception, KUMOExceptionAction_t action) override {
    return log(
        "KUMOExecAssertException", [&] { return target_.KUMOExecAssertException(exception, action); },
        "exception[in]", exception, "action[in]", action);
  }
  Status KUMOExecGetPipeStages(uint32_t start, uint32_t desired, uint32_t* actual,
                               KUMOPipeStage_t* stages) override {
    return log(
        "KUMOExecGetPipeStages",
        [&] { return target_.KUMOExecGetPipeStages(start, desired, actual, stages); },
        "startPipeStageIndex[in]", start, "desiredNumOfPipeStages[in]", desired, "actualNumOfPipeStages[out]",
        actual, "pipeStages[out]", Filled{stages, desired, actual, "pipeStage"});
  }
  Status KUMOExecGetPipeStageFields(uint32_t start, uint32_t desired, uint32_t* actual,
                                    KUMOPipeStageField_t* fields) override {
    return log(
        "KUMOExecGetPipeStageFields",
        [&] { return target_.KUMOExecGetPipeStageFields(start, desired, actual, fields); },
        "startPipeStageFieldIndex[in]", start, "desiredNumOfPipeStageFields[in]", desired,
        "actualNumOfPipeStageFields[out]", actual, "pipeStageFields[out]",
        Filled{fields, desired, actual, "pipeStageField"});
  }
  Status KUMOExecLoadApplication(const char* filename, bool loadData, bool verbose,
                                 const char* parameters) override {
    return log(
        "KUMOExecLoadApplication",
        [&] { return target_.KUMOExecLoadApplication(filename, loadData, verbose, parameters); },
        "filename[in]", filename, "loadData[in]", loadData, "verbose[in]", verbose, "parameters[in]",
        parameters);
  }
  Status KUMOExecUnloadApplication(const char* filename) override {
    return log(
        "KUMOExecUnloadApplication", [&] { return target_.KUMOExecUnloadApplication(filename); },
        "filename[in]", filename);
  }
  Status KUMOExecGetLoadedApplications(uint32_t start, uint32_t desired, uint32_t* actual, char* files,
                                       uint32_t fileLength, char* parameters,
                                       uint32_t parametersLength) override {
    return log(
        {"KUMOExecGetLoadedApplications", "KUMOExecGetLoadedApplication"},
        [&] {
          return target_.KUMOExecGetLoadedApplications(start, desired, actual, files, fileLength, parameters,
                                                       parametersLength);
        },
        "startIndex[in]", start, "desiredNumberOfApplications[in]", desired,
        "actualNumberOfApplicatiosReturneWriteut[out]", actual, "filenamesOut[out]",
        Characters{files, &fileLength}, "parametersOut[out]", Characters{parameters, &parametersLength},
        "parametersLength[in]", parametersLength);
  }
  Status KUMOGetInstructionCount(uint64_t& count) override {
    return log(
        "KUMOGetInstructionCount", [&] { return target_.KUMOGetInstructionCount(count); },
        "instructionCount[out]", &count);
  }
  Status KUMOGetCycleCount(uint64_t& count, bool systemCycles) override {
    return log(
        "KUMOGetCycleCount", [&] { return target_.KUMOGetCycleCount(count, systemCycles); },
        "cycleCount[out]", &count, "systemCycles[in]", systemCycles);
  }

  Status KUMORegGetGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                          KUMORegGroup_t* groups) override {
    return log(
        "KUMORegGetGroups", [&] { return target_.KUMORegGetGroups(start, desired, actual, groups); },
        "groupIndex[in]", start, "desiredNumOfRegGroups[in]", desired, "actualNumOfRegGroups[out]", actual,
        "reg[out]", Filled{groups, desired, actual, "regGroup"});
  }
  Status KUMORegGetMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                       KUMORegDesc_t* registers) override {
    return log(
        "KUMORegGetMap",
        [&] {
          const Status status = target_.KUMORegGetMap(group, start, desired, actual, registers);
          rememberNames(status, registers, desired, actual, recorder_.file.registers,
                        &KUMORegDesc_t::regNumber, &KUMORegDesc_t::name);
          return status;
        },
        "groupID[in]", group, "startRegisterIndex[in]", start, "desiredNumOfRegisters[in]", desired,
        "actualNumOfRegisters[out]", actual, "reg[out]", Filled{registers, desired, actual, "regInfo"});
  }
  Status KUMORegGetCompound(uint32_t reg, uint32_t start, uint32_t desired, uint32_t* actual,
                            uint32_t* components) override {
    return log(
        "KUMORegGetCompound",
        [&] { return target_.KUMORegGetCompound(reg, start, desired, actual, components); }, "reg[in]", reg,
        "componentIndex[in]", start, "desiredNumOfComponents[in]", desired, "actualNumOfcomponents[out]",
        actual, "components[out]", Filled{components, desired, actual, "value"});
  }
  Status KUMORegWrite(uint32_t count, KUMORegValue_t* values, uint32_t* written, bool sideEffects) override {
    return log(
        "KUMORegWrite", [&] { return target_.KUMORegWrite(count, values, written, sideEffects); },
        "regCount[in]", count, "reg[in/out]", Filled{values, count, written, "reg"}, "numOfRegsWritten[out]",
        written, "doSideEffects[in]", sideEffects);
  }
  Status KUMORegRead(uint32_t count, KUMORegValue_t* values, uint32_t* read, bool sideEffects) override {
    return log(
        "KUMORegRead", [&] { return target_.KUMORegRead(count, values, read, sideEffects); }, "regCount[in]",
        count, "reg[in/out]", Filled{values, count, read, "reg"}, "numRegsRead[out]", read,
        "doSideEffects[in]", sideEffects);
  }
  uint64_t KUMOGetPC(bool* isVirtual) override {
    return log(
        {"KUMOGetPC", "KUMOGetPC_bool"}, [&] { return target_.KUMOGetPC(isVirtual); }, "is_virtual[out]",
        isVirtual);
  }
  uint64_t KUMOGetPC() override {
    return log("KUMOGetPC", [&] { return target_.KUMOGetPC(); });
  }
  Status KUMOGetCommitedPCs(uint32_t start, uint32_t desired, uint32_t* actual, uint64_t* pcs) override {
    return log(
        {"KUMOCommitedPCs", "KUMOGetCommitedPCs"},
        [&] { return target_.KUMOGetCommitedPCs(start, desired, actual, pcs); }, "startIndex[in]", start,
        "desiredCount[in]", desired, "actualCount[out]", actual, "pcs[out]",
        Filled{pcs, desired, actual, "int"});
  }

  Status KUMOMemGetSpaces(uint32_t start, uint32_t desired, uint32_t* actual,
                          KUMOMemSpaceDesc_t* spaces) override {
    return log(
        "KUMOMemGetSpaces",
        [&] {
          const Status status = target_.KUMOMemGetSpaces(start, desired, actual, spaces);
          rememberNames(status, spaces, desired, actual, recorder_.file.memorySpaces,
                        &KUMOMemSpaceDesc_t::memSpaceId, &KUMOMemSpaceDesc_t::memSpaceName);
          return status;
        },
        "startMemSpaceIndex[in]", start, "desiredNumOfMemSpaces[in]", desired, "actualNumOfMemSpaces[out]",
        actual, "memSpaces[out]", Filled{spaces, desired, actual, "memSpaceInfo"});
  }
  Status KUMOMemGetBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                          KUMOMemBlockInfo_t* blocks) override {
    return log(
        "KUMOMemGetBlocks", [&] { return target_.KUMOMemGetBlocks(space, start, desired, actual, blocks); },
        "memorySpace[in]", space, "memBlockIndex[in]", start, "desiredNumOfMemBlocks[in]", desired,
        "actualNumOfMemBlocks[out]", actual, "memBlocks[out]",
        Filled{blocks, desired, actual, "memBlockInfo"});
  }
  Status KUMOMemWrite(const KUMOFullAddress_t& address, uint32_t units, uint32_t unitSize,
                      const uint8_t* data, uint32_t* written, bool sideEffects) override {
    return log(
        "KUMOMemWrite",
        [&] { return target_.KUMOMemWrite(address, units, unitSize, data, written, sideEffects); },
        "startAddress[in]", address, "unitsToWrite[in]", units, "unitSizeInBytes[in]", unitSize, "data[in]",
        Given{data, size_t{units} * unitSize, "value", Show::Hex}, "actualNumOfUnitsWritten[out]", written,
        "doSideEffects[in]", sideEffects);
  }
  Status KUMOMemRead(const KUMOFullAddress_t& address, uint32_t units, uint32_t unitSize, uint8_t* data,
                     uint32_t* read, bool sideEffects) override {
    return log(
        "KUMOMemRead", [&] { return target_.KUMOMemRead(address, units, unitSize, data, read, sideEffects); },
        "startAddress[in]", address, "unitsToRead[in]", units, "unitSizeInBytes[in]", unitSize, "data[out]",
        Filled{data, units, read, "value", unitSize}, "actualNumOfUnitsRead[out]", read, "doSideEffects[in]",
        sideEffects);
  }
  Status KUMOMemGetOverlays(uint32_t start, uint32_t desired, uint32_t* actual, uint32_t* overlays) override {
    return log(
        {"KUMOGetOverlays", "KUMOMemGetOverlays"},
        [&] { return target_.KUMOMemGetOverlays(start, desired, actual, overlays); },
        "activeOverlayIndex[in]", start, "desiredNumOfActiveOverlays[in]", desired,
        "actualNumOfActiveOverlays[out]", actual, "overlays[out]",
        Filled{overlays, desired, actual, "overlayId"});
  }

  Status KUMOBptGetList(uint32_t start, uint32_t desired, uint32_t* actual,
                        KUMOBptDescription_t* breakpoints) override {
    return log(
        "KUMOBptGetList", [&] { return target_.KUMOBptGetList(start, desired, actual, breakpoints); },
        "startIndex[in]", start, "desiredNumOfBpts[in]", desired, "actualNumOfBpts[out]", actual,
        "breakpoints[out]", Filled{breakpoints, desired, actual, "breakpoints"});
  }
  Status KUMOBptRead(uint32_t id, KUMOBptRequest_t* request) override {
    return log(
        "KUMOBptRead", [&] { return target_.KUMOBptRead(id, request); }, "breakpointId[in]", id,
        "requestOut[out]", request);
  }
  Status KUMOBptSet(KUMOBptRequest_t* request, uint32_t* breakpoint) override {
    return log(
        "KUMOBptSet", [&] { return target_.KUMOBptSet(request, breakpoint); }, "request[in]", request,
        "breakpoint[out]", breakpoint);
  }
  Status KUMOBptClear(uint32_t id) override {
    return log(
        "KUMOBptClear", [&] { return target_.KUMOBptClear(id); }, "breakpointId[in]", id);
  }
  Status KUMOBptConfigure(uint32_t id, KUMOBptConfigure_t configuration) override {
    return log(
        "KUMOBptConfigure", [&] { return target_.KUMOBptConfigure(id, configuration); }, "breakpointId[in]",
        id, "configuration[in]", configuration);
  }

  Status KUMOGetCacheInfo(uint32_t space, KUMOCacheInfo_t* info) override {
    return log(
        "KUMOGetCacheInfo",
        [&] {
          const Status status = target_.KUMOGetCacheInfo(space, info);
          const std::lock_guard lock(recorder_.mutex);
          if (status == KUMO_STATUS_OK && info) lineSizes_[space] = info->cacheLineSize;
          return status;
        },
        "memSpaceID[in]", space, "cacheInfo[out]", info);
  }
  Status KUMOCacheRead(const KUMOAddress_t& address, uint32_t lines, uint8_t* data, uint8_t* tags,
                       bool* dirty, bool* valid, uint32_t* read, bool sideEffects) override {
    const uint32_t lineSize = knownLineSize(address);
    return log(
        "KUMOCacheRead",
        [&] { return target_.KUMOCacheRead(address, lines, data, tags, dirty, valid, read, sideEffects); },
        "addr[in]", address, "linesToRead[in]", lines, "data[out]",
        CacheLines{data, lines, read, lineSize, "value"}, "tags[out]",
        CacheLines{tags, lines, read, lineSize ? 1u : 0, "value"}, "is_dirty[out]",
        CacheLines{dirty, lines, read, 1, "bool_array"}, "is_valid[out]",
        CacheLines{valid, lines, read, 1, "bool_array"}, "numLinesRead[out]", read, "doSideEffects[in]",
        sideEffects);
  }
  Status KUMOCacheWrite(const KUMOAddress_t& address, uint32_t lines, const uint8_t* data,
                        const uint8_t* tags, const bool* dirty, const bool* valid, uint32_t* written,
                        bool sideEffects) override {
    const uint32_t lineSize = knownLineSize(address);
    return log(
        "KUMOCacheWrite",
        [&] {
          return target_.KUMOCacheWrite(address, lines, data, tags, dirty, valid, written, sideEffects);
        },
        "addr[in]", address, "linesToWrite[in]", lines, "data[in]",
        CacheLines{data, lines, written, lineSize, "value"}, "tags[in]",
        CacheLines{tags, lines, written, lineSize ? 1u : 0, "value"}, "is_dirty[out]",
        CacheLines{dirty, lines, written, 1, "bool_array"}, "is_valid[out]",
        CacheLines{valid, lines, written, 1, "bool_array"}, "numLinesWritten[out]", written,
        "doSideEffects[in]", sideEffects);
  }

  /// Unlike other calls, this one isn't logged at all if its values aren't wanted.
  KUMODisassembler* KUMOGetDisassembler() override {
    KUMODisassembler* found = nullptr;
    const auto call = [&] { found = target_.KUMOGetDisassembler(); };
    if (recorder_.wants("KUMOGetDisassembler")) {
      log("KUMOGetDisassembler", call, "return", Pointer{&found});
    } else {
      call();
    }
    return wrappers_.find(found);
  }
  KUMOFullAddress_t KUMOVirtualToPhysical(const KUMOFullAddress_t& address) override {
    return log(
        {"KUMO.VirtualToPhysical", "KUMOVirtualToPhysical"},
        [&] { return target_.KUMOVirtualToPhysical(address); }, "vaddr[in]", address);
  }
  KUMOFullAddress_t KUMOPhysicalToVirtual(const KUMOFullAddress_t& address) override {
    return log(
        {"KUMO.PhysicalToVirtual", "KUMOPhysicalToVirtual"},
        [&] { return target_.KUMOPhysicalToVirtual(address); }, "paddr[in]", address);
  }

 private:
  template <class Call, class... Arguments>
  std::invoke_result_t<Call> log(const Method& method, Call call, const Arguments&... arguments) {
    return recorder_.log(method, nullptr, call, arguments...);
  }

  /// Remembers the names that belong to numbers.
  template <class Record, class Name>
  void rememberNames(Status status, const Record* records, uint32_t desired, const uint32_t* actual,
                     std::map<uint32_t, std::string>& names, uint32_t Record::*number, Name Record::*name) {
    if (status != KUMO_STATUS_OK || !records || !actual) return;
    const std::lock_guard lock(recorder_.mutex);
    for (uint32_t i = 0; i < std::min(desired, *actual); ++i)
      names[records[i].*number] = (records[i].*name).str();
  }

  uint32_t knownLineSize(const KUMOAddress_t& address) {
    const std::lock_guard lock(recorder_.mutex);
    const auto found = lineSizes_.find(address.spaceId);
    return found == lineSizes_.end() ? 0 : found->second;
  }

  KUMO& target_;
  CallRecorder recorder_;
  Wrappers wrappers_{recorder_};
  std::map<uint32_t, uint32_t> lineSizes_;  // of caches, by their memory spaces
};

}  // namespace

std::unique_ptr<KUMO> makeCallLog(KUMO& target, const std::string& name, const LogFilter& filter) {
  return std::make_unique<CallLog>(target, name, filter);
}

LogFilter::LogFilter(const std::string& parameterFile) {
  std::istringstream in = kt::openText(parameterFile);
  if (!in) std::cerr << "Unable to open parameter file \"" << parameterFile << "\"" << std::endl;
  for (std::string line; std::getline(in, line);) {
    const auto numberAfter = [&](std::string_view key, uint32_t& number) {
      const size_t place = line.find(key);
      if (place == line.npos) return false;
      number = static_cast<uint32_t>(std::atoi(line.c_str() + place + key.size()));
      return true;
    };
    if (line.empty() || line[0] == '#') continue;
    if (numberAfter("fromCallNo=", firstCall_) || numberAfter("toCallNo=", lastCall_) || line[0] == ' ')
      continue;
    if (std::ranges::find(kMethodIds, std::string_view(line)) != std::end(kMethodIds)) {
      leftOut_.insert(line);
    } else {
      std::cout << line << " does not represent a valid method identifier, unable to process the line."
                << std::endl;
    }
  }
}

/// If the last call is before the first one, the range has no end.
bool LogFilter::passes(const Method& method, uint32_t call) const {
  if (!leftOut_.empty() && leftOut_.contains(method.id)) return false;
  return firstCall_ == lastCall_ || (call >= firstCall_ && (firstCall_ > lastCall_ || call <= lastCall_));
}

}  // namespace kumo
