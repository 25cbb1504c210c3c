// The debug view that every component has: through it debuggers, scripts and the engine see its registers,
// memory, parameters and breakpoints, and run, stop and reset the simulation.
//
//   kt::KUMOBase view("cpu0", context->getSimulationEngine());
//   view.AddRegister({.name = "R0", .access = &registers[0]});
//   view.AddRegister({.name = "MODE", .bits = 2, .access = {[&] { return mode(); }, setMode}});
#pragma once

#include <algorithm>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "components/view/execution_control.h"
#include "components/view/interface.h"
#include "framework/listeners.h"
#include "framework/tasks.h"
#include "trace/component_trace.h"

namespace kt {

class Component;

/// How a value is read and written: a variable, or two functions. A value travels as its bytes: a text's
/// characters, or a number's bytes, least significant first.
struct DebugAccess {
  DebugAccess() = default;
  template <class T>
  DebugAccess(T* variable)
      : DebugAccess([variable] { return *variable; }, [variable](const T& value) { *variable = value; }) {}
  template <class Get, class Value = std::decay_t<std::invoke_result_t<Get>>>
  DebugAccess(Get get) : read([get] { return toBytes<Value>(get()); }) {}
  template <class Get, class Set, class Value = std::decay_t<std::invoke_result_t<Get>>>
  DebugAccess(Get get, Set set)
      : read([get] { return toBytes<Value>(get()); }),
        write([set](const std::string& bytes) { set(fromBytes<Value>(bytes)); }) {}

  std::function<std::string()> read;              // empty: reads as 0
  std::function<void(const std::string&)> write;  // empty: ignores writes

  template <class T>
  static std::string toBytes(const T& value) {
    if constexpr (std::is_same_v<T, std::string>) {
      return value;
    } else {
      static_assert(std::is_trivially_copyable_v<T>);
      return {reinterpret_cast<const char*>(&value), sizeof value};
    }
  }
  template <class T>
  static T fromBytes(const std::string& bytes) {
    if constexpr (std::is_same_v<T, std::string>) {
      return bytes;
    } else {
      T value{};
      std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
      return value;
    }
  }
};

/// A register as debuggers see it. Its number is its place in the order of declaration.
struct DebugRegister {
  std::string name;
  std::string description = {};
  uint32_t id = 0;  // the component's own number, such as the register's offset
  uint32_t bits = 32;
  DebugAccess access = {};
  std::string groups = "Default";    // separated by commas
  uint32_t fieldOf = eslapi::kNone;  // the id of the register that this is a field of
  uint32_t lsbOffset = 0;            // the lowest bit's place in what `access` delivers
  eslapi::KUMORegDisplay_t display = eslapi::KUMO_REGTYPE_HEX;
  eslapi::KUMORegAccess_t attribute = eslapi::KUMO_REG_READ_WRITE;
  std::vector<const char*> symbols = {};  // the texts of the values 0, 1, …, for KUMO_REGTYPE_SYMBOL
  std::string fpFormat = {};              // for KUMO_REGTYPE_FLOAT
  bool hasSideEffects = false;
  bool isPipeStageField = false;
  bool inPseudoGroup = false;
  uint32_t dwarfIndex = eslapi::kNone;
  uint32_t watchable = 0;  // the KUMOBptTrigger_t bits that a breakpoint may ask for
};

/// A range of a memory space. The functions move whole data at an address of the space and answer how many
/// bytes they did; `unit` is the size of one access.
struct DebugMemoryBlock {
  using Read =
      std::function<size_t(uint64_t address, uint8_t* data, size_t size, uint32_t unit, bool doSideEffects)>;
  using Write = std::function<size_t(uint64_t address, const uint8_t* data, size_t size, uint32_t unit,
                                     bool doSideEffects)>;

  std::string name;
  std::string description = {};
  uint64_t start = 0;
  uint64_t size = 0;  // in addressable units
  Read read = {};     // without it the block can't be read
  Write write = {};
  /// The physical address of a virtual one; false when there is none.
  std::function<bool(uint64_t address, uint64_t& physical)> translate = {};
  std::vector<uint32_t> unitSizes = {1};  // accepted accesses, in addressable units
  uint16_t parentID = 0xFFFF;
  uint32_t cyclesToAccess = 0;
  uint8_t endianness = 0;
  uint8_t invariance = 0;
};

struct DebugMemorySpace {
  std::string name;
  std::string description = {};
  uint64_t maxAddress = 0;
  std::vector<DebugMemoryBlock> blocks = {};
  bool isProgramMemory = false;
  uint32_t bitsPerMau = 8;
  uint8_t endianness = 1;
  uint8_t invariance = 0;
  bool isVirtualMemory = false;
  bool isCache = false;
  uint32_t watchable = 7;  // the KUMOBptTrigger_t bits that a breakpoint may ask for
};

struct DebugParameter {
  uint32_t id;
  eslapi::KUMOParameterType_t dataType;
  std::function<eslapi::KUMOParameterInfo_t()> info;  // the record is large, and seldom asked for
  DebugAccess access;  // of an int64_t or of a text, as the type says; without `write` it can't be changed
};

/// What debuggers should look at again.
enum RefreshReason : uint32_t {
  RefreshMemory = 1,
  RefreshRegisters = 2,
  RefreshBreakpoints = 4,
  RefreshParameters = 8
};

/// Everything is declared while the platform is built and never changes, so any thread may ask for the lists.
/// All that reaches the model runs on the simulation thread, whoever calls.
class KUMOBase : public eslapi::KUMO {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// `simulation` is the engine; without it the view can't run or stop anything. `trace` are the component's
  /// sources.
  explicit KUMOBase(std::string instanceName = {}, Component* simulation = nullptr,
                    ComponentTrace* trace = nullptr);

  /// False, with a message, for a field of a register that doesn't exist.
  bool AddRegister(DebugRegister declaration);
  /// The new space's id.
  uint32_t AddMemorySpace(DebugMemorySpace space);
  void AddParameter(DebugParameter parameter);

  /// The debuggers, as if they were one. It hears of the component's events on the simulation thread.
  class CallbackObj final : public eslapi::KUMOCallbackObj {
   public:
    void add(KUMOCallbackObj* debugger, const uint8_t* enable);
    bool remove(KUMOCallbackObj* debugger);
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
  CallbackObj callbacks;

  /// Another interface that belongs to the component, such as its checkpoint. Null for none.
  eslapi::KUInterface* further = nullptr;

  KUMOExecutionControlProtocolWroughtTool executionControl;

  /// Tells debuggers to look again, unless the target runs.
  void kumoRefresh(uint32_t refreshReason);
  /// A breakpoint of this view was hit.
  void notifyBreakpointHit(uint32_t id);

  // What debuggers call.
  eslapi::KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override;
  Status KUMOXfaceGetFeatures(eslapi::KUMOTargetFeatures_t* features) override;
  Status KUMOXfaceGetError(uint32_t maxMessageLength, uint32_t* actualMessageLength,
                           char* errorMessage) override;
  Status KUMOXfaceAddCallback(eslapi::KUMOCallbackObj* callback, const uint8_t* enable) override;
  Status KUMOXfaceRemoveCallback(eslapi::KUMOCallbackObj* callback) override;
  Status KUMOXfaceBypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                         char* response) override;
  Status KUMOGetTargetInfo(eslapi::KUMOTargetInfo_t* targetInfo) override;

  Status KUMOGetParameters(uint32_t startIndex, uint32_t desiredNumOfParams, uint32_t* actualNumOfParams,
                           eslapi::KUMOParameterInfo_t* params) override;
  Status KUMOGetParameterInfo(const char* parameterName, eslapi::KUMOParameterInfo_t* param) override;
  Status KUMOGetParameterValues(uint32_t parameterCount, uint32_t* actualNumOfParamsRead,
                                eslapi::KUMOParameterValue_t* paramValuesOut) override;
  Status KUMOSetParameters(uint32_t parameterCount, eslapi::KUMOParameterValue_t* parameters,
                           eslapi::KUMOFactoryErrorMessage_t* error) override;

  Status KUMOExecGetModes(uint32_t startModeIndex, uint32_t desiredNumOfModes, uint32_t* actualNumOfModes,
                          eslapi::KUMOExecMode_t* execModes) override;
  Status KUMOExecGetResetLevels(uint32_t startResetLevelIndex, uint32_t desiredNumOfResetLevels,
                                uint32_t* actualNumOfResetLevels,
                                eslapi::KUMOResetLevel_t* resetLevels) override;
  Status KUMOExecSetMode(uint32_t execMode) override;
  Status KUMOExecGetMode(uint32_t* execMode) override;
  Status KUMOExecSingleStep(uint32_t instructionCount, int8_t stepCycle, int8_t stepOver) override;
  Status KUMOExecReset(uint32_t resetLevel) override;
  Status KUMOExecContinue() override;
  Status KUMOExecStop() override;
  Status KUMOExecLoadApplication(const char* filename, bool loadData, bool verbose,
                                 const char* parameters) override;
  Status KUMOExecGetLoadedApplications(uint32_t startIndex, uint32_t desiredNumberOfApplications,
                                       uint32_t* actualNumberOfApplications, char* filenamesOut,
                                       uint32_t filenameLength, char* parametersOut,
                                       uint32_t parametersLength) override;

  Status KUMORegGetGroups(uint32_t groupIndex, uint32_t desiredNumOfRegGroups, uint32_t* actualNumOfRegGroups,
                          eslapi::KUMORegGroup_t* reg) override;
  Status KUMORegGetMap(uint32_t groupID, uint32_t startRegisterIndex, uint32_t desiredNumOfRegisters,
                       uint32_t* actualNumOfRegisters, eslapi::KUMORegDesc_t* reg) override;
  Status KUMORegGetCompound(uint32_t reg, uint32_t componentIndex, uint32_t desiredNumOfComponents,
                            uint32_t* actualNumOfcomponents, uint32_t* components) override;
  Status KUMORegWrite(uint32_t regCount, eslapi::KUMORegValue_t* reg, uint32_t* numOfRegsWritten,
                      bool doSideEffects) override;
  Status KUMORegRead(uint32_t regCount, eslapi::KUMORegValue_t* reg, uint32_t* numRegsRead,
                     bool doSideEffects) override;
  using KUMO::KUMOGetPC;
  uint64_t KUMOGetPC() override;

  Status KUMOMemGetSpaces(uint32_t startMemSpaceIndex, uint32_t desiredNumOfMemSpaces,
                          uint32_t* actualNumOfMemSpaces, eslapi::KUMOMemSpaceDesc_t* memSpaces) override;
  Status KUMOMemGetBlocks(uint32_t memorySpace, uint32_t memBlockIndex, uint32_t desiredNumOfMemBlocks,
                          uint32_t* actualNumOfMemBlocks, eslapi::KUMOMemBlockInfo_t* memBlocks) override;
  Status KUMOMemWrite(const eslapi::KUMOFullAddress_t& startAddress, uint32_t unitsToWrite,
                      uint32_t unitSizeInBytes, const uint8_t* data, uint32_t* actualNumOfUnitsWritten,
                      bool doSideEffects) override;
  Status KUMOMemRead(const eslapi::KUMOFullAddress_t& startAddress, uint32_t unitsToRead,
                     uint32_t unitSizeInBytes, uint8_t* data, uint32_t* actualNumOfUnitsRead,
                     bool doSideEffects) override;
  eslapi::KUMOFullAddress_t KUMOVirtualToPhysical(const eslapi::KUMOFullAddress_t& vaddr) override;
  eslapi::KUMOFullAddress_t KUMOPhysicalToVirtual(const eslapi::KUMOFullAddress_t& paddr) override;

  Status KUMOBptGetList(uint32_t startIndex, uint32_t desiredNumOfBpts, uint32_t* actualNumOfBpts,
                        eslapi::KUMOBptDescription_t* breakpoints) override;
  Status KUMOBptRead(uint32_t breakpointId, eslapi::KUMOBptRequest_t* requestOut) override;
  Status KUMOBptSet(eslapi::KUMOBptRequest_t* request, uint32_t* breakpoint) override;
  Status KUMOBptClear(uint32_t breakpointId) override;
  Status KUMOBptConfigure(uint32_t breakpointId, eslapi::KUMOBptConfigure_t configuration) override;

 protected:
  // What a component's own view adds. All of it runs on the simulation thread.

  /// What the view supports, under the names of KUMOTargetFeatures_t. The rest of that record follows from
  /// the declarations.
  struct {
    std::string targetName = "KUMO";
    std::string targetVersion = "1.0";
    uint32_t nrBreakpointsAvailable = 0;
    uint32_t nPCRegNum = eslapi::kNone;
    uint16_t handledBreakpoints = 0;  // bit n: breakpoints of type n
    uint32_t nrOfHWThreads = 0;
    uint32_t nExtendedTargetFeaturesRegNum = eslapi::kNone;
  } features;

  virtual Status execLoadApplicationDirect(const std::string& /*filename*/) {
    return eslapi::KUMO_STATUS_CmdNotSupported;
  }
  virtual Status getProperty(const std::string& /*name*/, std::string& /*value*/) {
    return eslapi::KUMO_STATUS_GeneralError;
  }
  /// The simulation runs, stopped or was reset; called before debuggers hear of it.
  virtual void onModeChange(eslapi::KUMOExecModeNumber_t /*mode*/) {}
  virtual void onBreakpointsChanged() {}
  const std::vector<eslapi::KUMOBptDescription_t>& breakpoints() const { return breakpoints_; }

  eslapi::KUMOExecModeNumber_t mode();
  Status run();

  /// Keeps a text for KUMOXfaceGetError and hands the status on.
  Status fail(Status status, const std::string& message);

  /// Runs work that answers a status where the model may be touched. An exception is a general error.
  template <class Work>
  Status onSimulationThread(Work work) {
    Status status = eslapi::KUMO_STATUS_TargetBusy;  // the simulation takes no work any more
    TaskQueue::instance().run([&] {
      try {
        status = work();
      } catch (const std::exception& error) {
        lastError_ = error.what();
        status = eslapi::KUMO_STATUS_GeneralError;
      }
    });
    return status;
  }

 private:
  struct RegisterEntry {
    DebugRegister declaration;
    std::vector<uint32_t> fields;  // register numbers
    std::string text;              // of a text register: what is being read or written in pieces
  };
  struct Group {
    std::string name;
    bool isPseudo;
    std::vector<uint32_t> members;  // register numbers
  };

  uint32_t findRegister(uint32_t id) const;
  eslapi::KUMORegDesc_t describe(uint32_t number) const;
  const DebugAccess& accessOf(const DebugRegister& declaration) const;
  template <class Serve>
  Status serveRegisters(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual, Serve serve);

  const DebugParameter* findParameter(uint32_t id) const;
  const DebugMemoryBlock* findMemoryBlock(const eslapi::KUMOAddress_t& address) const;
  template <class Function, class Data>
  Status accessMemory(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize, Data* data,
                      uint32_t* actual, bool doSideEffects, Function DebugMemoryBlock::*function);

  Status checkBreakpoint(const eslapi::KUMOBptRequest_t& request);
  Status checkWatched(const eslapi::KUMOBptRequest_t& request);
  eslapi::KUMOBptDescription_t* findBreakpoint(uint32_t id);
  uint32_t addBreakpoint(const eslapi::KUMOBptRequest_t& request);
  void breakpointsChanged();

  void changeMode(eslapi::KUMOExecModeNumber_t mode);
  Status refresh(RefreshReason reason);
  Status stepInstruction();

  const std::string instanceName_;
  ComponentTrace* const trace_;
  std::deque<RegisterEntry> registers_;
  std::vector<Group> groups_;
  std::vector<DebugMemorySpace> spaces_;
  std::vector<DebugParameter> parameters_;
  std::vector<eslapi::KUMOBptDescription_t> breakpoints_;  // program, then register, then memory breakpoints
  uint32_t lastBreakpointId_ = 0;
  uint32_t stepBreakpointId_ = eslapi::kNone;
  std::set<std::string> applications_;  // files that were loaded
  std::string lastError_;
  bool refreshing_ = false;
};

}  // namespace kt
