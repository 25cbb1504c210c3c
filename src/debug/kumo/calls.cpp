#include "debug/kumo/calls.h"

#include <cstdio>
#include <cstdlib>
#include <map>

#include "debug/kumo/broker.h"
#include "debug/kumo/diagnostics.h"
#include "debug/kumo/target_server.h"
#include "foundations/numbers.h"
#include "foundations/text.h"

namespace kumo {

using namespace eslapi;

namespace {

constexpr size_t kLongestCommand = 100'000;

/// Older debuggers send a word, of which the lowest byte counts. Newer ones send a byte.
bool readSideEffects(Call& call) {
  return call.in.version() >= kVersion6 ? call.in.get<bool>() : call.in.get() & 0xFF;
}

// ---- The interface itself

void addReference(Call& call) { call.out.put(uint16_t{1}).put(KUMO_STATUS_OK); }

void release(Call& call) { call.out.put(call.in.get<uint16_t>()).put(KUMO_STATUS_OK); }

void getError(Call& call) {
  const uint32_t room = call.in.get();
  std::string message(std::min<size_t>(room, kLongestCommand), '\0');
  uint32_t length = 0;
  const auto status =
      call.target.KUMOXfaceGetError(static_cast<uint32_t>(message.size()), &length, message.data());
  if (status != KUMO_STATUS_OK) length = 0;
  call.out.put(length).text(message, std::max(length, 1u)).put(status);
}

void addCallback(Call& call) {
  Events events{};
  size_t count = events.size();
  if (call.in.version() == kFirstVersion) count = KUMO_CB_ProfileResourceAccess;  // the first newer event
  for (size_t event = 0; event < count; ++event) events[event] = call.in.get<bool>();
  call.server.subscribe(call.channel, events);
  call.out.put(call.server.acceptsCallbacks() ? KUMO_STATUS_OK : KUMO_STATUS_CmdNotSupported);
}

void removeCallback(Call& call) {
  call.server.unsubscribe(call.channel);
  call.server.broker.unsubscribe(call.channel);
  call.out.put(KUMO_STATUS_OK);
}

/// Parses "7.1", or "7" for 7.0.
uint32_t parseVersion(const std::string& text) {
  const size_t point = text.find('.');
  const int minor = point == std::string::npos ? 0 : std::atoi(text.c_str() + point + 1);
  return static_cast<uint32_t>(std::atoi(text.c_str())) << 16 | (minor & 0xFFFF);
}

void bypass(Call& call) {
  constexpr std::string_view kVersion = "PRVO_VERSION ", kInput = "AcceptsAppliInput";
  const uint32_t length = call.in.get();
  if (length > kLongestCommand) throw BadPacket("a command is too long");
  std::string command(call.in.text(length));
  const auto room = blockSize(call.in.get(), 1);
  if (!room) throw BadPacket("a response would be too long");
  if (command.starts_with(kVersion)) {
    call.server.latestVersion = call.channel.announcedVersion = parseVersion(command.substr(kVersion.size()));
    call.out.put(KUMO_STATUS_OK);
    return;
  }
  std::string response(*room, '\0');
  KUMOReturn_t status = KUMO_STATUS_OK;
  if (command.starts_with(kInput)) {
    const size_t colon = command.find(':');
    call.server.acceptInput(call.channel, colon == command.npos ? "Debugger" : command.substr(colon + 1));
  } else {
    command.resize(length);
    status = call.target.KUMOXfaceBypass(length, command.c_str(), static_cast<uint32_t>(response.size()),
                                         response.data());
  }
  call.out.bytes(response).put(status);
}

// ---- Parameters

void setParameters(Call& call) {
  auto values = readRecords<KUMOParameterValue_t>(call, call.in.get());
  KUMOFactoryErrorMessage_t error;
  const auto status =
      call.target.KUMOSetParameters(static_cast<uint32_t>(values.size()), values.data(), &error);
  call.out.put(error).put(status);
}

void getParameterValues(Call& call) {
  const uint32_t count = call.in.get();
  auto values = makeRecords<KUMOParameterValue_t>(count);
  if (call.in.version() > kTaggedVersion) {
    for (KUMOParameterValue_t& value : values) {
      value.parameterID = call.in.get();
      value.dataType = call.in.get<KUMOParameterType_t>();
    }
  }
  uint32_t actual = 0;
  const auto status = call.target.KUMOGetParameterValues(count, &actual, values.data());
  putRecords(call, values, actual, status);
}

// ---- Registers and memory

void writeRegisters(Call& call) {
  auto values = readRecords<KUMORegValue_t>(call, call.in.get());
  const bool sideEffects = call.in.get() & 0xFF;
  uint32_t written = 0;
  const auto status =
      call.target.KUMORegWrite(static_cast<uint32_t>(values.size()), values.data(), &written, sideEffects);
  call.out.put(written).put(status);
}

void readRegisters(Call& call) {
  auto values = readRecords<KUMORegValue_t>(call, call.in.get());
  const bool sideEffects = call.in.get<bool>();
  uint32_t read = 0;
  const auto status =
      call.target.KUMORegRead(static_cast<uint32_t>(values.size()), values.data(), &read, sideEffects);
  putRecords(call, values, read, status);
}

const uint8_t* bytesOf(std::string_view data) { return reinterpret_cast<const uint8_t*>(data.data()); }

void writeMemory(Call& call) {
  const auto address = call.in.get<KUMOFullAddress_t>();
  const uint32_t units = call.in.get(), unitSize = call.in.get();
  uint32_t written = 0;
  KUMOReturn_t status = KUMO_STATUS_IllegalArgument;
  if (const auto size = blockSize(units, unitSize)) {
    const std::string_view data = call.in.bytes(*size);
    const bool sideEffects = readSideEffects(call);
    status = call.target.KUMOMemWrite(address, units, unitSize, bytesOf(data), &written, sideEffects);
  }
  call.out.put(written).put(status);
}

void readMemory(Call& call) {
  const auto address = call.in.get<KUMOFullAddress_t>();
  const uint32_t units = call.in.get(), unitSize = call.in.get();
  const bool sideEffects = readSideEffects(call);
  uint32_t read = 0;
  KUMOReturn_t status = KUMO_STATUS_IllegalArgument;
  std::string data;
  if (const auto size = blockSize(units, unitSize)) {
    data.resize(*size);
    status = call.target.KUMOMemRead(address, units, unitSize, reinterpret_cast<uint8_t*>(data.data()), &read,
                                     sideEffects);
    data.resize(size_t{std::min(read, units)} * unitSize);
  }
  call.out.put(read).bytes(data).put(status);
}

/// The contents of some cache lines: their data, and the tag of each line, whether it is dirty and whether it
/// is valid.
struct CacheLines {
  CacheLines(Call& call, uint32_t spaceId, uint32_t lines) : count(lines) {
    KUMOCacheInfo_t info;
    if (call.target.KUMOGetCacheInfo(spaceId, &info) != KUMO_STATUS_OK) {
      call.channel.reportFault(stderr, "KUMOServer::handleRequest: cannot get cache len size");
    } else if (!blockSize(lines, info.cacheLineSize + 3)) {
      call.channel.reportFault(stderr, "KUMOServer::handleRequest: cannot allocate data buffer");
    } else {
      lineSize = info.cacheLineSize;
      data.resize(size_t{lines} * lineSize);
      tags.resize(lines);
      dirty = std::make_unique<bool[]>(lines);
      valid = std::make_unique<bool[]>(lines);
    }
  }
  /// False if there is no such cache, or if the lines would take too much memory. The call then gets no
  /// answer.
  bool exist() const { return dirty != nullptr; }

  uint32_t count;
  uint32_t lineSize = 0;
  std::string data;
  std::vector<uint8_t> tags;
  std::unique_ptr<bool[]> dirty, valid;
};

void readCache(Call& call) {
  const auto address = call.in.get<KUMOAddress_t>();
  CacheLines lines(call, address.spaceId, call.in.get());
  const bool sideEffects = call.in.get();
  if (!(call.isAnswered = lines.exist())) return;
  uint32_t read = 0;
  const auto status =
      call.target.KUMOCacheRead(address, lines.count, reinterpret_cast<uint8_t*>(lines.data.data()),
                                lines.tags.data(), lines.dirty.get(), lines.valid.get(), &read, sideEffects);
  read = std::min(read, lines.count);
  call.out.put(read).bytes(std::string_view(lines.data).substr(0, size_t{read} * lines.lineSize));
  for (uint32_t i = 0; i < read; ++i) call.out.put(lines.tags[i]).put(lines.dirty[i]).put(lines.valid[i]);
  call.out.put(status);
}

void writeCache(Call& call) {
  const auto address = call.in.get<KUMOAddress_t>();
  CacheLines lines(call, address.spaceId, call.in.get());
  if (!(call.isAnswered = lines.exist())) return;
  lines.data = call.in.bytes(lines.data.size());
  for (uint32_t i = 0; i < lines.count; ++i) {
    lines.tags[i] = call.in.get<uint8_t>();
    lines.dirty[i] = call.in.get<bool>();
    lines.valid[i] = call.in.get<bool>();
  }
  const bool sideEffects = call.in.get();
  uint32_t written = 0;
  const auto status = call.target.KUMOCacheWrite(address, lines.count, bytesOf(lines.data), lines.tags.data(),
                                                 lines.dirty.get(), lines.valid.get(), &written, sideEffects);
  call.out.put(written).put(status);
}

// ---- Breakpoints and execution

void setBreakpoint(Call& call) {
  auto request = call.in.get<KUMOBptRequest_t>();
  uint32_t number = 0;
  const auto status = call.target.KUMOBptSet(&request, &number);
  call.out.put(number).put(status);
}

void getLoadedApplications(Call& call) {
  const uint32_t start = call.in.get(), desired = call.in.get();
  const uint32_t fileLength = call.in.get(), parametersLength = call.in.get();
  uint32_t actual = 0;
  KUMOReturn_t status = KUMO_STATUS_IllegalArgument;
  std::string files, parameters;
  if (blockSize(desired, uint64_t{fileLength} + parametersLength)) {
    files.resize(size_t{desired} * fileLength);
    parameters.resize(size_t{desired} * parametersLength);
    status = call.target.KUMOExecGetLoadedApplications(start, desired, &actual, files.data(), fileLength,
                                                       parameters.data(), parametersLength);
    actual = std::min(actual, desired);
    files.resize(size_t{actual} * fileLength);
    parameters.resize(size_t{actual} * parametersLength);
  }
  call.out.put(actual).bytes(files).bytes(parameters).put(status);
}

/// The user has typed something for a program that is waiting for input.
void notifyInput(Call& call) {
  const bool isForConsole = call.in.get() == kNone;
  if (isForConsole) call.server.inputIsReady();
  call.out.put(isForConsole ? KUMO_STATUS_OK : KUMO_STATUS_CmdNotSupported);
}

/// Accepts the name of a file, which isn't needed.
void setApplication(Call& call) { call.out.put(KUMO_STATUS_OK); }

void refuse(Call& call) { call.out.put(KUMO_STATUS_CmdNotSupported); }

void refuseList(Call& call) { call.out.put(uint32_t{0}).put(KUMO_STATUS_CmdNotSupported); }

constexpr auto kGetPC = static_cast<uint64_t (KUMO::*)()>(&KUMO::KUMOGetPC);
constexpr auto kGetPC2 = static_cast<uint64_t (KUMO::*)(bool*)>(&KUMO::KUMOGetPC);

constexpr CallRow kCalls[] = {
    {0, "PRVO_XFACE_ADDREF", addReference},
    {1, "PRVO_XFACE_RELEASE", release},
    {2, "PRVO_XFACE_GETFEATURES", plain<&KUMO::KUMOXfaceGetFeatures>},
    {3, "PRVO_XFACE_GETERROR", getError},
    {4, "PRVO_XFACE_ADDCALLBACK", addCallback},
    {5, "PRVO_XFACE_REMOVECALLBACK", removeCallback},
    {6, "PRVO_XFACE_BYPASS", bypass},
    {7, "PRVO_BPT_GETLIST", list<&KUMO::KUMOBptGetList>},
    {8, "PRVO_BPT_SET", setBreakpoint},
    {9, "PRVO_BPT_CLEAR", plain<&KUMO::KUMOBptClear>},
    {10, "PRVO_BPT_CONFIGURE", plain<&KUMO::KUMOBptConfigure>},
    {11, "PRVO_EXEC_GETMODES", list<&KUMO::KUMOExecGetModes>},
    {12, "PRVO_EXEC_GETRESETLEVELS", list<&KUMO::KUMOExecGetResetLevels>},
    {13, "PRVO_EXEC_SETMODE", plain<&KUMO::KUMOExecSetMode>},
    {14, "PRVO_EXEC_GETMODE", plain<&KUMO::KUMOExecGetMode>},
    {15, "PRVO_EXEC_SINGLESTEP", plain<&KUMO::KUMOExecSingleStep>},
    {16, "PRVO_EXEC_RESET", plain<&KUMO::KUMOExecReset>},
    {17, "PRVO_EXEC_CONTINUE", plain<&KUMO::KUMOExecContinue>},
    {18, "PRVO_EXEC_STOP", plain<&KUMO::KUMOExecStop>},
    {19, "PRVO_EXEC_GETEXCEPTIONS", list<&KUMO::KUMOExecGetExceptions>},
    {20, "PRVO_EXEC_ASSERTEXCEPTION", plain<&KUMO::KUMOExecAssertException>},
    {21, "PRVO_EXEC_GETPIPESTAGES", list<&KUMO::KUMOExecGetPipeStages>},
    {22, "PRVO_MEM_GETSPACES", list<&KUMO::KUMOMemGetSpaces>},
    {23, "PRVO_MEM_GETBLOCKS", list<&KUMO::KUMOMemGetBlocks>},
    {24, "PRVO_MEM_WRITE", writeMemory},
    {25, "PRVO_MEM_READ", readMemory},
    {26, "PRVO_MEM_GETOVERLAYS", list<&KUMO::KUMOMemGetOverlays>},
    {27, "PRVO_REG_GETGROUPS", list<&KUMO::KUMORegGetGroups, StatusBehindCount>},
    {28, "PRVO_REG_GETMAP", list<&KUMO::KUMORegGetMap, StatusBehindCount>},
    {29, "PRVO_REG_GETCOMPOUND", list<&KUMO::KUMORegGetCompound>},
    {30, "PRVO_REG_WRITE", writeRegisters},
    {31, "PRVO_REG_READ", readRegisters},
    {98, "PRVO_CACHE_GETINFO", plain<&KUMO::KUMOGetCacheInfo>},
    {99, "PRVO_CACHE_READ", readCache},
    {100, "PRVO_CACHE_WRITE", writeCache},
    {102, "PRVO_GET_PARAMETERS", list<&KUMO::KUMOGetParameters>},
    {103, "PRVO_SET_PARAMETERS", setParameters},
    {104, "PRVO_SEMI_HOSTING_GET_INPUT_CHANNELS", refuseList},
    {105, "PRVO_SEMI_HOSTING_SEND_INPUT", refuse},
    {106, "PRVO_CONSOLE_GET_CHANNELS", refuseList},
    {107, "PRVO_CONSOLE_NOTIFY_INPUT", notifyInput},
    {108, "PRVO_EXEC_TO", refuse},
    {109, "PRVO_EXEC_WHILE", refuse},
    {110, "PRVO_EXEC_GET_PIPE_STAGE_FIELDS", list<&KUMO::KUMOExecGetPipeStageFields>},
    {111, "PRVO_EXEC_SET_APPLICATION", setApplication},
    {112, "PRVO_EXEC_SET_APPLICATION_PARAMETERS", refuse},
    {113, "PRVO_EXEC_GET_INSTRUCTION_COUNT", plain<&KUMO::KUMOGetInstructionCount>},
    {114, "PRVO_EXEC_GET_CYCLE_COUNT", plain<&KUMO::KUMOGetCycleCount>},
    {115, "PRVO_GET_PC", plain<kGetPC>},
    {116, "PRVO_GET_PC2", plain<kGetPC2>},
    {117, "PRVO_VIRTUAL_TO_PHYSICAL", plain<&KUMO::KUMOVirtualToPhysical>},
    {118, "PRVO_PHYSICAL_TO_VIRTUAL", plain<&KUMO::KUMOPhysicalToVirtual>},
    {138, "KUMO_BPT_READ", plain<&KUMO::KUMOBptRead>},
    {139, "KUMO_EXEC_GET_LOADED_APPLICATIONS", getLoadedApplications},
    {140, "KUMO_EXEC_LOAD_APPLICATION", plain<&KUMO::KUMOExecLoadApplication>},
    {141, "KUMO_EXEC_UNLOAD_APPLICATION", plain<&KUMO::KUMOExecUnloadApplication>},
    {142, "KUMO_GET_COMMITED_PCS", list<&KUMO::KUMOGetCommitedPCs>},
    {143, "KUMO_GET_PARAMETER_INFO", plain<&KUMO::KUMOGetParameterInfo>},
    {144, "KUMO_GET_PARAMETER_VALUES", getParameterValues},
    {145, "KUMO_GET_TARGET_INFO", plain<&KUMO::KUMOGetTargetInfo>},
};

constexpr const char* kCallbackNames[] = {
    "KUMO_CB_AppliOpen",
    "KUMO_CB_AppliInput",
    "KUMO_CB_AppliOutput",
    "KUMO_CB_AppliClose",
    "KUMO_CB_String",
    "KUMO_CB_ModeChange",
    "KUMO_CB_Reset",
    "KUMO_CB_CycleTick",
    "KUMO_CB_KillInterface",
    "KUMO_CB_Bypass",
    "KUMO_CB_LookupSymbol",
    "KUMO_CB_DisasmNotifyModeChange",
    "KUMO_CB_DisasmNotifyFileChange",
    "KUMO_CB_Refresh",
    "KUMO_CB_ProfileResourceAccess",
    "KUMO_CB_ProfileRegisterHazard",
};

const CallRow* findCall(uint32_t id) {
  static const auto rows = [] {
    std::map<uint32_t, const CallRow*> rows;
    for (const auto calls : {targetCalls(), simulationCalls(), disassemblerCalls(), profilingCalls()})
      for (const CallRow& row : calls) rows[row.id] = &row;
    return rows;
  }();
  const auto found = rows.find(id);
  return found == rows.end() ? nullptr : found->second;
}

}  // namespace

std::span<const CallRow> targetCalls() { return kCalls; }

const char* packetName(PacketKind kind, uint32_t id) {
  if (kind != CallPacket) return kt::nameIn(kCallbackNames, id, "Unknown Call");
  const CallRow* const row = findCall(id);
  return row ? row->name : "Unknown Call";
}

void answerCall(TargetServer& server, Channel& channel, std::optional<uint32_t> sequence, PacketReader in) {
  const uint32_t id = in.get();
  const CallRow* const row = findCall(id);
  const auto answer = [&](uint32_t version) {
    PacketWriter packet(version);
    if (sequence) packet.put(TaggedPacket).put(*sequence);
    packet.put(CallPacket).put(id);
    return packet;
  };
  const auto refuse = [&](KUMOReturn_t status) { channel.send(answer(channel.version()).put(status).all()); };
  if (!row || !row->answer) return refuse(KUMO_STATUS_UnknownCommand);
  try {
    Call call{server, server.target, channel, in, answer(channel.version())};
    row->answer(call);
    if (call.isAnswered) channel.send(call.out.all());
  } catch (const BadPacket& fault) {
    complain(1, "%s from channel id %u: %s", row->name, channel.id, fault.what());
    refuse(KUMO_STATUS_IllegalArgument);
  } catch (const std::exception& error) {
    complain(1, "%s from channel id %u: %s", row->name, channel.id, error.what());
    refuse(KUMO_STATUS_GeneralError);
  } catch (...) {  // plug-ins may throw anything
    complain(1, "%s from channel id %u: unknown exception", row->name, channel.id);
    refuse(KUMO_STATUS_GeneralError);
  }
}

}  // namespace kumo
