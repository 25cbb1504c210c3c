#include "components/view/kumo_base.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "components/view/skumo.h"
#include "foundations/numbers.h"
#include "trace/system_trace.h"

namespace kt {

using namespace eslapi;

namespace {

/// For a register without an access: prints a message, so that nobody takes its 0 for a value.
DebugAccess missingAccess(const std::string& component, const RegisterInfo& info) {
  const char* const kind = info.display == KUMO_REGTYPE_STRING ? "String" : "";
  const auto complain = [component, kind](const char* access) {
    std::printf("KUMOBase::Register%s%s not implemented for component '%s'\n", access, kind,
                component.empty() ? "<Unknown>" : component.c_str());
    std::fflush(stdout);
  };
  DebugAccess result;
  result.read = [complain] { return complain("Read"), std::string(); };
  result.write = [complain](const std::string&) { return complain("Write"), KUMO_STATUS_OK; };
  return result;
}

}  // namespace

KUMOBase::KUMOBase(std::string instanceName, Component* simulation, ComponentTrace* trace)
    : executionControl(simulation, {[this](KUMOExecModeNumber_t mode) { changeMode(mode); },
                                    [this](const std::string& text) { callbacks.doString(text.c_str()); }}),
      instanceName_(std::move(instanceName)),
      trace_(trace) {}

KUInterface* KUMOBase::ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) {
  if (KUInterface* found = answerAs<KUMO>(this, ifName, minRev, actualRev)) return found;
  if (!ifName) return nullptr;
  if (additionalInterface) {
    if (KUInterface* found = additionalInterface->ObtainInterface(ifName, minRev, actualRev)) return found;
  }
  const std::string_view wanted = ifName;
  // The system trace asks every component for this, so avoid creating a registry for each.
  if (trace_ && wanted == ComponentTrace::name && minRev <= ComponentTrace::revision)
    return trace_->ObtainInterface(ifName, minRev, actualRev);
  if (KUInterface* found = interfaces().ObtainInterface(ifName, minRev, actualRev)) return found;
  const struct {
    std::string_view name;
    uint32_t revision;
  } traces[] = {{KTTraceManager::name, KTTraceManager::revision},
                {ComponentTrace::name, ComponentTrace::revision}};
  for (const auto& [name, revision] : traces) {
    if (wanted != name || minRev <= revision) continue;
    std::fprintf(stderr,
                 "Error: Newer revision '%u' of interface '%s' requested than available (%u).\n"
                 "You need a newer release of the model to work with this trace plugin.\n",
                 minRev, ifName, revision);
  }
  return nullptr;
}

KUInterfaceRegistry& KUMOBase::interfaces() {
  std::call_once(interfacesMade_, [this] {
    interfaces_.emplace(instanceName_);
    interfaces_->RegisterInterface(KUInterface::name, KUInterface::revision, this);
    registerAs<KUMO>(*interfaces_, this);
    smallView_ = std::make_unique<SKUMO>(*this);
    interfaces_->RegisterInterface(SKUMO::name, SKUMO::revision, smallView_.get());
    if (auto* disassembler = KUMOGetDisassembler())
      interfaces_->RegisterInterface("eslapi.SKUMODisassembler2", 0, disassembler);
    if (!trace_) return;
    registerAs(*interfaces_, trace_);
    interfaces_->RegisterInterface("kt.ComponentTrace", 0, trace_);
  });
  return *interfaces_;
}

KUMOReturn_t KUMOBase::KUMOXfaceGetFeatures(KUMOTargetFeatures_t* out) {
  if (!out) return KUMO_STATUS_IllegalArgument;
  const auto& [registers, memory, parameters] = declared();
  *out = {.targetName = features.targetName,
          .targetVersion = features.targetVersion,
          .nrBreakpointsAvailable = features.nrBreakpointsAvailable,
          .nrResetLevels = RunControl::resetLevelCount,
          .nrExecModes = RunControl::modeCount,
          .nrMemSpaces = uint32_t(memory.size()),
          .nrRegisterGroups = uint32_t(registers.groupCount()),
          .nPCRegNum = features.nPCRegNum,
          .handledBreakpoints = features.handledBreakpoints,
          .nrOfHWThreads = features.nrOfHWThreads,
          .nExtendedTargetFeaturesRegNumValid = features.nExtendedTargetFeaturesRegNum != kNone,
          .nExtendedTargetFeaturesRegNum = features.nExtendedTargetFeaturesRegNum};
  return KUMO_STATUS_OK;
}

KUMOReturn_t KUMOBase::KUMOXfaceGetError(uint32_t maxMessageLength, uint32_t* actualMessageLength,
                                         char* errorMessage) {
  return onSimulationThread(
      [&] { return lastError_.fetch(maxMessageLength, actualMessageLength, errorMessage); });
}

// ---- Declarations

KUMOBase::Declarations& KUMOBase::declared() {
  if (isComplete_.load(std::memory_order_acquire)) return declarations_;
  TaskQueue::instance().run([this] {
    if (pending_.empty()) return;  // a declaration has called this function
    for (const auto& declare : std::exchange(pending_, {})) declare();
    isComplete_.store(true, std::memory_order_release);
  });
  return declarations_;
}

void KUMOBase::declareLater(std::function<void()> declare) {
  pending_.push_back(std::move(declare));
  isComplete_ = false;
}

void KUMOBase::describeGroup(const std::string& name, const std::string& description) {
  if (!pending_.empty()) return declareLater([=, this] { describeGroup(name, description); });
  declarations_.registers.describeGroup(name, description);
}

bool KUMOBase::AddRegister(RegisterInfo info, DebugAccess access) {
  if (!pending_.empty()) {  // numbers follow the order of the declarations
    declareLater([this, info = std::move(info), access = std::move(access)] { AddRegister(info, access); });
    return true;
  }
  const std::string name = info.name;
  const uint32_t parent = info.fieldOf;
  if (!access.read && !access.write && parent == kNone) access = missingAccess(instanceName_, info);
  if (declarations_.registers.add(std::move(info), std::move(access))) return true;
  std::printf(
      "KUMOBase::construct, component '%s':  Component register '%s' references no existing compound register with registerId %d. The register is not added.\n",
      instanceName_.c_str(), name.c_str(), parent);
  return false;
}

uint32_t KUMOBase::AddMemorySpace(DebugMemorySpace space) {
  return declarations_.memory.add(std::move(space));
}

void KUMOBase::AddParameter(DebugParameter parameter) { declarations_.parameters.add(std::move(parameter)); }

// ---- Callbacks

KUMOReturn_t KUMOBase::KUMOXfaceAddCallback(KUMOCallbackObj* callback, const uint8_t* enable) {
  return onSimulationThread([&] {
    executionControl.port();  // connects it, since its events are needed from now on
    return callbacks.add(callback, enable);
  });
}

KUMOReturn_t KUMOBase::KUMOXfaceRemoveCallback(KUMOCallbackObj* callback) {
  return onSimulationThread([&] { return callbacks.remove(callback); });
}

void KUMOBase::kumoRefresh(uint32_t refreshReason) {
  if (refreshing_ || mode() != KUMO_EXECMODE_Stop) return;
  refreshing_ = true;
  callbacks.refresh(refreshReason);
  refreshing_ = false;
}

KUMOReturn_t KUMOBase::changed(Status status, RefreshReason what) {
  if (status == KUMO_STATUS_OK) callbacks.refresh(what);
  return status;
}

// ---- Commands in free text

KUMOReturn_t KUMOBase::KUMOXfaceBypass(uint32_t commandLength, const char* command,
                                       uint32_t maxResponseLength, char* response) {
  if (!command || !commandLength) return KUMO_STATUS_IllegalArgument;
  std::string_view text(command, strnlen(command, commandLength));
  // A keyword only counts if something follows it, even if that is just the terminating zero.
  auto follows = [&](std::string_view keyword) {
    if (commandLength <= keyword.size() || !text.starts_with(keyword)) return false;
    text.remove_prefix(keyword.size());
    return true;
  };
  if (follows("GetFeatures")) {
    if (!maxResponseLength) return KUMO_STATUS_IllegalArgument;
    const Status status = replyText("::ORNALUXGEN:", maxResponseLength, response);
    return status == KUMO_STATUS_BufferSize ? KUMO_STATUS_OK : status;
  }
  if (follows("LoadApp:")) return KUMOExecLoadApplication(std::string(text).c_str(), true, false, nullptr);
  if (follows("GetProperty:")) {
    return onSimulationThread([&] {
      std::string value;
      const Status status = getProperty(std::string(text), value);
      const Status reply = replyText(value, maxResponseLength, response);
      return reply == KUMO_STATUS_OK ? status : reply;
    });
  }
  if (follows("getSystemProperty:")) {
    return onSimulationThread([&] {
      auto& getSystemProperty = executionControl.port().getSystemProperty;
      if (getSystemProperty.isUnbound()) return KUMO_STATUS_GeneralError;
      return replyText(getSystemProperty(std::string(text)), maxResponseLength, response);
    });
  }
  auto answerNumber = [&](uint32_t number, uint32_t room) {
    if (maxResponseLength < room) return KUMO_STATUS_BufferSize;
    for (int i = 0; i < 4; ++i) response[i] = char(number >> 8 * i);
    return KUMO_STATUS_OK;
  };
  if (follows("GetProfiledRegs")) {
    if (!response) return KUMO_STATUS_IllegalArgument;
    return answerNumber(0, 4 * uint32_t(declared().registers.size()) + 4);
  }
  if (follows("GetDWARFIndexForRegNumber:")) {
    if (!response) return KUMO_STATUS_IllegalArgument;
    const RegisterList& registers = declared().registers;
    const uint32_t number = registers.find(uint32_t(leadingNumber(text)));
    if (number == kNone) return KUMO_STATUS_ArgNotSupported;
    const Status status = answerNumber(registers[number].dwarfIndex, 5);
    if (status == KUMO_STATUS_OK) response[4] = '\0';
    return status;
  }
  return KUMO_STATUS_UnknownCommand;
}

// ---- Running, stopping and loading

void KUMOBase::changeMode(KUMOExecModeNumber_t mode) {
  onModeChange(mode);
  callbacks.modeChange(mode, 0);
}

KUMOReturn_t KUMOBase::KUMOGetTargetInfo(KUMOTargetInfo_t* targetInfo) {
  return onSimulationThread([&] { return executionControl.getTargetInfo(this, targetInfo); });
}

KUMOReturn_t KUMOBase::KUMOExecGetModes(uint32_t startModeIndex, uint32_t desiredNumOfModes,
                                        uint32_t* actualNumOfModes, KUMOExecMode_t* execModes) {
  return RunControl::getModes(startModeIndex, desiredNumOfModes, actualNumOfModes, execModes);
}

KUMOReturn_t KUMOBase::KUMOExecGetResetLevels(uint32_t startResetLevelIndex, uint32_t desiredNumOfResetLevels,
                                              uint32_t* actualNumOfResetLevels,
                                              KUMOResetLevel_t* resetLevels) {
  return RunControl::getResetLevels(startResetLevelIndex, desiredNumOfResetLevels, actualNumOfResetLevels,
                                    resetLevels);
}

KUMOReturn_t KUMOBase::KUMOExecSetMode(uint32_t execMode) {
  switch (execMode) {
    case KUMO_EXECMODE_Stop:
      return KUMOExecStop();
    case KUMO_EXECMODE_Run:
      return KUMOExecContinue();
    default:
      return KUMO_STATUS_ArgNotSupported;
  }
}

KUMOReturn_t KUMOBase::KUMOExecGetMode(uint32_t* execMode) {
  return onSimulationThread([&] { return executionControl.getMode(execMode); });
}

KUMOReturn_t KUMOBase::KUMOExecContinue() {
  return onSimulationThread([&] { return executionControl.resume(); });
}

KUMOReturn_t KUMOBase::KUMOExecStop() {
  return onSimulationThread([&] { return executionControl.stop(); });
}

KUMOReturn_t KUMOBase::KUMOExecReset(uint32_t resetLevel) {
  return onSimulationThread([&] { return executionControl.reset(resetLevel); });
}

KUMOReturn_t KUMOBase::KUMOExecSingleStep(uint32_t instructionCount, int8_t stepCycle, int8_t stepOver) {
  return onSimulationThread([&] {
    if (stepOver) return KUMO_STATUS_ArgNotSupported;
    if (mode() == KUMO_EXECMODE_Run) return KUMO_STATUS_TargetBusy;
    if (stepCycle) return executionControl.stepCycles(instructionCount);
    if (instructionCount > 1) return KUMO_STATUS_ArgNotSupported;
    if (!breakpoints_.beginStep(KUMOGetPC())) return KUMO_STATUS_TargetBusy;
    const Status status = run();
    if (status != KUMO_STATUS_OK) breakpoints_.cancelStep();
    return status;
  });
}

KUMOReturn_t KUMOBase::KUMOExecLoadApplication(const char* filename, bool loadData, bool /*verbose*/,
                                               const char* parameters) {
  if (!filename) return KUMO_STATUS_IllegalArgument;
  if (!loadData || (parameters && *parameters)) return KUMO_STATUS_ArgNotSupported;
  return onSimulationThread([&] {
    if (mode() == KUMO_EXECMODE_Run)
      return fail(KUMO_STATUS_TargetBusy, "Programs can only be loaded while the simulation is paused");
    const Status status = execLoadApplicationDirect(filename);
    if (status == KUMO_STATUS_OK) applications_.insert(filename);
    return status;
  });
}

KUMOReturn_t KUMOBase::KUMOExecGetLoadedApplications(uint32_t startIndex,
                                                     uint32_t desiredNumberOfApplications,
                                                     uint32_t* actualNumberOfApplications, char* filenamesOut,
                                                     uint32_t filenameLength, char* parametersOut,
                                                     uint32_t parametersLength) {
  if (!actualNumberOfApplications || !filenamesOut || !parametersOut || !filenameLength) {
    return KUMO_STATUS_IllegalArgument;
  }
  return onSimulationThread([&] {
    *actualNumberOfApplications = 0;
    if (mode() == KUMO_EXECMODE_Run) return KUMO_STATUS_TargetBusy;
    uint32_t index = 0;
    for (const std::string& file : applications_) {
      if (index++ < startIndex) continue;
      if (*actualNumberOfApplications == desiredNumberOfApplications) break;
      const size_t slot = (*actualNumberOfApplications)++;
      replyText(file, filenameLength, filenamesOut + slot * filenameLength);
      replyText("", parametersLength,
                parametersOut + slot * parametersLength);  // applications are loaded without any
    }
    return KUMO_STATUS_OK;
  });
}

// ---- Registers

KUMOReturn_t KUMOBase::KUMORegGetGroups(uint32_t groupIndex, uint32_t desiredNumOfRegGroups,
                                        uint32_t* actualNumOfRegGroups, KUMORegGroup_t* reg) {
  return declared().registers.getGroups(groupIndex, desiredNumOfRegGroups, actualNumOfRegGroups, reg);
}

KUMOReturn_t KUMOBase::KUMORegGetMap(uint32_t groupID, uint32_t startRegisterIndex,
                                     uint32_t desiredNumOfRegisters, uint32_t* actualNumOfRegisters,
                                     KUMORegDesc_t* reg) {
  return declared().registers.getMap(groupID, startRegisterIndex, desiredNumOfRegisters, actualNumOfRegisters,
                                     reg);
}

KUMOReturn_t KUMOBase::KUMORegGetCompound(uint32_t reg, uint32_t componentIndex,
                                          uint32_t desiredNumOfComponents, uint32_t* actualNumOfcomponents,
                                          uint32_t* components) {
  return declared().registers.getCompound(reg, componentIndex, desiredNumOfComponents, actualNumOfcomponents,
                                          components);
}

KUMOReturn_t KUMOBase::KUMORegRead(uint32_t regCount, KUMORegValue_t* reg, uint32_t* numRegsRead,
                                   bool /*doSideEffects*/) {
  return onSimulationThread([&] { return declared().registers.read(regCount, reg, numRegsRead); });
}

KUMOReturn_t KUMOBase::KUMORegWrite(uint32_t regCount, KUMORegValue_t* reg, uint32_t* numOfRegsWritten,
                                    bool /*doSideEffects*/) {
  return onSimulationThread(
      [&] { return changed(declared().registers.write(regCount, reg, numOfRegsWritten), RefreshRegisters); });
}

uint64_t KUMOBase::KUMOGetPC() {
  declared();
  KUMORegValue_t value{.regNumber = features.nPCRegNum};
  uint32_t read = 0;
  KUMORegRead(1, &value, &read, false);
  return read ? DebugAccess::fromBytes<uint64_t>({value.bytes.begin(), value.bytes.end()}) : 0;
}

// ---- Parameters

KUMOReturn_t KUMOBase::KUMOGetParameters(uint32_t startIndex, uint32_t desiredNumOfParams,
                                         uint32_t* actualNumOfParams, KUMOParameterInfo_t* params) {
  return declared().parameters.getInfos(startIndex, desiredNumOfParams, actualNumOfParams, params);
}

KUMOReturn_t KUMOBase::KUMOGetParameterInfo(const char* parameterName, KUMOParameterInfo_t* param) {
  return declared().parameters.getInfo(parameterName, param);
}

KUMOReturn_t KUMOBase::KUMOGetParameterValues(uint32_t parameterCount, uint32_t* actualNumOfParamsRead,
                                              KUMOParameterValue_t* paramValuesOut) {
  return onSimulationThread(
      [&] { return declared().parameters.read(parameterCount, actualNumOfParamsRead, paramValuesOut); });
}

KUMOReturn_t KUMOBase::KUMOSetParameters(uint32_t parameterCount, KUMOParameterValue_t* parameters,
                                         KUMOFactoryErrorMessage_t* error) {
  if (!error) return KUMO_STATUS_IllegalArgument;
  *error = {};
  if (!parameterCount) return KUMO_STATUS_OK;
  return onSimulationThread([&] {
    return changed(declared().parameters.write(parameterCount, parameters, *error), RefreshParameters);
  });
}

// ---- Memory

KUMOReturn_t KUMOBase::KUMOMemGetSpaces(uint32_t startMemSpaceIndex, uint32_t desiredNumOfMemSpaces,
                                        uint32_t* actualNumOfMemSpaces, KUMOMemSpaceDesc_t* memSpaces) {
  return declared().memory.getSpaces(startMemSpaceIndex, desiredNumOfMemSpaces, actualNumOfMemSpaces,
                                     memSpaces);
}

KUMOReturn_t KUMOBase::KUMOMemGetBlocks(uint32_t memorySpace, uint32_t memBlockIndex,
                                        uint32_t desiredNumOfMemBlocks, uint32_t* actualNumOfMemBlocks,
                                        KUMOMemBlockInfo_t* memBlocks) {
  return declared().memory.getBlocks(memorySpace, memBlockIndex, desiredNumOfMemBlocks, actualNumOfMemBlocks,
                                     memBlocks);
}

KUMOReturn_t KUMOBase::memReadDirect(const KUMOFullAddress_t& startAddress, uint32_t unitsToRead,
                                     uint32_t unitSizeInBytes, uint8_t* data, uint32_t* actualNumOfUnitsRead,
                                     bool doSideEffects) {
  return declared().memory.read(startAddress, unitsToRead, unitSizeInBytes, data, actualNumOfUnitsRead,
                                doSideEffects);
}

KUMOReturn_t KUMOBase::memWriteDirect(const KUMOFullAddress_t& startAddress, uint32_t unitsToWrite,
                                      uint32_t unitSizeInBytes, const uint8_t* data,
                                      uint32_t* actualNumOfUnitsWritten, bool doSideEffects) {
  const Status status = declared().memory.write(startAddress, unitsToWrite, unitSizeInBytes, data,
                                                actualNumOfUnitsWritten, doSideEffects);
  return unitsToWrite ? changed(status, RefreshMemory) : status;
}

KUMOReturn_t KUMOBase::KUMOMemRead(const KUMOFullAddress_t& startAddress, uint32_t unitsToRead,
                                   uint32_t unitSizeInBytes, uint8_t* data, uint32_t* actualNumOfUnitsRead,
                                   bool doSideEffects) {
  return onSimulationThread([&] {
    return memReadDirect(startAddress, unitsToRead, unitSizeInBytes, data, actualNumOfUnitsRead,
                         doSideEffects);
  });
}

KUMOReturn_t KUMOBase::KUMOMemWrite(const KUMOFullAddress_t& startAddress, uint32_t unitsToWrite,
                                    uint32_t unitSizeInBytes, const uint8_t* data,
                                    uint32_t* actualNumOfUnitsWritten, bool doSideEffects) {
  return onSimulationThread([&] {
    return memWriteDirect(startAddress, unitsToWrite, unitSizeInBytes, data, actualNumOfUnitsWritten,
                          doSideEffects);
  });
}

KUMOFullAddress_t KUMOBase::KUMOVirtualToPhysical(const KUMOFullAddress_t& vaddr) {
  KUMOFullAddress_t result{.location = {kNone, ~uint64_t(0)}};
  onSimulationThread([&] {
    result = declared().memory.toPhysical(vaddr.location);
    return KUMO_STATUS_OK;
  });
  return result;
}

KUMOFullAddress_t KUMOBase::KUMOPhysicalToVirtual(const KUMOFullAddress_t&) {
  return {.location = {kNone, 0}};
}

// ---- Breakpoints

KUMOReturn_t KUMOBase::breakpointsChanged(Status status) {
  if (status == KUMO_STATUS_OK) onBreakpointsChanged();
  return changed(status, RefreshBreakpoints);
}

void KUMOBase::notifyBreakpointHit(uint32_t id) {
  if (!breakpoints_.isStep(id)) callbacks.modeChange(KUMO_EXECMODE_Bpt, id);
}

KUMOReturn_t KUMOBase::KUMOBptGetList(uint32_t startIndex, uint32_t desiredNumOfBpts,
                                      uint32_t* actualNumOfBpts, KUMOBptDescription_t* breakpoints) {
  return onSimulationThread(
      [&] { return breakpoints_.getList(startIndex, desiredNumOfBpts, actualNumOfBpts, breakpoints); });
}

KUMOReturn_t KUMOBase::KUMOBptRead(uint32_t breakpointId, KUMOBptRequest_t* requestOut) {
  return onSimulationThread([&] { return breakpoints_.get(breakpointId, requestOut); });
}

KUMOReturn_t KUMOBase::KUMOBptSet(KUMOBptRequest_t* request, uint32_t* breakpoint) {
  return onSimulationThread([&] {
    const auto& [registers, memory, parameters] = declared();
    return breakpointsChanged(
        breakpoints_.set({registers, memory, features.handledBreakpoints}, request, breakpoint));
  });
}

KUMOReturn_t KUMOBase::KUMOBptClear(uint32_t breakpointId) {
  return onSimulationThread([&] { return breakpointsChanged(breakpoints_.clear(breakpointId)); });
}

KUMOReturn_t KUMOBase::KUMOBptConfigure(uint32_t breakpointId, KUMOBptConfigure_t configuration) {
  return onSimulationThread(
      [&] { return breakpointsChanged(breakpoints_.configure(breakpointId, configuration)); });
}

// ---- Plug-ins

KUMOBase makePluginView(ForSizes<sizeof(KUMOBase), sizeof(DebugParameter)>) { return KUMOBase(); }

}  // namespace kt
