// The debug view that every component has: through it debuggers, scripts and the engine see its registers,
// memory, parameters and breakpoints, and run, stop and reset the simulation.
//
//   kt::KUMOBase view("cpu0", context->getSimulationEngine());
//   view.AddRegister({.name = "R0"}, &registers[0]);
//   view.AddRegister({.name = "MODE", .bits = 2}, {[&] { return mode(); }, setMode});
//
// Each of its jobs has a class in this folder; this one combines them into the interface for debuggers.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "components/view/breakpoints.h"
#include "components/view/debuggers.h"
#include "components/view/last_error.h"
#include "components/view/memory_spaces.h"
#include "components/view/parameter_list.h"
#include "components/view/register_list.h"
#include "components/view/run_control.h"
#include "foundations/tasks.h"
#include "trace/component_trace.h"

namespace kt {

/// What debuggers should look at again.
enum RefreshReason : uint32_t {
  RefreshMemory = 1,
  RefreshRegisters = 2,
  RefreshBreakpoints = 4,
  RefreshParameters = 8
};

/// Registers, memory and parameters are declared while the platform is built and never change, so any thread
/// may read the lists. All accesses to the model are passed to the simulation thread.
class KUMOBase : public eslapi::KUMO {
 public:
  using Status = eslapi::KUMOReturn_t;

  /// `simulation` is the engine; without it the view can't run or stop anything. `trace` has the component's
  /// event sources.
  explicit KUMOBase(std::string instanceName = {}, Component* simulation = nullptr,
                    ComponentTrace* trace = nullptr);

  /// Returns false for a field of a register that doesn't exist, and prints a message.
  bool AddRegister(RegisterInfo info, DebugAccess access = {});
  /// Gives a group of registers a description. Without one, debuggers only see its name.
  void describeGroup(const std::string& name, const std::string& description);
  /// Returns the new space's id.
  uint32_t AddMemorySpace(DebugMemorySpace space);
  void AddParameter(DebugParameter parameter);
  /// Delays declarations until a debugger needs them: most views of a platform are never used.
  void declareLater(std::function<void()> declare);

  using CallbackObj = Debuggers;
  CallbackObj callbacks;

  /// Another interface that belongs to the component, such as its checkpoint. Null for none.
  eslapi::KUInterface* additionalInterface = nullptr;

  RunControl executionControl;

  // These access memory on the calling thread.
  Status memReadDirect(const eslapi::KUMOFullAddress_t& startAddress, uint32_t unitsToRead,
                       uint32_t unitSizeInBytes, uint8_t* data, uint32_t* actualNumOfUnitsRead,
                       bool doSideEffects);
  Status memWriteDirect(const eslapi::KUMOFullAddress_t& startAddress, uint32_t unitsToWrite,
                        uint32_t unitSizeInBytes, const uint8_t* data, uint32_t* actualNumOfUnitsWritten,
                        bool doSideEffects);

  /// Tells debuggers to update what they show, unless the target is running.
  void kumoRefresh(uint32_t refreshReason);
  /// Call this when a breakpoint of this view was hit.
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
  // What derived views can use and add. All of this runs on the simulation thread.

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
  /// Called when the simulation runs, has stopped or was reset, before debuggers are told. Only called after
  /// `executionControl` was first used.
  virtual void onModeChange(eslapi::KUMOExecModeNumber_t /*mode*/) {}
  virtual void onBreakpointsChanged() {}
  const std::vector<eslapi::KUMOBptDescription_t>& breakpoints() const { return breakpoints_.all(); }

  eslapi::KUMOExecModeNumber_t mode() { return executionControl.mode(); }
  Status run() { return executionControl.run(); }

  /// From now on, prints a message with this name when a parameter is accessed with the wrong type.
  void complainAs(std::string name) { declarations_.parameters.complainAs = std::move(name); }

  /// Keeps a text for KUMOXfaceGetError and returns the status.
  Status fail(Status status, const std::string& message) { return lastError_.fail(status, message); }

  /// Runs work on the simulation thread and returns its status. An exception becomes a general error.
  template <class Work>
  Status onSimulationThread(Work work) {
    Status status = eslapi::KUMO_STATUS_TargetBusy;  // if the simulation no longer accepts work
    TaskQueue::instance().run([&] {
      try {
        status = work();
      } catch (const std::exception& error) {
        lastError_.keep(error.what());
        status = eslapi::KUMO_STATUS_GeneralError;
      }
    });
    return status;
  }

 private:
  struct Declarations {
    RegisterList registers;
    MemorySpaces memory;
    ParameterList parameters;
  };
  /// All declarations, including delayed ones.
  Declarations& declared();
  /// The interfaces that few clients ask for. They are registered on first use.
  eslapi::KUInterfaceRegistry& interfaces();

  void changeMode(eslapi::KUMOExecModeNumber_t mode);
  Status changed(Status status, RefreshReason what);
  Status breakpointsChanged(Status status);

  const std::string instanceName_;
  ComponentTrace* const trace_;
  Declarations declarations_;
  std::vector<std::function<void()>> pending_;
  std::atomic<bool> isComplete_ = true;
  std::once_flag interfacesMade_;
  std::optional<eslapi::KUInterfaceRegistry> interfaces_;
  std::unique_ptr<eslapi::KUMO> smallView_;
  LastError lastError_;
  Breakpoints breakpoints_{lastError_};
  std::set<std::string> applications_;  // files that were loaded
  bool refreshing_ = false;
};

/// Creates the debug view of a plug-in, which holds it by value and adds parameters to it.
KUMOBase makePluginView(ForSizes<sizeof(KUMOBase), sizeof(DebugParameter)> = {});

}  // namespace kt
