#include "components/view/kumo_base.h"

#include <algorithm>
#include <cstdio>

#include "framework/component.h"
#include "framework/numbers.h"
#include "framework/text.h"

namespace kt {

using namespace eslapi;

namespace {

constexpr std::string_view kModes[] = {"Stop", "Run", "Bpt", "Error", "HighLevelStep", "ResetDone"};
constexpr std::string_view kResetLevels[] = {"Hard reset"};
constexpr uint32_t kPiece = sizeof(KUMORegValue_t::bytes);  // long values travel in pieces of this size

/// `count` bits of a little-endian number, from bit `first` on.
std::string extractBits(const std::string& number, uint32_t first, uint32_t count) {
  std::string bits((count + 7) / 8, '\0');
  for (uint32_t i = 0; i < count && (first + i) / 8 < number.size(); ++i) {
    if (number[(first + i) / 8] >> (first + i) % 8 & 1) bits[i / 8] |= char(1 << i % 8);
  }
  return bits;
}

void replaceBits(std::string& number, uint32_t first, uint32_t count, const uint8_t* bits) {
  number.resize(std::max<size_t>(number.size(), (first + count + 7) / 8));
  for (uint32_t i = 0; i < count; ++i) {
    const char mask = char(1 << (first + i) % 8);
    char& byte = number[(first + i) / 8];
    byte = bits[i / 8] >> i % 8 & 1 ? byte | mask : byte & ~mask;
  }
}

bool isText(const DebugRegister& declaration) { return declaration.display == KUMO_REGTYPE_STRING; }

/// The text with its terminating zero, cut where it doesn't fit.
KUMOReturn_t reply(std::string_view text, uint32_t maxLength, char* response) {
  if (!response) return KUMO_STATUS_IllegalArgument;
  if (maxLength == 0) return KUMO_STATUS_BufferSize;
  const size_t length = std::min<size_t>(text.size(), maxLength - 1);
  std::copy_n(text.data(), length, response);
  response[length] = '\0';
  return length == text.size() ? KUMO_STATUS_OK : KUMO_STATUS_BufferSize;
}

}  // namespace

KUMOBase::KUMOBase(std::string instanceName, Component* simulation, ComponentTrace* trace)
    : instanceName_(std::move(instanceName)), trace_(trace) {
  executionControl.callbackModeChangeRun.addBinding([this] { changeMode(KUMO_EXECMODE_Run); });
  executionControl.callbackModeChangeStop.addBinding([this] { changeMode(KUMO_EXECMODE_Stop); });
  executionControl.callbackReset.addBinding(
      [this](uint32_t) { changeMode(KUMO_EXECMODE_RunUnconditionally); });
  executionControl.callbackMessage.addBinding(
      [this](const std::string& text) { callbacks.doString(text.c_str()); });
  if (simulation) executionControl.connectTo(simulation->findPort("kumoExec"));
}

KUInterface* KUMOBase::ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) {
  if (KUInterface* found = answerAs<KUMO>(this, ifName, minRev, actualRev)) return found;
  if (!ifName) return nullptr;
  if (KUInterface* found = further ? further->ObtainInterface(ifName, minRev, actualRev) : nullptr)
    return found;
  if (!trace_) return nullptr;
  const std::string_view wanted = ifName;
  if (wanted == "kt.ComponentTrace") return trace_->ObtainInterface(ComponentTrace::name, minRev, actualRev);
  if (wanted == ComponentTrace::name && minRev > ComponentTrace::revision) {
    std::fprintf(stderr,
                 "Error: Newer revision '%u' of interface '%s' requested than available (%u).\n"
                 "You need a newer release of the model to work with this trace plugin.\n",
                 minRev, ifName, ComponentTrace::revision);
  }
  return wanted == ComponentTrace::name ? trace_->ObtainInterface(ifName, minRev, actualRev) : nullptr;
}

KUMOReturn_t KUMOBase::KUMOXfaceGetFeatures(KUMOTargetFeatures_t* out) {
  if (!out) return KUMO_STATUS_IllegalArgument;
  *out = {.targetName = features.targetName,
          .targetVersion = features.targetVersion,
          .nrBreakpointsAvailable = features.nrBreakpointsAvailable,
          .nrResetLevels = std::size(kResetLevels),
          .nrExecModes = std::size(kModes),
          .nrMemSpaces = uint32_t(spaces_.size()),
          .nrRegisterGroups = uint32_t(groups_.size()),
          .nPCRegNum = features.nPCRegNum,
          .handledBreakpoints = features.handledBreakpoints,
          .nrOfHWThreads = features.nrOfHWThreads,
          .nExtendedTargetFeaturesRegNumValid = features.nExtendedTargetFeaturesRegNum != kNone,
          .nExtendedTargetFeaturesRegNum = features.nExtendedTargetFeaturesRegNum};
  return KUMO_STATUS_OK;
}

KUMOReturn_t KUMOBase::fail(Status status, const std::string& message) {
  lastError_ = "Error in KUMO: " + message;
  return status;
}

KUMOReturn_t KUMOBase::KUMOXfaceGetError(uint32_t maxMessageLength, uint32_t* actualMessageLength,
                                         char* errorMessage) {
  if (!actualMessageLength || !errorMessage) return KUMO_STATUS_IllegalArgument;
  return onSimulationThread([&] {
    *actualMessageLength = uint32_t(std::min<size_t>(maxMessageLength, lastError_.size() + 1));
    // A text that was cut stays for a second try with more room.
    if (reply(lastError_, maxMessageLength, errorMessage) == KUMO_STATUS_OK) lastError_.clear();
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOXfaceAddCallback(KUMOCallbackObj* callback, const uint8_t* enable) {
  if (!callback || !enable) return KUMO_STATUS_IllegalArgument;
  return onSimulationThread([&] {
    callbacks.add(callback, enable);
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOXfaceRemoveCallback(KUMOCallbackObj* callback) {
  if (!callback) return KUMO_STATUS_ArgNotSupported;
  return onSimulationThread(
      [&] { return callbacks.remove(callback) ? KUMO_STATUS_OK : KUMO_STATUS_IllegalArgument; });
}

// ---- Commands in free text

KUMOReturn_t KUMOBase::KUMOXfaceBypass(uint32_t commandLength, const char* command,
                                       uint32_t maxResponseLength, char* response) {
  if (!command || !commandLength) return KUMO_STATUS_IllegalArgument;
  std::string_view text(command, strnlen(command, commandLength));
  // A keyword only counts when something follows it, were it the terminating zero.
  auto follows = [&](std::string_view keyword) {
    if (commandLength <= keyword.size() || !text.starts_with(keyword)) return false;
    text.remove_prefix(keyword.size());
    return true;
  };
  if (follows("GetFeatures")) {
    if (!maxResponseLength) return KUMO_STATUS_IllegalArgument;
    const Status status = reply("::ORNALUXGEN:", maxResponseLength, response);
    return status == KUMO_STATUS_BufferSize ? KUMO_STATUS_OK : status;
  }
  if (follows("LoadApp:")) return KUMOExecLoadApplication(std::string(text).c_str(), true, false, nullptr);
  if (follows("GetProperty:")) {
    return onSimulationThread([&] {
      std::string value;
      const Status status = getProperty(std::string(text), value);
      if (status != KUMO_STATUS_OK) return status;
      return reply(value, maxResponseLength, response);
    });
  }
  if (follows("getSystemProperty:")) {
    return onSimulationThread([&] {
      if (executionControl.getSystemProperty.isUnbound()) return KUMO_STATUS_GeneralError;
      return reply(executionControl.getSystemProperty(std::string(text)), maxResponseLength, response);
    });
  }
  auto answerNumber = [&](uint32_t number, uint32_t room) {
    if (maxResponseLength < room) return KUMO_STATUS_BufferSize;
    for (int i = 0; i < 4; ++i) response[i] = char(number >> 8 * i);
    return KUMO_STATUS_OK;
  };
  if (follows("GetProfiledRegs")) {
    if (!response) return KUMO_STATUS_IllegalArgument;
    return answerNumber(0, 4 * uint32_t(registers_.size()) + 4);
  }
  if (follows("GetDWARFIndexForRegNumber:")) {
    if (!response) return KUMO_STATUS_IllegalArgument;
    const uint32_t number = findRegister(uint32_t(std::strtoull(std::string(text).c_str(), nullptr, 0)));
    if (number == kNone) return KUMO_STATUS_ArgNotSupported;
    const Status status = answerNumber(registers_[number].declaration.dwarfIndex, 5);
    if (status == KUMO_STATUS_OK) response[4] = '\0';
    return status;
  }
  return KUMO_STATUS_UnknownCommand;
}

// ---- Running, stopping and loading

KUMOExecModeNumber_t KUMOBase::mode() {
  return executionControl.getExecMode.isUnbound() ? KUMO_EXECMODE_Stop : executionControl.getExecMode();
}

void KUMOBase::changeMode(KUMOExecModeNumber_t mode) {
  onModeChange(mode);
  callbacks.modeChange(mode, 0);
}

void KUMOBase::kumoRefresh(uint32_t refreshReason) {
  if (refreshing_ || mode() != KUMO_EXECMODE_Stop) return;
  refreshing_ = true;
  callbacks.refresh(refreshReason);
  refreshing_ = false;
}

KUMOReturn_t KUMOBase::refresh(RefreshReason reason) {
  return onSimulationThread([&] {
    callbacks.refresh(reason);
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOGetTargetInfo(KUMOTargetInfo_t* targetInfo) {
  if (!targetInfo) return KUMO_STATUS_IllegalArgument;
  return onSimulationThread([&] {
    if (executionControl.getTargetInfo.isUnbound()) return KUMO_STATUS_CmdNotSupported;
    return executionControl.getTargetInfo(this, targetInfo);
  });
}

KUMOReturn_t KUMOBase::KUMOExecGetModes(uint32_t startModeIndex, uint32_t desiredNumOfModes,
                                        uint32_t* actualNumOfModes, KUMOExecMode_t* execModes) {
  return copyPage(std::size(kModes), startModeIndex, desiredNumOfModes, actualNumOfModes, execModes,
                  [](size_t i, KUMOExecMode_t& out) {
                    out = {KUMOExecModeNumber_t(i), kModes[i]};
                  });
}

KUMOReturn_t KUMOBase::KUMOExecGetResetLevels(uint32_t startResetLevelIndex, uint32_t desiredNumOfResetLevels,
                                              uint32_t* actualNumOfResetLevels,
                                              KUMOResetLevel_t* resetLevels) {
  return copyPage(std::size(kResetLevels), startResetLevelIndex, desiredNumOfResetLevels,
                  actualNumOfResetLevels, resetLevels, [](size_t i, KUMOResetLevel_t& out) {
                    out = {uint32_t(i), kResetLevels[i]};
                  });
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
  if (!execMode) return KUMO_STATUS_IllegalArgument;
  return onSimulationThread([&] {
    if (executionControl.getExecMode.isUnbound()) return KUMO_STATUS_CmdNotSupported;
    *execMode = executionControl.getExecMode();
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::run() {
  return executionControl.run.isUnbound() ? KUMO_STATUS_CmdNotSupported : executionControl.run();
}

KUMOReturn_t KUMOBase::KUMOExecContinue() {
  return onSimulationThread([&] { return mode() == KUMO_EXECMODE_Run ? KUMO_STATUS_TargetBusy : run(); });
}

KUMOReturn_t KUMOBase::KUMOExecStop() {
  return onSimulationThread([&] {
    return executionControl.stop.isUnbound() ? KUMO_STATUS_CmdNotSupported : executionControl.stop();
  });
}

KUMOReturn_t KUMOBase::KUMOExecReset(uint32_t resetLevel) {
  if (resetLevel >= std::size(kResetLevels)) return KUMO_STATUS_ArgNotSupported;
  return onSimulationThread([&] {
    return executionControl.reset.isUnbound() ? KUMO_STATUS_CmdNotSupported
                                              : executionControl.reset(resetLevel);
  });
}

KUMOReturn_t KUMOBase::KUMOExecLoadApplication(const char* filename, bool loadData, bool /*verbose*/,
                                               const char* parameters) {
  if (!filename) return KUMO_STATUS_IllegalArgument;
  if (!loadData || (parameters && *parameters)) return KUMO_STATUS_ArgNotSupported;
  return onSimulationThread([&] {
    if (mode() == KUMO_EXECMODE_Run) return KUMO_STATUS_TargetBusy;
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
      reply(file, filenameLength, filenamesOut + slot * filenameLength);
      reply("", parametersLength, parametersOut + slot * parametersLength);  // files are loaded without any
    }
    return KUMO_STATUS_OK;
  });
}

// ---- Registers

bool KUMOBase::AddRegister(DebugRegister declaration) {
  const auto number = uint32_t(registers_.size());
  if (declaration.fieldOf != kNone) {
    const uint32_t parent = findRegister(declaration.fieldOf);
    if (parent == kNone) {
      std::printf(
          "KUMOBase::construct, component '%s':  Component register '%s' references no existing compound register with registerId %d. The register is not added.\n",
          instanceName_.c_str(), declaration.name.c_str(), declaration.fieldOf);
      return false;
    }
    registers_[parent].fields.push_back(number);
    declaration.groups = registers_[parent].declaration.groups;
    declaration.isPipeStageField = registers_[parent].declaration.isPipeStageField;
  }
  for (const std::string_view piece : split(declaration.groups, ',')) {
    const std::string_view name = trim(piece);
    if (name.empty()) continue;
    auto group = std::ranges::find(groups_, name, &Group::name);
    if (group == groups_.end()) {
      group = groups_.insert(group, {std::string(name), declaration.inPseudoGroup, {}});
    }
    group->members.push_back(number);
  }
  registers_.push_back({std::move(declaration), {}, {}});
  return true;
}

uint32_t KUMOBase::findRegister(uint32_t id) const {
  for (uint32_t number = 0; number < registers_.size(); ++number) {
    const DebugRegister& declaration = registers_[number].declaration;
    if (declaration.id == id && declaration.fieldOf == kNone) return number;
  }
  return kNone;
}

KUMORegDesc_t KUMOBase::describe(uint32_t number) const {
  const auto& [declaration, fields, text] = registers_[number];
  return {.name = declaration.name,
          .description = declaration.description,
          .regNumber = number,
          .bitsWide = declaration.bits,
          .hasSideEffects = declaration.hasSideEffects,
          .details = {fields.empty() ? KUMO_REGTYPE_Simple : KUMO_REGTYPE_Compound, uint32_t(fields.size())},
          .display = declaration.display,
          .symbols = {uint32_t(declaration.symbols.size()), declaration.symbols.data()},
          .fpFormat = declaration.fpFormat,
          .lsbOffset = declaration.lsbOffset,
          .dwarfIndex = declaration.dwarfIndex,
          .isPipeStageField = declaration.isPipeStageField,
          .attribute = declaration.attribute};
}

KUMOReturn_t KUMOBase::KUMORegGetGroups(uint32_t groupIndex, uint32_t desiredNumOfRegGroups,
                                        uint32_t* actualNumOfRegGroups, KUMORegGroup_t* reg) {
  return copyPage(
      groups_.size(), groupIndex, desiredNumOfRegGroups, actualNumOfRegGroups, reg,
      [&](size_t i, KUMORegGroup_t& out) {
        const Group& group = groups_[i];
        out = {uint32_t(i), group.name, uint32_t(group.members.size()), group.name, group.isPseudo};
      });
}

KUMOReturn_t KUMOBase::KUMORegGetMap(uint32_t groupID, uint32_t startRegisterIndex,
                                     uint32_t desiredNumOfRegisters, uint32_t* actualNumOfRegisters,
                                     KUMORegDesc_t* reg) {
  std::vector<uint32_t> members;
  for (uint32_t group = 0; group < groups_.size(); ++group) {
    const auto& more = groups_[group].members;
    if (groupID == group || groupID == kNone) members.insert(members.end(), more.begin(), more.end());
  }
  return copyPage(members.size(), startRegisterIndex, desiredNumOfRegisters, actualNumOfRegisters, reg,
                  [&](size_t i, KUMORegDesc_t& out) { out = describe(members[i]); });
}

KUMOReturn_t KUMOBase::KUMORegGetCompound(uint32_t reg, uint32_t componentIndex,
                                          uint32_t desiredNumOfComponents, uint32_t* actualNumOfcomponents,
                                          uint32_t* components) {
  static const std::vector<uint32_t> none;
  return copyPage(reg < registers_.size() ? registers_[reg].fields : none, componentIndex,
                  desiredNumOfComponents, actualNumOfcomponents, components);
}

const DebugAccess& KUMOBase::accessOf(const DebugRegister& declaration) const {
  const bool ownAccess = declaration.access.read || declaration.access.write || declaration.fieldOf == kNone;
  return ownAccess ? declaration.access : registers_[findRegister(declaration.fieldOf)].declaration.access;
}

template <class Serve>
KUMOReturn_t KUMOBase::serveRegisters(uint32_t count, KUMORegValue_t* values, uint32_t* actual, Serve serve) {
  if (!values || !actual) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  return onSimulationThread([&] {
    for (; *actual < count && values[*actual].regNumber < registers_.size(); ++*actual) {
      KUMORegValue_t& value = values[*actual];
      const Status status = serve(registers_[value.regNumber], value);
      if (status != KUMO_STATUS_OK) return status;
    }
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMORegRead(uint32_t regCount, KUMORegValue_t* reg, uint32_t* numRegsRead,
                                   bool /*doSideEffects*/) {
  return serveRegisters(regCount, reg, numRegsRead, [&](RegisterEntry& target, KUMORegValue_t& value) {
    if (value.attribute == KUMO_REG_WRITE_ONLY || value.attribute == KUMO_REG_WRITE_ONLY_RESTRICTED) {
      return KUMO_STATUS_PermissionDenied;
    }
    const DebugRegister& declaration = target.declaration;
    const DebugAccess& access = accessOf(declaration);
    const size_t first = size_t(kPiece) * value.offset128;
    std::string bytes;
    if (isText(declaration)) {
      // Later pieces belong to the text that the first one came from.
      if (first == 0) target.text = access.read ? access.read() : "";
      bytes = target.text;
    } else {
      bytes = extractBits(access.read ? access.read() : "", declaration.lsbOffset, declaration.bits);
    }
    value.bytes = {};
    if (first < bytes.size()) bytes.copy(reinterpret_cast<char*>(value.bytes.data()), kPiece, first);
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMORegWrite(uint32_t regCount, KUMORegValue_t* reg, uint32_t* numOfRegsWritten,
                                    bool /*doSideEffects*/) {
  const Status status =
      serveRegisters(regCount, reg, numOfRegsWritten, [&](RegisterEntry& target, KUMORegValue_t& value) {
        const DebugRegister& declaration = target.declaration;
        if (declaration.attribute == KUMO_REG_READ_ONLY ||
            declaration.attribute == KUMO_REG_READ_ONLY_RESTRICTED) {
          return KUMO_STATUS_PermissionDenied;
        }
        const DebugAccess& access = accessOf(declaration);
        if (!access.write) return KUMO_STATUS_OK;
        if (isText(declaration)) {
          const auto* piece = reinterpret_cast<const char*>(value.bytes.data());
          const size_t length = strnlen(piece, kPiece);
          if (value.offset128 == 0) target.text.clear();
          target.text.append(piece, length);
          if (length < kPiece) access.write(target.text);  // a full piece has a successor
          return KUMO_STATUS_OK;
        }
        const uint32_t first = 8 * kPiece * value.offset128;
        if (first >= declaration.bits) return KUMO_STATUS_OK;
        const uint32_t count = std::min(declaration.bits - first, 8 * kPiece);
        // Reading may have effects: only when there are other bits to keep.
        const bool isWhole =
            count == declaration.bits && declaration.fieldOf == kNone && declaration.lsbOffset == 0;
        std::string bytes = isWhole || !access.read ? "" : access.read();
        replaceBits(bytes, declaration.lsbOffset + first, count, value.bytes.data());
        access.write(bytes);
        return KUMO_STATUS_OK;
      });
  if (status == KUMO_STATUS_OK && *numOfRegsWritten) refresh(RefreshRegisters);
  return status;
}

uint64_t KUMOBase::KUMOGetPC() {
  KUMORegValue_t value{.regNumber = features.nPCRegNum};
  uint32_t read = 0;
  KUMORegRead(1, &value, &read, false);
  return read ? DebugAccess::fromBytes<uint64_t>({value.bytes.begin(), value.bytes.end()}) : 0;
}

// ---- Parameters

void KUMOBase::AddParameter(DebugParameter parameter) { parameters_.push_back(std::move(parameter)); }

KUMOReturn_t KUMOBase::KUMOGetParameters(uint32_t startIndex, uint32_t desiredNumOfParams,
                                         uint32_t* actualNumOfParams, KUMOParameterInfo_t* params) {
  const Status status =
      copyPage(parameters_.size(), startIndex, desiredNumOfParams, actualNumOfParams, params,
               [&](size_t i, KUMOParameterInfo_t& out) { out = parameters_[i].info(); });
  return status == KUMO_STATUS_OK && parameters_.empty() ? KUMO_STATUS_CmdNotSupported : status;
}

KUMOReturn_t KUMOBase::KUMOGetParameterInfo(const char* parameterName, KUMOParameterInfo_t* param) {
  if (!parameterName || !param) return KUMO_STATUS_IllegalArgument;
  if (parameters_.empty()) return KUMO_STATUS_CmdNotSupported;
  for (const DebugParameter& parameter : parameters_) {
    const KUMOParameterInfo_t info = parameter.info();
    if (info.name != parameterName) continue;
    *param = info;
    return KUMO_STATUS_OK;
  }
  return KUMO_STATUS_GeneralError;
}

const DebugParameter* KUMOBase::findParameter(uint32_t id) const {
  const auto found = std::ranges::find(parameters_, id, &DebugParameter::id);
  return found == parameters_.end() ? nullptr : &*found;
}

/// A text can't be asked for as a number, nor a number as a text.
static bool fits(const DebugParameter& parameter, KUMOParameterType_t type) {
  const bool isKnown = type == KUMO_PARAM_STRING || type == KUMO_PARAM_BOOL || type == KUMO_PARAM_INT;
  return isKnown && (type == KUMO_PARAM_STRING) == (parameter.dataType == KUMO_PARAM_STRING);
}

KUMOReturn_t KUMOBase::KUMOGetParameterValues(uint32_t parameterCount, uint32_t* actualNumOfParamsRead,
                                              KUMOParameterValue_t* paramValuesOut) {
  if (!actualNumOfParamsRead || !paramValuesOut) return KUMO_STATUS_IllegalArgument;
  *actualNumOfParamsRead = 0;
  return onSimulationThread([&] {
    for (; *actualNumOfParamsRead < parameterCount; ++*actualNumOfParamsRead) {
      KUMOParameterValue_t& value = paramValuesOut[*actualNumOfParamsRead];
      const DebugParameter* parameter = findParameter(value.parameterID);
      if (!parameter || !fits(*parameter, value.dataType) || !parameter->access.read)
        return KUMO_STATUS_GeneralError;
      const std::string bytes = parameter->access.read();
      if (value.dataType == KUMO_PARAM_STRING) {
        value.stringValue = bytes;
      } else {
        value.intValue = DebugAccess::fromBytes<int64_t>(bytes);
      }
    }
    return KUMO_STATUS_OK;
  });
}

KUMOReturn_t KUMOBase::KUMOSetParameters(uint32_t parameterCount, KUMOParameterValue_t* parameters,
                                         KUMOFactoryErrorMessage_t* error) {
  if (!error) return KUMO_STATUS_IllegalArgument;
  *error = {};
  if (!parameterCount) return KUMO_STATUS_OK;
  if (!parameters) {
    error->errorCode = 11;
    error->message = "Argument 'params' must not be NULL";
    return KUMO_STATUS_IllegalArgument;
  }
  return onSimulationThread([&] {
    for (uint32_t i = 0; i < parameterCount; ++i) {
      const KUMOParameterValue_t& value = parameters[i];
      const DebugParameter* parameter = findParameter(value.parameterID);
      if (!parameter) {
        error->errorCode = 10;
        error->message = formatText(
            "Invalid parameter ID %d (note that the parameter IDs reported by KUMOFactory::GetParameters()                          can not be used for KUMO::KUMOSetParameters(), instead the ones reported by KUMO::KUMOGetparameters()                          of the same KUMO interface must be used)\n",
            value.parameterID);
        return KUMO_STATUS_GeneralError;
      }
      if (!fits(*parameter, value.dataType)) return KUMO_STATUS_GeneralError;
      if (!parameter->access.write) return KUMO_STATUS_IllegalArgument;
      parameter->access.write(value.dataType == KUMO_PARAM_STRING ? value.stringValue.str()
                                                                  : DebugAccess::toBytes(value.intValue));
    }
    callbacks.refresh(RefreshParameters);
    return KUMO_STATUS_OK;
  });
}

// ---- Memory

uint32_t KUMOBase::AddMemorySpace(DebugMemorySpace space) {
  spaces_.push_back(std::move(space));
  return uint32_t(spaces_.size() - 1);
}

KUMOReturn_t KUMOBase::KUMOMemGetSpaces(uint32_t startMemSpaceIndex, uint32_t desiredNumOfMemSpaces,
                                        uint32_t* actualNumOfMemSpaces, KUMOMemSpaceDesc_t* memSpaces) {
  return copyPage(spaces_.size(), startMemSpaceIndex, desiredNumOfMemSpaces, actualNumOfMemSpaces, memSpaces,
                  [&](size_t i, KUMOMemSpaceDesc_t& out) {
                    const DebugMemorySpace& space = spaces_[i];
                    out = {.memSpaceName = space.name,
                           .description = space.description,
                           .memSpaceId = uint32_t(i),
                           .bitsPerMau = space.bitsPerMau,
                           .maxAddress = space.maxAddress,
                           .nrMemBlocks = uint32_t(space.blocks.size()),
                           .isProgramMemory = space.isProgramMemory,
                           .isVirtualMemory = space.isVirtualMemory,
                           .isCache = space.isCache,
                           .endianness = space.endianness,
                           .invariance = space.invariance,
                           .dwarfMemSpaceId = out.dwarfMemSpaceId,  // as the caller had them
                           .canonicalMemoryNumber = out.canonicalMemoryNumber};
                  });
}

KUMOReturn_t KUMOBase::KUMOMemGetBlocks(uint32_t memorySpace, uint32_t memBlockIndex,
                                        uint32_t desiredNumOfMemBlocks, uint32_t* actualNumOfMemBlocks,
                                        KUMOMemBlockInfo_t* memBlocks) {
  static const std::vector<DebugMemoryBlock> none;
  const auto& blocks = memorySpace < spaces_.size() ? spaces_[memorySpace].blocks : none;
  return copyPage(blocks.size(), memBlockIndex, desiredNumOfMemBlocks, actualNumOfMemBlocks, memBlocks,
                  [&](size_t i, KUMOMemBlockInfo_t& out) {
                    const DebugMemoryBlock& block = blocks[i];
                    out = {.name = block.name,
                           .description = block.description,
                           .id = uint16_t(i),
                           .parentID = block.parentID,
                           .startAddr = block.start,
                           .endAddr = block.start + block.size - 1,
                           .cyclesToAccess = block.cyclesToAccess,
                           .readWrite = !block.write  ? KUMO_MEM_ReadOnly
                                        : !block.read ? KUMO_MEM_WriteOnly
                                                      : KUMO_MEM_ReadWrite,
                           .endianness = block.endianness,
                           .invariance = block.invariance};
                    std::ranges::copy(block.unitSizes, out.supportedMultiplesOfMAU.begin());
                  });
}

const DebugMemoryBlock* KUMOBase::findMemoryBlock(const KUMOAddress_t& address) const {
  if (address.spaceId >= spaces_.size()) return nullptr;
  for (const DebugMemoryBlock& block : spaces_[address.spaceId].blocks) {
    if (address.addr >= block.start && address.addr - block.start < block.size) return &block;
  }
  return nullptr;
}

template <class Function, class Data>
KUMOReturn_t KUMOBase::accessMemory(const KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                                    Data* data, uint32_t* actual, bool doSideEffects,
                                    Function DebugMemoryBlock::*function) {
  if (!data || !actual) return KUMO_STATUS_IllegalArgument;
  *actual = 0;
  if (units == 0) return KUMO_STATUS_OK;
  if (unitSize == 0) return KUMO_STATUS_IllegalArgument;
  const KUMOAddress_t& address = start.location;
  const DebugMemoryBlock* block = findMemoryBlock(address);
  if (!block) return KUMO_STATUS_ArgNotSupported;
  const uint32_t bytesPerMau = (spaces_[address.spaceId].bitsPerMau + 7) / 8;
  const uint32_t maus = unitSize / bytesPerMau;
  const bool isSupported = maus == 1 || std::ranges::find(block->unitSizes, maus) != block->unitSizes.end();
  if (unitSize % bytesPerMau || !isSupported) return KUMO_STATUS_ArgNotSupported;
  if (!(block->*function)) return KUMO_STATUS_PermissionDenied;

  const uint64_t room = (block->size - (address.addr - block->start)) / maus;
  const size_t size = size_t(std::min<uint64_t>(units, room)) * unitSize;
  return onSimulationThread([&] {
    const size_t done = (block->*function)(address.addr, data, size, unitSize, doSideEffects);
    *actual = uint32_t(done / unitSize);
    return done == size ? KUMO_STATUS_OK : KUMO_STATUS_GeneralError;
  });
}

KUMOReturn_t KUMOBase::KUMOMemRead(const KUMOFullAddress_t& startAddress, uint32_t unitsToRead,
                                   uint32_t unitSizeInBytes, uint8_t* data, uint32_t* actualNumOfUnitsRead,
                                   bool doSideEffects) {
  return accessMemory(startAddress, unitsToRead, unitSizeInBytes, data, actualNumOfUnitsRead, doSideEffects,
                      &DebugMemoryBlock::read);
}

KUMOReturn_t KUMOBase::KUMOMemWrite(const KUMOFullAddress_t& startAddress, uint32_t unitsToWrite,
                                    uint32_t unitSizeInBytes, const uint8_t* data,
                                    uint32_t* actualNumOfUnitsWritten, bool doSideEffects) {
  const Status status = accessMemory(startAddress, unitsToWrite, unitSizeInBytes, data,
                                     actualNumOfUnitsWritten, doSideEffects, &DebugMemoryBlock::write);
  if (status != KUMO_STATUS_OK || unitsToWrite == 0) return status;
  if (*actualNumOfUnitsWritten < unitsToWrite) return KUMO_STATUS_GeneralError;  // the block ended first
  return refresh(RefreshMemory);
}

KUMOFullAddress_t KUMOBase::KUMOVirtualToPhysical(const KUMOFullAddress_t& vaddr) {
  KUMOFullAddress_t result{.location = {kNone, ~uint64_t(0)}};
  const DebugMemoryBlock* block = findMemoryBlock(vaddr.location);
  if (!block || !block->translate) return result;
  onSimulationThread([&] {
    uint64_t physical = 0;
    if (block->translate(vaddr.location.addr, physical)) result.location = {vaddr.location.spaceId, physical};
    return KUMO_STATUS_OK;
  });
  return result;
}

KUMOFullAddress_t KUMOBase::KUMOPhysicalToVirtual(const KUMOFullAddress_t&) {
  return {.location = {kNone, 0}};
}

}  // namespace kt
