// The interface through which debuggers, scripts and the engine see and control one component, and the
// interfaces that travel through it: the debugger's callbacks and the target's disassembler.
#pragma once

#include <array>
#include <initializer_list>

#include "components/view/records.h"
#include "framework/interfaces.h"

namespace eslapi {

/// The events that a debugger can switch on when it registers its callback object, by index.
enum KUMOCallbackId : uint32_t {
  KUMO_CB_AppliOpen,
  KUMO_CB_AppliInput,
  KUMO_CB_AppliOutput,
  KUMO_CB_AppliClose,
  KUMO_CB_String,
  KUMO_CB_ModeChange,
  KUMO_CB_Reset,
  KUMO_CB_CycleTick,
  KUMO_CB_KillInterface,
  KUMO_CB_Bypass,
  KUMO_CB_LookupSymbol,
  KUMO_CB_DisasmNotifyModeChange,
  KUMO_CB_DisasmNotifyFileChange,
  KUMO_CB_Refresh,
  KUMO_CB_ProfileResourceAccess,
  KUMO_CB_ProfileRegisterHazard,
  KUMO_CB_Count
};

/// A flag for each event, which says whether a debugger wants it.
using KUMOCallbackFlags = std::array<uint8_t, KUMO_CB_Count>;
constexpr KUMOCallbackFlags only(std::initializer_list<KUMOCallbackId> events) {
  KUMOCallbackFlags flags{};
  for (const KUMOCallbackId event : events) flags[event] = true;
  return flags;
}

/// What a target reports to a debugger, or asks of it. Texts and buffers are only valid during the call. The
/// functions mustn't throw. Remove the object from its targets before you destroy it.
class KUMOCallbackObj : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOCallbackObj2";
  static constexpr uint32_t revision = 0;

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return answerAs<KUMOCallbackObj>(this, ifName, minRev, actualRev);
  }

  virtual uint32_t appliOpen(const char* /*sFileName*/, const char* /*mode*/) { return 0; }
  virtual void appliInput(uint32_t /*streamId*/, uint32_t /*count*/, uint32_t* /*actualCount*/,
                          char* /*buffer*/) {}
  virtual void appliOutput(uint32_t /*streamId*/, uint32_t /*count*/, uint32_t* /*actualCount*/,
                           const char* /*buffer*/) {}
  virtual uint32_t appliClose(uint32_t /*streamID*/) { return 0; }
  virtual void doString(const char* /*stringArg*/) {}
  virtual void modeChange(uint32_t /*newMode*/, uint32_t /*bptNumber*/) {}
  virtual void reset(uint32_t /*resetLevel*/) {}
  virtual void cycleTick() {}
  virtual void killInterface() {}
  virtual uint32_t bypass(uint32_t /*commandLength*/, const char* /*command*/, uint32_t /*maxResponseLength*/,
                          char* /*response*/) {
    return 0;
  }
  virtual uint32_t lookupSymbol(uint32_t /*symbolLength*/, const char* /*symbol*/,
                                uint32_t /*maxResponseLength*/, char* /*response*/) {
    return 0;
  }
  virtual void refresh(uint32_t /*refreshReason*/) {}
};

/// A profiler's record of registers that were used too early. Its content depends on the model.
using KUMORegisterHazard_t = std::array<uint8_t, 2064>;

/// What a target with a profiler also reports.
class KUMOProfilingCallbacks : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMOProfilingCallbacks2";
  static constexpr uint32_t revision = 0;
  virtual void profileResourceAccess(const char* resource, uint32_t value) = 0;
  virtual void profileRegisterHazard(const KUMORegisterHazard_t& hazard) = 0;
};

enum KUMODisassemblerStatus : uint32_t {
  KUMO_DISASSEMBLER_STATUS_OK,
  KUMO_DISASSEMBLER_STATUS_NO_INSTRUCTION,
  KUMO_DISASSEMBLER_STATUS_ILLEGAL_ADDRESS,
  KUMO_DISASSEMBLER_STATUS_ERROR,
};

/// Receives a disassembler's results, one call for each.
class KUMODisassemblerCB : public KUInterface {
 public:
  virtual void ReceiveModeName(uint32_t mode, const char* modename) = 0;
  virtual void ReceiveSourceReference(const KUMOAddress_t& addr, const char* sourceFile,
                                      int32_t sourceLine) = 0;
  virtual void ReceiveDisassembly(const KUMOAddress_t& addr, const char* opcodes,
                                  const char* disassembly) = 0;
};

class KUMODisassembler : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMODisassembler2";
  static constexpr uint32_t revision = 0;

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return answerAs<KUMODisassembler>(this, ifName, minRev, actualRev);
  }
  virtual uint32_t GetType() = 0;  // 1 standard, 2 source level, 3 interpreter
  virtual uint32_t GetModeCount() = 0;
  virtual void GetModeNames(KUMODisassemblerCB* callback) = 0;
  virtual uint32_t GetCurrentMode() = 0;
  virtual KUMODisassemblerStatus GetSourceReferenceForAddress(KUMODisassemblerCB* callback,
                                                              const KUMOAddress_t& address) = 0;
  virtual KUMODisassemblerStatus GetAddressForSourceReference(const char* sourceFile, uint32_t sourceLine,
                                                              KUMOAddress_t& address) = 0;
  /// At most `desiredCount` lines from `address` on; `nextAddr` becomes the address after the last.
  virtual KUMODisassemblerStatus GetDisassembly(KUMODisassemblerCB* callback, const KUMOAddress_t& address,
                                                KUMOAddress_t& nextAddr, uint32_t mode,
                                                uint32_t desiredCount) = 0;
  /// `insn_type` becomes 1 for a call, else 0.
  virtual KUMODisassemblerStatus GetInstructionType(const KUMOAddress_t& address, uint32_t& insn_type) = 0;
};

/// Returns a page of a list: `write(i, record)` fills the record for the i-th of `count` entries.
template <class Record, class Write>
KUMOReturn_t copyPage(size_t count, uint32_t start, uint32_t desired, uint32_t* actual, Record* records,
                      Write write) {
  if (!actual || !records) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  for (size_t i = start; i < count && *actual < desired; ++i) write(i, records[(*actual)++]);
  return KUMO_STATUS_OK;
}
template <class Record, class List>
KUMOReturn_t copyPage(const List& list, uint32_t start, uint32_t desired, uint32_t* actual, Record* records) {
  return copyPage(std::size(list), start, desired, actual, records,
                  [&](size_t i, Record& out) { out = list[i]; });
}

/// The debug view of one component. Lists are read in pages: a call takes the start index and the desired
/// number of records, and returns the actual number. A view only supports what it overrides.
class KUMO : public KUInterface {
 public:
  static constexpr const char* name = "eslapi.KUMO2";
  static constexpr uint32_t revision = 0;
  using Status = KUMOReturn_t;

  KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return answerAs<KUMO>(this, ifName, minRev, actualRev);
  }

  virtual Status KUMOXfaceGetFeatures(KUMOTargetFeatures_t* /*features*/) { return unsupported; }
  /// The text of the last failure. The actual length includes the terminating zero.
  virtual Status KUMOXfaceGetError(uint32_t /*maxMessageLength*/, uint32_t* /*actualMessageLength*/,
                                   char* /*errorMessage*/) {
    return unsupported;
  }
  /// `enable` has one flag for each KUMOCallbackId.
  virtual Status KUMOXfaceAddCallback(KUMOCallbackObj* /*callback*/, const uint8_t* /*enable*/) {
    return unsupported;
  }
  virtual Status KUMOXfaceRemoveCallback(KUMOCallbackObj* /*callback*/) { return unsupported; }
  /// A command in free text.
  virtual Status KUMOXfaceBypass(uint32_t /*commandLength*/, const char* /*command*/,
                                 uint32_t /*maxResponseLength*/, char* /*response*/) {
    return unsupported;
  }
  virtual Status KUMOGetTargetInfo(KUMOTargetInfo_t* /*targetInfo*/) { return unsupported; }

  virtual Status KUMOGetParameters(uint32_t /*startIndex*/, uint32_t /*desiredNumOfParams*/,
                                   uint32_t* /*actualNumOfParams*/, KUMOParameterInfo_t* /*params*/) {
    return unsupported;
  }
  virtual Status KUMOGetParameterInfo(const char* /*parameterName*/, KUMOParameterInfo_t* /*param*/) {
    return unsupported;
  }
  /// The ids in `paramValuesOut` say which values to read.
  virtual Status KUMOGetParameterValues(uint32_t /*parameterCount*/, uint32_t* /*actualNumOfParamsRead*/,
                                        KUMOParameterValue_t* /*paramValuesOut*/) {
    return unsupported;
  }
  virtual Status KUMOSetParameters(uint32_t /*parameterCount*/, KUMOParameterValue_t* /*parameters*/,
                                   KUMOFactoryErrorMessage_t* /*error*/) {
    return unsupported;
  }

  virtual Status KUMOExecGetModes(uint32_t /*startModeIndex*/, uint32_t /*desiredNumOfModes*/,
                                  uint32_t* /*actualNumOfModes*/, KUMOExecMode_t* /*execModes*/) {
    return unsupported;
  }
  virtual Status KUMOExecGetResetLevels(uint32_t /*startResetLevelIndex*/,
                                        uint32_t /*desiredNumOfResetLevels*/,
                                        uint32_t* /*actualNumOfResetLevels*/,
                                        KUMOResetLevel_t* /*resetLevels*/) {
    return unsupported;
  }
  virtual Status KUMOExecSetMode(uint32_t /*execMode*/) { return unsupported; }
  virtual Status KUMOExecGetMode(uint32_t* /*execMode*/) { return unsupported; }
  virtual Status KUMOExecSingleStep(uint32_t /*instructionCount*/, int8_t /*stepCycle*/,
                                    int8_t /*stepOver*/) {
    return unsupported;
  }
  virtual Status KUMOExecReset(uint32_t /*resetLevel*/) { return unsupported; }
  virtual Status KUMOExecContinue() { return unsupported; }
  virtual Status KUMOExecStop() { return unsupported; }
  virtual Status KUMOExecGetExceptions(uint32_t /*startExceptionIndex*/, uint32_t /*desiredNumOfExceptions*/,
                                       uint32_t* /*actualNumOfExceptions*/, KUMOException_t* /*exceptions*/) {
    return unsupported;
  }
  virtual Status KUMOExecAssertException(uint32_t /*exception*/, KUMOExceptionAction_t /*action*/) {
    return unsupported;
  }
  virtual Status KUMOExecGetPipeStages(uint32_t /*startPipeStageIndex*/, uint32_t /*desiredNumOfPipeStages*/,
                                       uint32_t* /*actualNumOfPipeStages*/, KUMOPipeStage_t* /*pipeStages*/) {
    return unsupported;
  }
  virtual Status KUMOExecGetPipeStageFields(uint32_t /*startPipeStageFieldIndex*/,
                                            uint32_t /*desiredNumOfPipeStageFields*/,
                                            uint32_t* /*actualNumOfPipeStageFields*/,
                                            KUMOPipeStageField_t* /*pipeStageFields*/) {
    return unsupported;
  }
  virtual Status KUMOExecLoadApplication(const char* /*filename*/, bool /*loadData*/, bool /*verbose*/,
                                         const char* /*parameters*/) {
    return unsupported;
  }
  virtual Status KUMOExecUnloadApplication(const char* /*filename*/) { return unsupported; }
  /// Each application has a slot of `filenameLength` and one of `parametersLength` bytes.
  virtual Status KUMOExecGetLoadedApplications(uint32_t /*startIndex*/,
                                               uint32_t /*desiredNumberOfApplications*/,
                                               uint32_t* /*actualNumberOfApplications*/,
                                               char* /*filenamesOut*/, uint32_t /*filenameLength*/,
                                               char* /*parametersOut*/, uint32_t /*parametersLength*/) {
    return unsupported;
  }
  virtual Status KUMOGetInstructionCount(uint64_t& /*instructionCount*/) { return unsupported; }
  virtual Status KUMOGetCycleCount(uint64_t& /*cycleCount*/, bool /*systemCycles*/) { return unsupported; }

  virtual Status KUMORegGetGroups(uint32_t /*groupIndex*/, uint32_t /*desiredNumOfRegGroups*/,
                                  uint32_t* /*actualNumOfRegGroups*/, KUMORegGroup_t* /*reg*/) {
    return unsupported;
  }
  /// The group `kNone` stands for all groups.
  virtual Status KUMORegGetMap(uint32_t /*groupID*/, uint32_t /*startRegisterIndex*/,
                               uint32_t /*desiredNumOfRegisters*/, uint32_t* /*actualNumOfRegisters*/,
                               KUMORegDesc_t* /*reg*/) {
    return unsupported;
  }
  virtual Status KUMORegGetCompound(uint32_t /*reg*/, uint32_t /*componentIndex*/,
                                    uint32_t /*desiredNumOfComponents*/, uint32_t* /*actualNumOfcomponents*/,
                                    uint32_t* /*components*/) {
    return unsupported;
  }
  virtual Status KUMORegWrite(uint32_t /*regCount*/, KUMORegValue_t* /*reg*/, uint32_t* /*numOfRegsWritten*/,
                              bool /*doSideEffects*/) {
    return unsupported;
  }
  virtual Status KUMORegRead(uint32_t /*regCount*/, KUMORegValue_t* /*reg*/, uint32_t* /*numRegsRead*/,
                             bool /*doSideEffects*/) {
    return unsupported;
  }
  virtual uint64_t KUMOGetPC(bool* is_virtual) {
    if (is_virtual) *is_virtual = true;
    return KUMOGetPC();
  }
  virtual uint64_t KUMOGetPC() { return 0; }
  virtual Status KUMOGetCommitedPCs(uint32_t /*startIndex*/, uint32_t /*desiredCount*/,
                                    uint32_t* /*actualCount*/, uint64_t* /*pcs*/) {
    return unsupported;
  }

  virtual Status KUMOMemGetSpaces(uint32_t /*startMemSpaceIndex*/, uint32_t /*desiredNumOfMemSpaces*/,
                                  uint32_t* /*actualNumOfMemSpaces*/, KUMOMemSpaceDesc_t* /*memSpaces*/) {
    return unsupported;
  }
  virtual Status KUMOMemGetBlocks(uint32_t /*memorySpace*/, uint32_t /*memBlockIndex*/,
                                  uint32_t /*desiredNumOfMemBlocks*/, uint32_t* /*actualNumOfMemBlocks*/,
                                  KUMOMemBlockInfo_t* /*memBlocks*/) {
    return unsupported;
  }
  virtual Status KUMOMemWrite(const KUMOFullAddress_t& /*startAddress*/, uint32_t /*unitsToWrite*/,
                              uint32_t /*unitSizeInBytes*/, const uint8_t* /*data*/,
                              uint32_t* /*actualNumOfUnitsWritten*/, bool /*doSideEffects*/) {
    return unsupported;
  }
  virtual Status KUMOMemRead(const KUMOFullAddress_t& /*startAddress*/, uint32_t /*unitsToRead*/,
                             uint32_t /*unitSizeInBytes*/, uint8_t* /*data*/,
                             uint32_t* /*actualNumOfUnitsRead*/, bool /*doSideEffects*/) {
    return unsupported;
  }
  virtual Status KUMOMemGetOverlays(uint32_t /*activeOverlayIndex*/, uint32_t /*desiredNumOfActiveOverlays*/,
                                    uint32_t* /*actualNumOfActiveOverlays*/, uint32_t* /*overlays*/) {
    return unsupported;
  }

  virtual Status KUMOBptGetList(uint32_t /*startIndex*/, uint32_t /*desiredNumOfBpts*/,
                                uint32_t* /*actualNumOfBpts*/, KUMOBptDescription_t* /*breakpoints*/) {
    return unsupported;
  }
  virtual Status KUMOBptRead(uint32_t /*breakpointId*/, KUMOBptRequest_t* /*requestOut*/) {
    return unsupported;
  }
  virtual Status KUMOBptSet(KUMOBptRequest_t* /*request*/, uint32_t* /*breakpoint*/) { return unsupported; }
  virtual Status KUMOBptClear(uint32_t /*breakpointId*/) { return unsupported; }
  virtual Status KUMOBptConfigure(uint32_t /*breakpointId*/, KUMOBptConfigure_t /*configuration*/) {
    return unsupported;
  }

  virtual Status KUMOGetCacheInfo(uint32_t /*memSpaceID*/, KUMOCacheInfo_t* /*cacheInfo*/) {
    return unsupported;
  }
  /// For each line, one byte of `tags`, `is_dirty` and `is_valid`.
  virtual Status KUMOCacheRead(const KUMOAddress_t& /*addr*/, uint32_t /*linesToRead*/, uint8_t* /*data*/,
                               uint8_t* /*tags*/, bool* /*is_dirty*/, bool* /*is_valid*/,
                               uint32_t* /*numLinesRead*/, bool /*doSideEffects*/) {
    return unsupported;
  }
  virtual Status KUMOCacheWrite(const KUMOAddress_t& /*addr*/, uint32_t /*linesToWrite*/,
                                const uint8_t* /*data*/, const uint8_t* /*tags*/, const bool* /*is_dirty*/,
                                const bool* /*is_valid*/, uint32_t* /*numLinesWritten*/,
                                bool /*doSideEffects*/) {
    return unsupported;
  }

  virtual KUMODisassembler* KUMOGetDisassembler() { return nullptr; }
  virtual KUMOFullAddress_t KUMOVirtualToPhysical(const KUMOFullAddress_t& vaddr) { return vaddr; }
  virtual KUMOFullAddress_t KUMOPhysicalToVirtual(const KUMOFullAddress_t& paddr) { return paddr; }

 private:
  static constexpr Status unsupported = KUMO_STATUS_CmdNotSupported;
};

}  // namespace eslapi
