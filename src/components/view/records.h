// The plain records that debuggers, plug-ins and the engine exchange with a component's debug view. Every
// record lists its fields once; comparison, the wire format, XML and JSON all follow that list.
#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "foundations/list_of.h"

namespace eslapi {

/// A text of fixed size inside a record: always terminated, filled up with zeros, and cut if it is too long.
template <size_t Size>
class FixedText {
 public:
  constexpr FixedText() = default;
  constexpr FixedText(std::string_view text) { assign(text); }
  constexpr FixedText(const char* text) { assign(text ? std::string_view(text) : std::string_view()); }
  FixedText(const std::string& text) { assign(text); }

  constexpr std::string_view view() const {
    return {text_, size_t(std::find(text_, text_ + Size, '\0') - text_)};
  }
  constexpr operator std::string_view() const { return view(); }
  std::string str() const { return std::string(view()); }
  const char* c_str() const { return text_; }
  bool empty() const { return text_[0] == '\0'; }
  static constexpr size_t size() { return Size; }

  friend constexpr bool operator==(const FixedText& a, const std::convertible_to<std::string_view> auto& b) {
    return a.view() == std::string_view(b);
  }

 private:
  constexpr void assign(std::string_view text) {
    text = text.substr(0, std::min(text.find('\0'), Size - 1));
    std::copy(text.begin(), text.end(), text_);
  }
  char text_[Size] = {};
};
using Text = FixedText<1024>;

inline constexpr uint32_t kNone = 0xFFFFFFFF;  // no such register, parameter, breakpoint, …

// The enumerations are as wide as their fields. Each has a list of its names from value 0 on, and a text that
// is shown before any other value.

enum KUMOReturn_t : uint32_t {
  KUMO_STATUS_OK,
  KUMO_STATUS_GeneralError,
  KUMO_STATUS_UnknownCommand,
  KUMO_STATUS_IllegalArgument,
  KUMO_STATUS_CmdNotSupported,
  KUMO_STATUS_ArgNotSupported,
  KUMO_STATUS_InsufficientResources,
  KUMO_STATUS_TargetNotResponding,
  KUMO_STATUS_TargetBusy,
  KUMO_STATUS_BufferSize,
  KUMO_STATUS_SecurityViolation,
  KUMO_STATUS_PermissionDenied,
};
constexpr auto namesOf(KUMOReturn_t) {
  return std::to_array<std::string_view>(
      {"KUMO_STATUS_OK", "KUMO_STATUS_GeneralError", "KUMO_STATUS_UnknownCommand",
       "KUMO_STATUS_IllegalArgument", "KUMO_STATUS_CmdNotSupported", "KUMO_STATUS_ArgNotSupported",
       "KUMO_STATUS_InsufficientResources", "KUMO_STATUS_TargetNotResponding", "KUMO_STATUS_TargetBusy",
       "KUMO_STATUS_BufferSize", "KUMO_STATUS_SecurityViolation", "KUMO_STATUS_PermissionDenied"});
}
constexpr const char* unknownOf(KUMOReturn_t) { return "Invalid return type: 0x"; }

enum KUMOParameterType_t : uint32_t {
  KUMO_PARAM_INVALID,
  KUMO_PARAM_STRING,
  KUMO_PARAM_BOOL,
  KUMO_PARAM_INT
};
constexpr auto namesOf(KUMOParameterType_t) {
  return std::to_array<std::string_view>(
      {"KUMO_PARAM_INVALID", "KUMO_PARAM_STRING", "KUMO_PARAM_BOOL", "KUMO_PARAM_INT"});
}
constexpr const char* unknownOf(KUMOParameterType_t) { return "Invalid value data type: 0x"; }

enum KUMOExecModeNumber_t : uint32_t {
  KUMO_EXECMODE_Stop,
  KUMO_EXECMODE_Run,
  KUMO_EXECMODE_Bpt,
  KUMO_EXECMODE_Error,
  KUMO_EXECMODE_HighLevelStep,
  KUMO_EXECMODE_RunUnconditionally,  // tells debuggers that the reset is done
};
constexpr auto namesOf(KUMOExecModeNumber_t) {
  return std::to_array<std::string_view>({"KUMO_EXECMODE_Stop", "KUMO_EXECMODE_Run", "KUMO_EXECMODE_Bpt",
                                          "KUMO_EXECMODE_Error", "KUMO_EXECMODE_HighLevelStep",
                                          "KUMO_EXECMODE_RunUnconditionally"});
}
constexpr const char* unknownOf(KUMOExecModeNumber_t) { return "Unknown execution mode: "; }

enum KUMOExceptionAction_t : uint32_t { KUMO_EXCEPTION_Raise, KUMO_EXCEPTION_Lower, KUMO_EXCEPTION_Pulse };
constexpr auto namesOf(KUMOExceptionAction_t) {
  return std::to_array<std::string_view>(
      {"KUMO_EXCEPTION_Raise", "KUMO_EXCEPTION_Lower", "KUMO_EXCEPTION_Pulse"});
}
constexpr const char* unknownOf(KUMOExceptionAction_t) { return "Invalid exception action: 0x"; }

enum KUMORegType_t : uint32_t { KUMO_REGTYPE_Simple, KUMO_REGTYPE_Compound };
constexpr auto namesOf(KUMORegType_t) {
  return std::to_array<std::string_view>({"KUMO_REGTYPE_Simple", "KUMO_REGTYPE_Compound"});
}
constexpr const char* unknownOf(KUMORegType_t) { return "Invalid reg type: 0x"; }

enum KUMORegDisplay_t : uint32_t {
  KUMO_REGTYPE_HEX,
  KUMO_REGTYPE_UINT,
  KUMO_REGTYPE_INT,
  KUMO_REGTYPE_BOOL,
  KUMO_REGTYPE_FLOAT,
  KUMO_REGTYPE_SYMBOL,
  KUMO_REGTYPE_STRING,
  KUMO_REGTYPE_PC,
  KUMO_REGTYPE_BIN,
  KUMO_REGTYPE_OCT,
};
constexpr auto namesOf(KUMORegDisplay_t) {
  return std::to_array<std::string_view>({"KUMO_REGTYPE_HEX", "KUMO_REGTYPE_UINT", "KUMO_REGTYPE_INT",
                                          "KUMO_REGTYPE_BOOL", "KUMO_REGTYPE_FLOAT", "KUMO_REGTYPE_SYMBOL",
                                          "KUMO_REGTYPE_STRING", "KUMO_REGTYPE_PC", "KUMO_REGTYPE_BIN",
                                          "KUMO_REGTYPE_OCT"});
}
constexpr const char* unknownOf(KUMORegDisplay_t) { return "Invalid reg display: 0x"; }

enum KUMORegAccess_t : uint32_t {
  KUMO_REG_READ_WRITE,
  KUMO_REG_READ_ONLY,
  KUMO_REG_WRITE_ONLY,
  KUMO_REG_READ_WRITE_RESTRICTED,
  KUMO_REG_READ_ONLY_RESTRICTED,
  KUMO_REG_WRITE_ONLY_RESTRICTED,
};
constexpr auto namesOf(KUMORegAccess_t) {
  return std::to_array<std::string_view>({"KUMO_REG_READ_WRITE", "KUMO_REG_READ_ONLY", "KUMO_REG_WRITE_ONLY",
                                          "KUMO_REG_READ_WRITE_RESTRICTED", "KUMO_REG_READ_ONLY_RESTRICTED",
                                          "KUMO_REG_WRITE_ONLY_RESTRICTED"});
}
constexpr const char* unknownOf(KUMORegAccess_t) { return "Invalid reg access attribute: 0x"; }

enum KUMOMemReadWrite_t : uint32_t { KUMO_MEM_ReadOnly, KUMO_MEM_WriteOnly, KUMO_MEM_ReadWrite };
constexpr auto namesOf(KUMOMemReadWrite_t) {
  return std::to_array<std::string_view>({"KUMO_MEM_ReadOnly", "KUMO_MEM_WriteOnly", "KUMO_MEM_ReadWrite"});
}
constexpr const char* unknownOf(KUMOMemReadWrite_t) { return "Invalid mem read write: 0x"; }

enum KUMOBptType_t : uint32_t {
  KUMO_BPT_PROGRAM,
  KUMO_BPT_MEMORY,
  KUMO_BPT_REGISTER,
  KUMO_BPT_INST_STEP,
  KUMO_BPT_PROGRAM_RANGE,
  KUMO_BPT_EXCEPTION,
  KUMO_BPT_USER_DEFINED = 0x8000,  // and above
};
constexpr auto namesOf(KUMOBptType_t) {
  return std::to_array<std::string_view>({"KUMO_BPT_PROGRAM", "KUMO_BPT_MEMORY", "KUMO_BPT_REGISTER",
                                          "KUMO_BPT_INST_STEP", "KUMO_BPT_PROGRAM_RANGE",
                                          "KUMO_BPT_EXCEPTION"});
}
constexpr const char* unknownOf(KUMOBptType_t) { return "Invalid bpt type: 0x"; }

enum KUMOBptConfigure_t : uint32_t { KUMO_BPT_Disable, KUMO_BPT_Enable };
constexpr auto namesOf(KUMOBptConfigure_t) {
  return std::to_array<std::string_view>({"KUMO_BPT_Disable", "KUMO_BPT_Enable"});
}
constexpr const char* unknownOf(KUMOBptConfigure_t) { return "Invalid KUMOBptConfigure value: 0x"; }

enum KUMOBptConditionOperator_t : uint32_t {
  KUMO_BPT_COND_UNCONDITIONAL,
  KUMO_BPT_COND_EQUALS,
  KUMO_BPT_COND_NOT_EQUALS,
  KUMO_BPT_COND_GREATER_THAN_SIGNED,
  KUMO_BPT_COND_GREATER_THAN_OR_EQUALS_SIGNED,
  KUMO_BPT_COND_LESS_THAN_SIGNED,
  KUMO_BPT_COND_LESS_THAN_OR_EQUALS_SIGNED,
  KUMO_BPT_COND_GREATER_THAN_UNSIGNED,
  KUMO_BPT_COND_GREATER_THAN_OR_EQUALS_UNSIGNED,
  KUMO_BPT_COND_LESS_THAN_UNSIGNED,
  KUMO_BPT_COND_LESS_THAN_OR_EQUALS_UNSIGNED,
  KUMO_BPT_COND_THREAD = 0x80000000,  // true for the condition's thread
};
constexpr auto namesOf(KUMOBptConditionOperator_t) {
  return std::to_array<std::string_view>(
      {"KUMO_BPT_COND_UNCONDITIONAL", "KUMO_BPT_COND_EQUALS", "KUMO_BPT_COND_NOT_EQUALS",
       "KUMO_BPT_COND_GREATER_THAN_SIGNED", "KUMO_BPT_COND_GREATER_THAN_OR_EQUALS_SIGNED",
       "KUMO_BPT_COND_LESS_THAN_SIGNED", "KUMO_BPT_COND_LESS_THAN_OR_EQUALS_SIGNED",
       "KUMO_BPT_COND_GREATER_THAN_UNSIGNED", "KUMO_BPT_COND_GREATER_THAN_OR_EQUALS_UNSIGNED",
       "KUMO_BPT_COND_LESS_THAN_UNSIGNED", "KUMO_BPT_COND_LESS_THAN_OR_EQUALS_UNSIGNED"});
}
constexpr const char* unknownOf(KUMOBptConditionOperator_t) {
  return "Invalid breakpoint condition operator: 0x";
}

enum KUMOBptTrigger_t : uint32_t {
  KUMO_BPT_TRIGGER_ON_READ = 1,
  KUMO_BPT_TRIGGER_ON_WRITE = 2,
  KUMO_BPT_TRIGGER_ON_MODIFY = 4
};

enum KUMOFactorySeverity_t : uint32_t {
  KUMOFACT_SEVERITY_OK,
  KUMOFACT_SEVERITY_WARNING,
  KUMOFACT_SEVERITY_ERROR
};
constexpr auto namesOf(KUMOFactorySeverity_t) {
  return std::to_array<std::string_view>(
      {"KUMOFACT_SEVERITY_OK", "KUMOFACT_SEVERITY_WARNING", "KUMOFACT_SEVERITY_ERROR"});
}
constexpr const char* unknownOf(KUMOFactorySeverity_t) { return "Invalid factory severity code: 0x"; }

/// How a field is sent to a debugger, if its type alone doesn't say so.
enum class Wire : uint8_t {
  Plain,     // numbers little-endian and as wide as the field, texts of at most 1024 bytes, records by fields
  Address,   // 4 bytes for peers of protocol version 2.0 exactly, 8 for all others
  Name,      // a text cut to the peer's limit: 64 bytes before version 7.0, 1024 since
  OpenName,  // a text that is never cut
  OpenThenName,    // an OpenName before version 6.0, then a Name
  UnendedName,     // a Name that may fill the whole limit, and then has no terminator
  Condition,       // all bytes of the text; peers before version 6.0 get the first 256
  Byte,            // only the low byte
  ByteThenNumber,  // the low byte up to version 3.0, then like Plain
  AfterFiller,     // like Plain, but exactly the versions 2.0 and 3.0 get 32 bytes of 0xFF first
};

/// How a field is shown in XML, if its type alone doesn't say so.
enum class Show : uint8_t {
  Plain,
  Hidden,
  Hex,
  Bool,
  Number,
  Endianness,
  BptKinds,
  BptTriggers,
  FactoryError
};

/// A row of a record's field list.
template <class Record, class Member>
struct Field {
  std::string_view name;
  Member Record::*member;
  uint32_t since = 0;  // the first protocol version that carries the field
  Wire wire = Wire::Plain;
  Show show = Show::Plain;
  bool (*present)(const Record&) = nullptr;  // if set, the field is only sent when this returns true
};
template <class Record, class Member, class... Rest>
Field(std::string_view, Member Record::*, Rest...) -> Field<Record, Member>;

// Protocol versions at which the wire format changed.
inline constexpr uint32_t kAfter2 = 0x20001, kVersion6 = 0x60000, kVersion7 = 0x70000;

template <class T>
concept RecordType = requires {
  T::fields();
};

/// Calls `visit(field, value)` for every field of a record, in order.
template <class Record, class Visitor>
constexpr void forEachField(Record& record, Visitor&& visit) {
  std::remove_const_t<Record>::fields()(
      [&](const auto&... field) { (visit(field, record.*(field.member)), ...); });
}

/// Records are equal if all fields are. Texts that only some registers have are ignored.
template <RecordType Record>
constexpr bool operator==(const Record& a, const Record& b) {
  bool equal = true;
  forEachField(a, [&](const auto& field, const auto& value) {
    constexpr bool isText = std::is_convertible_v<decltype(value), std::string_view>;
    if (!isText || !field.present) equal = equal && value == b.*(field.member);
  });
  return equal;
}

struct KUMOParameterInfo_t {
  uint32_t id = 0;
  Text name;
  KUMOParameterType_t dataType = KUMO_PARAM_INVALID;
  Text description;
  uint32_t isRunTime = 0;
  int64_t minValue = 0;
  int64_t maxValue = 0;
  int64_t defaultValue = 0;
  Text defaultString;

  static constexpr auto fields() {
    using R = KUMOParameterInfo_t;
    return kt::listOf(Field{"id", &R::id, kVersion6}, Field{"name", &R::name, kVersion6, Wire::Name},
                      Field{"dataType", &R::dataType, kVersion6},
                      Field{"description", &R::description, kVersion6},
                      Field{"isRunTime", &R::isRunTime, kVersion6},
                      Field{"minValue", &R::minValue, kVersion6, Wire::Address},
                      Field{"maxValue", &R::maxValue, kVersion6, Wire::Address},
                      Field{"defaultValue", &R::defaultValue, kVersion6, Wire::Address},
                      Field{"defaultString", &R::defaultString, kVersion6});
  }
};

struct KUMOParameterValue_t {
  uint32_t parameterID = 0;
  KUMOParameterType_t dataType = KUMO_PARAM_INVALID;
  int64_t intValue = 0;
  Text stringValue;

  static constexpr auto fields() {
    using R = KUMOParameterValue_t;
    return kt::listOf(Field{"parameterID", &R::parameterID, kVersion6},
                      Field{"dataType", &R::dataType, kVersion6},
                      Field{"intValue", &R::intValue, kVersion6, Wire::Address},
                      Field{"stringValue", &R::stringValue, kVersion6});
  }
};

struct KUMOFactoryErrorMessage_t {
  uint32_t errorCode = 0;
  uint32_t erroneousParameterId = kNone;
  FixedText<16384> message;
  KUMOFactorySeverity_t severity = KUMOFACT_SEVERITY_OK;

  static constexpr auto fields() {
    using R = KUMOFactoryErrorMessage_t;
    return kt::listOf(Field{"errorCode", &R::errorCode, kVersion6, Wire::Plain, Show::FactoryError},
                      Field{"erroneousParameterId", &R::erroneousParameterId, kVersion6},
                      Field{"message", &R::message, kVersion6}, Field{"severity", &R::severity, kVersion6});
  }
};

/// One component that can be debugged.
struct KUMOTargetInfo_t {
  uint32_t id = 0;
  Text targetName;
  Text instanceName;
  Text version;
  Text description;
  Text componentType;
  uint32_t numberOfParameters = 0;
  bool executesSoftware = false;
  uint32_t isHardwareModel = 0;
  Text systemName;
  uint32_t systemID = 0;
  Text systemDescription;
  bool canRunInBackground = false;

  static constexpr auto fields() {
    using R = KUMOTargetInfo_t;
    return kt::listOf(
        Field{"id", &R::id}, Field{"targetName", &R::targetName, 0, Wire::Name},
        Field{"instanceName", &R::instanceName, 0, Wire::Name}, Field{"version", &R::version},
        Field{"description", &R::description}, Field{"componentType", &R::componentType, 0, Wire::Name},
        Field{"numberOfParameters", &R::numberOfParameters}, Field{"executesSoftware", &R::executesSoftware},
        Field{"isHardwareModel", &R::isHardwareModel}, Field{"systemName", &R::systemName, 0, Wire::Name},
        Field{"systemID", &R::systemID}, Field{"systemDescription", &R::systemDescription},
        Field{"canRunInBackground", &R::canRunInBackground, kVersion7});
  }
};

/// What a component's debug view supports.
struct KUMOTargetFeatures_t {
  Text targetName;
  Text targetVersion;
  uint32_t nrBreakpointsAvailable = 0;
  bool fOverlaySupportAvailable = false;
  bool fProfilingAvailable = false;
  uint32_t nrResetLevels = 0;
  uint32_t nrExecModes = 0;
  uint32_t nrExceptions = 0;
  uint32_t nrMemSpaces = 0;
  uint32_t nrRegisterGroups = 0;
  uint32_t nrPipeStages = 0;
  uint32_t nPCRegNum = kNone;
  uint16_t handledBreakpoints = 0;  // bit n: breakpoints of type n
  uint32_t nrOfHWThreads = 0;
  bool nExtendedTargetFeaturesRegNumValid = false;
  uint32_t nExtendedTargetFeaturesRegNum = kNone;
  Text canonicalRegisterDescription;
  Text canonicalMemoryDescription;
  bool canCompleteMultipleInstructionsPerCycle = false;

  static constexpr auto fields() {
    using R = KUMOTargetFeatures_t;
    return kt::listOf(
        Field{"targetName", &R::targetName, 0, Wire::OpenThenName},
        Field{"targetVersion", &R::targetVersion, 0, Wire::OpenThenName},
        Field{"nrBreakpointsAvailable", &R::nrBreakpointsAvailable},
        Field{"fOverlaySupportAvailable", &R::fOverlaySupportAvailable, 0, Wire::Plain, Show::Number},
        Field{"fProfilingAvailable", &R::fProfilingAvailable, 0, Wire::Plain, Show::Number},
        Field{"nrResetLevels", &R::nrResetLevels, 0, Wire::AfterFiller},
        Field{"nrExecModes", &R::nrExecModes}, Field{"nrExceptions", &R::nrExceptions},
        Field{"nrMemSpaces", &R::nrMemSpaces}, Field{"nrRegisterGroups", &R::nrRegisterGroups},
        Field{"nrPipeStages", &R::nrPipeStages}, Field{"nPCRegNum", &R::nPCRegNum},
        Field{"handledBreakpoints", &R::handledBreakpoints, kVersion6, Wire::Plain, Show::BptKinds},
        Field{"nrOfHWThreads", &R::nrOfHWThreads, kVersion6},
        Field{"nExtendedTargetFeaturesRegNumValid", &R::nExtendedTargetFeaturesRegNumValid, kVersion7},
        Field{"nExtendedTargetFeaturesRegNum", &R::nExtendedTargetFeaturesRegNum, kVersion7},
        Field{"canonicalRegisterDescription", &R::canonicalRegisterDescription, kVersion7},
        Field{"canonicalMemoryDescription", &R::canonicalMemoryDescription, kVersion7},
        Field{"canCompleteMultipleInstructionsPerCycle", &R::canCompleteMultipleInstructionsPerCycle,
              kVersion7, Wire::Plain, Show::Number});
  }
};

struct KUMORegGroup_t {
  uint32_t groupID = 0;
  Text description;
  uint32_t numRegsInGroup = 0;
  Text name;
  bool isPseudo = false;

  static constexpr auto fields() {
    using R = KUMORegGroup_t;
    return kt::listOf(Field{"groupID", &R::groupID}, Field{"description", &R::description},
                      Field{"numRegsInGroup", &R::numRegsInGroup},
                      Field{"name", &R::name, kAfter2, Wire::UnendedName, Show::Hidden},
                      Field{"isPseudo", &R::isPseudo, kAfter2, Wire::Plain, Show::Hidden});
  }
};

struct KUMORegDetails_t {
  KUMORegType_t type = KUMO_REGTYPE_Simple;
  uint32_t count = 0;  // registers that make up a compound one

  static constexpr auto fields() {
    using R = KUMORegDetails_t;
    return kt::listOf(Field{"type", &R::type},
                      Field{"count", &R::count, 0, Wire::Plain, Show::Plain,
                            [](const R& details) { return details.type == KUMO_REGTYPE_Compound; }});
  }
};

/// The texts of a symbolic register's values. They belong to the debug view that returned them.
struct KUMORegSymbols_t {
  uint32_t numSymbols = 0;
  const char* const* symbols = nullptr;

  friend bool operator==(const KUMORegSymbols_t& a, const KUMORegSymbols_t& b) {
    return a.numSymbols == b.numSymbols;
  }
};

struct KUMORegDesc_t {
  Text name;
  Text description;
  uint32_t regNumber = 0;
  uint32_t bitsWide = 0;
  uint32_t hasSideEffects = 0;
  KUMORegDetails_t details;
  KUMORegDisplay_t display = KUMO_REGTYPE_HEX;
  KUMORegSymbols_t symbols;
  Text fpFormat;
  uint32_t lsbOffset = 0;
  uint32_t dwarfIndex = 0;
  bool isProfiled = false;
  bool isPipeStageField = false;
  uint32_t threadID = 0;
  KUMORegAccess_t attribute = KUMO_REG_READ_WRITE;
  uint32_t canonicalRegisterNumber = 0;

  static constexpr auto fields() {
    using R = KUMORegDesc_t;
    return kt::listOf(
        Field{"name", &R::name, 0, Wire::Name, Show::Hidden}, Field{"description", &R::description},
        Field{"regNumber", &R::regNumber}, Field{"bitsWide", &R::bitsWide},
        Field{"hasSideEffects", &R::hasSideEffects}, Field{"details", &R::details},
        Field{"display", &R::display, kAfter2},
        Field{"symbols", &R::symbols, kAfter2, Wire::Plain, Show::Plain,
              [](const R& reg) { return reg.display == KUMO_REGTYPE_SYMBOL; }},
        Field{"fpFormat", &R::fpFormat, kAfter2, Wire::OpenName, Show::Plain,
              [](const R& reg) { return reg.display == KUMO_REGTYPE_FLOAT; }},
        Field{"lsbOffset", &R::lsbOffset, kVersion6}, Field{"dwarfIndex", &R::dwarfIndex, kVersion6},
        Field{"isProfiled", &R::isProfiled, kVersion6},
        Field{"isPipeStageField", &R::isPipeStageField, kVersion6},
        Field{"threadID", &R::threadID, kVersion6}, Field{"attribute", &R::attribute, kVersion6},
        Field{"canonicalRegisterNumber", &R::canonicalRegisterNumber, kVersion7});
  }
};

/// A register's value, or one 16-byte piece of a longer one.
struct KUMORegValue_t {
  uint32_t regNumber = 0;
  std::array<uint8_t, 16> bytes = {};  // little-endian
  uint16_t offset128 = 0;              // which piece
  bool isUndefined = false;
  KUMORegAccess_t attribute = KUMO_REG_READ_WRITE;

  static constexpr auto fields() {
    using R = KUMORegValue_t;
    return kt::listOf(Field{"regNumber", &R::regNumber}, Field{"bytes", &R::bytes},
                      Field{"offset128", &R::offset128, kVersion6},
                      Field{"isUndefined", &R::isUndefined, kAfter2},
                      Field{"attribute", &R::attribute, kVersion6});
  }
};

struct KUMOMemSpaceDesc_t {
  Text memSpaceName;
  Text description;
  uint32_t memSpaceId = 0;
  uint32_t bitsPerMau = 0;
  uint64_t maxAddress = 0;
  uint32_t nrMemBlocks = 0;
  uint32_t isProgramMemory = 0;
  uint64_t minAddress = 0;
  uint32_t isVirtualMemory = 0;
  uint32_t isCache = 0;
  uint8_t endianness = 0;  // 0 either, 1 little, 2 big
  uint8_t invariance = 0;
  uint32_t dwarfMemSpaceId = kNone;
  uint32_t canonicalMemoryNumber = 0;

  static constexpr auto fields() {
    using R = KUMOMemSpaceDesc_t;
    return kt::listOf(Field{"memSpaceName", &R::memSpaceName, 0, Wire::OpenName, Show::Hidden},
                      Field{"description", &R::description, 0, Wire::OpenName},
                      Field{"memSpaceId", &R::memSpaceId}, Field{"bitsPerMau", &R::bitsPerMau},
                      Field{"maxAddress", &R::maxAddress, 0, Wire::Address, Show::Hex},
                      Field{"nrMemBlocks", &R::nrMemBlocks}, Field{"isProgramMemory", &R::isProgramMemory},
                      Field{"minAddress", &R::minAddress, kAfter2},
                      Field{"isVirtualMemory", &R::isVirtualMemory, kAfter2, Wire::Plain, Show::Bool},
                      Field{"isCache", &R::isCache, kAfter2, Wire::ByteThenNumber, Show::Bool},
                      Field{"endianness", &R::endianness, kVersion6, Wire::Plain, Show::Endianness},
                      Field{"invariance", &R::invariance, kVersion6},
                      Field{"dwarfMemSpaceId", &R::dwarfMemSpaceId, kVersion7},
                      Field{"canonicalMemoryNumber", &R::canonicalMemoryNumber, kVersion7});
  }
};

struct KUMOMemBlockInfo_t {
  Text name;
  Text description;
  uint16_t id = 0;
  uint16_t parentID = 0;
  uint64_t startAddr = 0;
  uint64_t endAddr = 0;
  uint32_t cyclesToAccess = 0;
  KUMOMemReadWrite_t readWrite = KUMO_MEM_ReadOnly;
  std::array<uint32_t, 32> supportedMultiplesOfMAU = {};
  uint8_t endianness = 0;
  uint8_t invariance = 0;

  static constexpr auto fields() {
    using R = KUMOMemBlockInfo_t;
    return kt::listOf(Field{"name", &R::name, 0, Wire::Name, Show::Hidden},
                      Field{"description", &R::description}, Field{"id", &R::id},
                      Field{"parentID", &R::parentID},
                      Field{"startAddr", &R::startAddr, 0, Wire::Address, Show::Hex},
                      Field{"endAddr", &R::endAddr, 0, Wire::Address, Show::Hex},
                      Field{"cyclesToAccess", &R::cyclesToAccess}, Field{"readWrite", &R::readWrite},
                      Field{"supportedMultiplesOfMAU", &R::supportedMultiplesOfMAU, kVersion6},
                      Field{"endianness", &R::endianness, kVersion6, Wire::Plain, Show::Endianness},
                      Field{"invariance", &R::invariance, kVersion6});
  }
};

struct KUMOAddress_t {
  uint32_t spaceId = 0;
  uint64_t addr = 0;

  static constexpr auto fields() {
    using R = KUMOAddress_t;
    return kt::listOf(Field{"spaceId", &R::spaceId}, Field{"addr", &R::addr, 0, Wire::Address, Show::Hex});
  }
};

struct KUMOFullAddress_t {
  uint32_t overlay = 0;
  KUMOAddress_t location;

  static constexpr auto fields() {
    using R = KUMOFullAddress_t;
    return kt::listOf(Field{"overlay", &R::overlay}, Field{"location", &R::location});
  }
};

struct KUMOCacheInfo_t {
  uint16_t cacheLineSize = 0;
  uint16_t cacheTagBits = 0;
  uint16_t associativity = 0;
  bool writeThrough = false;

  static constexpr auto fields() {
    using R = KUMOCacheInfo_t;
    return kt::listOf(
        Field{"cacheLineSize", &R::cacheLineSize, kAfter2}, Field{"cacheTagBits", &R::cacheTagBits, kAfter2},
        Field{"associativity", &R::associativity, kAfter2}, Field{"writeThrough", &R::writeThrough, kAfter2});
  }
};

struct KUMOBptFormalCondition_t {
  KUMOBptConditionOperator_t conditionOperator = KUMO_BPT_COND_UNCONDITIONAL;
  uint64_t comparisonValue = 0;
  uint32_t threadID = 0;
  uint32_t ignoreCount = 0;
  uint32_t bitwidth = 0;

  static constexpr auto fields() {
    using R = KUMOBptFormalCondition_t;
    return kt::listOf(Field{"conditionOperator", &R::conditionOperator, kVersion6},
                      Field{"comparisonValue", &R::comparisonValue, kVersion6, Wire::Address},
                      Field{"threadID", &R::threadID, kVersion6},
                      Field{"ignoreCount", &R::ignoreCount, kVersion6},
                      Field{"bitwidth", &R::bitwidth, kVersion7});
  }
};

struct KUMOBptRequest_t {
  KUMOFullAddress_t address;
  uint64_t sizeOfAddressRange = 0;
  uint32_t enabled = 0;
  Text conditions;
  bool useFormalCondition = true;
  KUMOBptFormalCondition_t formalCondition;
  KUMOBptType_t type = KUMO_BPT_PROGRAM;
  uint32_t regNumber = 0;
  uint32_t temporary = 0;
  uint32_t triggerType = 0;  // bits of KUMOBptTrigger_t
  uint32_t continueExecution = 0;

  static constexpr auto fields() {
    using R = KUMOBptRequest_t;
    return kt::listOf(Field{"address", &R::address},
                      Field{"sizeOfAddressRange", &R::sizeOfAddressRange, kVersion6, Wire::Address},
                      Field{"enabled", &R::enabled}, Field{"conditions", &R::conditions, 0, Wire::Condition},
                      Field{"useFormalCondition", &R::useFormalCondition, kVersion6},
                      Field{"formalCondition", &R::formalCondition, kVersion6},
                      Field{"type", &R::type, kAfter2}, Field{"regNumber", &R::regNumber, kAfter2},
                      Field{"temporary", &R::temporary, kAfter2},
                      Field{"triggerType", &R::triggerType, kVersion6, Wire::Byte, Show::BptTriggers},
                      Field{"continueExecution", &R::continueExecution, kVersion6, Wire::Plain, Show::Bool});
  }
};

struct KUMOBptDescription_t {
  uint32_t bptNumber = 0;
  KUMOBptRequest_t bptInfo;

  static constexpr auto fields() {
    using R = KUMOBptDescription_t;
    return kt::listOf(Field{"bptNumber", &R::bptNumber}, Field{"bptInfo", &R::bptInfo});
  }
};

struct KUMOExecMode_t {
  KUMOExecModeNumber_t number = KUMO_EXECMODE_Stop;
  Text name;

  static constexpr auto fields() {
    using R = KUMOExecMode_t;
    return kt::listOf(Field{"number", &R::number}, Field{"name", &R::name, 0, Wire::OpenName});
  }
};

struct KUMOResetLevel_t {
  uint32_t number = 0;
  Text name;

  static constexpr auto fields() {
    using R = KUMOResetLevel_t;
    return kt::listOf(Field{"number", &R::number}, Field{"name", &R::name, 0, Wire::Name});
  }
};

struct KUMOException_t {
  uint32_t number = 0;
  Text name;
  KUMOAddress_t vector;

  static constexpr auto fields() {
    using R = KUMOException_t;
    return kt::listOf(Field{"number", &R::number}, Field{"name", &R::name, 0, Wire::Name},
                      Field{"vector", &R::vector});
  }
};

struct KUMOPipeStage_t {
  uint32_t id = 0;
  Text name;
  uint32_t value = 0;
  uint32_t contentInfoRegisterId = 0;

  static constexpr auto fields() {
    using R = KUMOPipeStage_t;
    return kt::listOf(Field{"id", &R::id, kVersion6}, Field{"name", &R::name, 0, Wire::OpenThenName},
                      Field{"value", &R::value, 0, Wire::Plain, Show::Hidden},
                      Field{"contentInfoRegisterId", &R::contentInfoRegisterId, kVersion6});
  }
};

struct KUMOPipeStageField_t {
  uint32_t pipeStageId = 0;
  uint32_t registerId = 0;

  static constexpr auto fields() {
    using R = KUMOPipeStageField_t;
    return kt::listOf(Field{"pipeStageId", &R::pipeStageId, kVersion6},
                      Field{"registerId", &R::registerId, kVersion6});
  }
};

struct KUMOSimulationInfo_t {
  uint32_t id = 0;
  Text name;
  Text description;

  static constexpr auto fields() {
    using R = KUMOSimulationInfo_t;
    return kt::listOf(Field{"id", &R::id, kVersion7}, Field{"name", &R::name, kVersion7, Wire::Name},
                      Field{"description", &R::description, kVersion7});
  }
};

// Plug-ins that were built separately copy these records byte for byte.
static_assert(sizeof(KUMOParameterInfo_t) == 3112 && sizeof(KUMOParameterValue_t) == 1040);
static_assert(sizeof(KUMOTargetInfo_t) == 7192 && sizeof(KUMOTargetFeatures_t) == 4152);
static_assert(sizeof(KUMORegDesc_t) == 3136 && sizeof(KUMORegGroup_t) == 2060 &&
              sizeof(KUMORegValue_t) == 28);
static_assert(sizeof(KUMOMemSpaceDesc_t) == 2104 && sizeof(KUMOMemBlockInfo_t) == 2216);
static_assert(sizeof(KUMOBptDescription_t) == 1128 && sizeof(KUMOException_t) == 1048);

}  // namespace eslapi
