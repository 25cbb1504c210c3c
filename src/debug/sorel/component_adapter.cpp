#include "debug/sorel/component_adapter.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <set>

#include "components/checkpoint.h"
#include "components/debug_client.h"
#include "debug/sorel/breakpoints.h"
#include "debug/sorel/events.h"
#include "debug/sorel/memory.h"
#include "debug/sorel/resources.h"
#include "debug/sorel/simulation.h"
#include "framework/text.h"

namespace sorel {

namespace {

using namespace eslapi;
using Scheduler = kt::v1_scheduler::SchedulerInterfaceForComponents;

constexpr size_t kPiece = 16;  // bytes that one record of a register's value holds

// --- Registers ---

/// One record for each 16 bytes of a register's value.
std::vector<KUMORegValue_t> piecesOf(const ResourceInfo& info, size_t count) {
  std::vector<KUMORegValue_t> pieces(count);
  for (size_t i = 0; i < count; ++i) {
    pieces[i].regNumber = static_cast<uint32_t>(info.subRscId);
    pieces[i].offset128 = static_cast<uint16_t>(i);
  }
  return pieces;
}

int32_t readRegister(KUMO& target, const ResourceInfo& info, ResourceReadResult& result) {
  auto pieces = piecesOf(info, (info.wordCount() + 1) / 2);
  uint32_t count = 0;
  if (target.KUMORegRead(static_cast<uint32_t>(pieces.size()), pieces.data(), &count, false)) {
    return E_error_reading_resource;
  }
  for (const KUMORegValue_t& piece : pieces) {
    const auto words = std::bit_cast<std::array<uint64_t, 2>>(piece.bytes);
    result.data.insert(result.data.end(), words.begin(), words.end());
  }
  return E_ok;
}

int32_t writePieces(KUMO& target, const ResourceInfo& info, std::string_view bytes, size_t count) {
  auto pieces = piecesOf(info, count);
  for (size_t i = 0; i < count; ++i) {
    const std::string_view part = bytes.substr(std::min(bytes.size(), i * kPiece), kPiece);
    std::memcpy(pieces[i].bytes.data(), part.data(), part.size());
  }
  uint32_t written = 0;
  const bool failed = target.KUMORegWrite(static_cast<uint32_t>(count), pieces.data(), &written, true);
  return failed ? E_error_writing_resource : E_ok;
}

int32_t writeRegister(KUMO& target, const ResourceInfo& info, const ResourceWriteValue& value) {
  const std::string_view bytes(reinterpret_cast<const char*>(value.data.data()), value.data.size_bytes());
  return writePieces(target, info, bytes, (info.wordCount() + 1) / 2);
}

int32_t readStringRegister(KUMO& target, const ResourceInfo& info, ResourceReadResult& result) {
  std::string& text = result.strings.emplace_back();
  KUMORegValue_t piece = piecesOf(info, 1)[0];
  for (size_t length = kPiece; length == kPiece; ++piece.offset128) {
    uint32_t count = 0;
    if (target.KUMORegRead(1, &piece, &count, false)) return E_error_reading_resource;
    const auto* bytes = reinterpret_cast<const char*>(piece.bytes.data());
    length = strnlen(bytes, kPiece);
    text.append(bytes, length);
  }
  return E_ok;
}

/// The text ends with a zero, which may need a piece of its own.
int32_t writeStringRegister(KUMO& target, const ResourceInfo& info, const ResourceWriteValue& value) {
  return writePieces(target, info, value.text, value.text.size() / kPiece + 1);
}

void publishRegister(KUMO& target, const KUMORegDesc_t& reg, SorelInstanceResource& resources) {
  const bool isText = reg.display == KUMO_REGTYPE_STRING;
  const char* type = isText                              ? "string"
                     : reg.display == KUMO_REGTYPE_INT   ? "numericSigned"
                     : reg.display == KUMO_REGTYPE_FLOAT ? "numericFp"
                                                         : "";
  auto& resource = resources.addResource(type, reg.name.str(), reg.description.str());
  ResourceInfo& info = resource.info;
  info.subRscId = reg.regNumber;
  info.registerInfo.emplace();
  if (!isText) {
    info.bitWidth = reg.bitsWide;
    info.registerInfo->lsbOffset = reg.lsbOffset;
  }
  switch (reg.attribute) {
    case KUMO_REG_READ_ONLY:
    case KUMO_REG_READ_ONLY_RESTRICTED:
      info.rwMode = "r";
      break;
    case KUMO_REG_WRITE_ONLY:
    case KUMO_REG_READ_WRITE_RESTRICTED:
      info.rwMode = "w";
      break;  // clients know it so
    default:
      break;
  }
  for (uint32_t i = 0; i < reg.symbols.numSymbols; ++i) {
    const std::string symbol = reg.symbols.symbols[i];
    info.enums.push_back({isText ? SorelValue(symbol) : SorelValue(i), symbol, ""});
  }
  const auto read = isText ? readStringRegister : readRegister;
  const auto write = isText ? writeStringRegister : writeRegister;
  resource.read = [&target, read](auto& info, auto& result) { return read(target, info, result); };
  resource.write = [&target, write](auto& info, auto& value) { return write(target, info, value); };
}

void publishRegisters(KUMO& target, SorelInstance& instance) {
  for (const auto& group :
       readList<KUMORegGroup_t>([&](auto... page) { return target.KUMORegGetGroups(page...); })) {
    auto& resources = instance.get<SorelInstanceResource>();
    resources.beginResourceGroup(group.name.str(), group.description.str());
    for (const auto& reg : readList<KUMORegDesc_t>(
             [&](auto... page) { return target.KUMORegGetMap(group.groupID, page...); })) {
      publishRegister(target, reg, resources);
    }
  }
}

// --- Parameters ---

KUMOParameterType_t parameterTypeOf(const ResourceInfo& info) {
  return info.isString() ? KUMO_PARAM_STRING : info.bitWidth == 1 ? KUMO_PARAM_BOOL : KUMO_PARAM_INT;
}

int32_t readParameter(KUMO& target, const ResourceInfo& info, ResourceReadResult& result) {
  KUMOParameterValue_t value;
  value.parameterID = static_cast<uint32_t>(info.subRscId);
  value.dataType = parameterTypeOf(info);
  uint32_t count = 0;
  if (target.KUMOGetParameterValues(1, &count, &value)) return E_error_reading_resource;
  if (info.isString()) {
    result.strings.push_back(value.stringValue.str());
  } else {
    result.data.push_back(static_cast<uint64_t>(value.intValue));
  }
  return E_ok;
}

int32_t writeParameter(KUMO& target, const ResourceInfo& info, const ResourceWriteValue& value) {
  KUMOParameterValue_t parameter;
  parameter.parameterID = static_cast<uint32_t>(info.subRscId);
  parameter.dataType = parameterTypeOf(info);
  if (info.isString()) {
    parameter.stringValue = std::string(value.text);
  } else {
    parameter.intValue = static_cast<int64_t>(value.data[0]);
  }
  const auto error = std::make_unique<KUMOFactoryErrorMessage_t>();
  return target.KUMOSetParameters(1, &parameter, error.get()) ? E_error_writing_resource : E_ok;
}

void publishParameters(KUMO& target, SorelInstance& instance) {
  const auto parameters =
      readList<KUMOParameterInfo_t>([&](auto... page) { return target.KUMOGetParameters(page...); });
  if (parameters.empty()) return;
  auto& resources = instance.get<SorelInstanceResource>();
  resources.beginResourceGroup("Parameters", "Group containing parameters of this component.");
  for (const KUMOParameterInfo_t& parameter : parameters) {
    if (parameter.description == "null") continue;
    const bool isText = parameter.dataType == KUMO_PARAM_STRING,
               isBool = parameter.dataType == KUMO_PARAM_BOOL;
    const bool isSigned = parameter.minValue < parameter.maxValue && parameter.minValue < 0;
    auto& resource = resources.addResource(isText                ? "string"
                                           : !isBool && isSigned ? "numericSigned"
                                                                 : "",
                                           parameter.name.str(), parameter.description.str());
    ResourceInfo& info = resource.info;
    info.subRscId = parameter.id;
    info.rwMode = parameter.isRunTime ? "" : "r";
    ParameterInfo& details = info.parameterInfo.emplace();
    details.initOnly = !parameter.isRunTime;
    if (isText) {
      details.defaultString = parameter.defaultString.str();
    } else if (isBool) {
      info.bitWidth = 1;
      details.defaultData = {parameter.defaultValue != 0};
    } else {
      info.bitWidth = 64;
      details.defaultData = {static_cast<uint64_t>(parameter.defaultValue)};
      details.min = {static_cast<uint64_t>(parameter.minValue)};
      details.max = {static_cast<uint64_t>(parameter.maxValue)};
    }
    resource.read = [&target](auto& info, auto& result) { return readParameter(target, info, result); };
    resource.write = [&target](auto& info, auto& value) { return writeParameter(target, info, value); };
  }
}

// --- Memory ---

/// An access that did only a part tells the error of each element that is missing.
int32_t finishAccess(MemoryAccess& access, uint32_t done, KUMOReturn_t status) {
  const int32_t code = status == KUMO_STATUS_GeneralError || status == KUMO_STATUS_PermissionDenied
                           ? E_error_memory_abort
                           : E_internal_error;
  for (uint64_t i = done; i < access.count; ++i) {
    access.error.insert(access.error.end(),
                        {access.address + i * access.byteWidth, static_cast<uint64_t>(code)});
  }
  return E_ok;
}

void publishMemorySpaces(KUMO& target, SorelInstance& instance) {
  for (const KUMOMemSpaceDesc_t& description : readMemorySpaces(target)) {
    auto& space = instance.get<SorelInstanceMemory>().addMemorySpace(description.memSpaceName.str());
    space.info.description = description.description.str();
    space.info.minAddr = description.minAddress;
    space.info.maxAddr = description.maxAddress;
    constexpr const char* kEndianness[] = {"variable", "little", "big", "none"};
    space.info.endianness = kEndianness[std::min<size_t>(description.endianness, 3)];
    const auto placeOf = [id = description.memSpaceId](const MemoryAccess& access) {
      return KUMOFullAddress_t{0, {id, access.address}};
    };
    space.read = [&target, placeOf](MemoryAccess& access) {
      uint32_t done = 0;
      const auto status = target.KUMOMemRead(placeOf(access), static_cast<uint32_t>(access.count),
                                             static_cast<uint32_t>(access.byteWidth),
                                             reinterpret_cast<uint8_t*>(access.data.data()), &done, false);
      return finishAccess(access, done, status);
    };
    space.write = [&target, placeOf](MemoryAccess& access) {
      uint32_t done = 0;
      const auto status = target.KUMOMemWrite(
          placeOf(access), static_cast<uint32_t>(access.count), static_cast<uint32_t>(access.byteWidth),
          reinterpret_cast<const uint8_t*>(access.data.data()), &done, false);
      return finishAccess(access, done, status);
    };
  }
}

// --- Breakpoints ---

/// Sets a component's own breakpoints for clients, and tells them of the hits.
class TargetBreakpoints final : public KUMOCallbackObj {
 public:
  TargetBreakpoints(KUMO& target, const Scheduler& scheduler, SorelInstance& instance)
      : target_(target),
        scheduler_(scheduler),
        resources_(instance.get<SorelInstanceResource>()),
        service_(instance.get<SorelInstanceBreakpoint>()),
        spaces_(readMemorySpaces(target)) {
    uint8_t enabled[KUMO_CB_Count] = {};
    enabled[KUMO_CB_ModeChange] = true;
    target_.KUMOXfaceAddCallback(this, enabled);
  }
  ~TargetBreakpoints() override { target_.KUMOXfaceRemoveCallback(this); }

  int32_t set(BreakpointInfo& info) {
    KUMOBptRequest_t request;
    request.enabled = 1;
    request.continueExecution = info.dontStop;
    if (info.rscId) {
      const auto* resource = resources_.getResource(*info.rscId);
      if (!resource || !resource->info.registerInfo) return E_unknown_resource_id;
      request.regNumber = static_cast<uint32_t>(resource->info.subRscId);
    } else {
      if (*info.spaceId >= spaces_.size()) return E_unknown_memory_space_id;
      request.address.location = {spaces_[*info.spaceId].memSpaceId, *info.address};
      request.sizeOfAddressRange = *info.size;
    }
    if (info.type == "code") {
      request.type = *info.size > 1 ? KUMO_BPT_PROGRAM_RANGE : KUMO_BPT_PROGRAM;
    } else {
      request.type = info.rscId ? KUMO_BPT_REGISTER : KUMO_BPT_MEMORY;
      if (info.rwMode.empty()) info.rwMode = "rw";
      if (info.rwMode != "w") request.triggerType |= KUMO_BPT_TRIGGER_ON_READ;
      if (info.rwMode != "r") request.triggerType |= KUMO_BPT_TRIGGER_ON_WRITE;
    }
    uint32_t number = 0;
    if (target_.KUMOBptSet(&request, &number)) return E_error_setting_breakpoint;
    ids_[number] = info.bptId;
    return E_ok;
  }

  int32_t remove(const BreakpointInfo& info) {
    const auto id = std::ranges::find(ids_, info.bptId, [](const auto& entry) { return entry.second; });
    if (id == ids_.end() || target_.KUMOBptClear(id->first)) return E_error_deleting_breakpoint;
    ids_.erase(id);
    return E_ok;
  }

  void modeChange(uint32_t mode, uint32_t number) override {
    const auto id = ids_.find(number);
    if (mode != KUMO_EXECMODE_Bpt || id == ids_.end()) return;
    const auto program = std::ranges::find_if(spaces_, &KUMOMemSpaceDesc_t::isProgramMemory);
    service_.notifyBreakpointHit(id->second, scheduler_.getCurrentTime(), target_.KUMOGetPC(),
                                 program - spaces_.begin());
  }

 private:
  KUMO& target_;
  const Scheduler& scheduler_;
  SorelInstanceResource& resources_;
  SorelInstanceBreakpoint& service_;
  const std::vector<KUMOMemSpaceDesc_t> spaces_;
  std::map<uint32_t, uint64_t> ids_;  // the component's number and ours
};

void publishBreakpoints(KUMO& target, const Scheduler& scheduler, SorelInstance& instance) {
  KUMOTargetFeatures_t features;
  if (target.KUMOXfaceGetFeatures(&features) || features.handledBreakpoints == 0) return;
  const auto breakpoints = std::make_shared<TargetBreakpoints>(target, scheduler, instance);
  auto& service = instance.get<SorelInstanceBreakpoint>();
  service.set = [breakpoints](BreakpointInfo& info) { return breakpoints->set(info); };
  service.remove = [breakpoints](const BreakpointInfo& info) { return breakpoints->remove(info); };
}

// --- Trace ---

/// A component's trace source as event source. Each stream takes only the fields that its client wants.
class TraceEventSource final : public EventSource {
 public:
  TraceEventSource(kt::EventSourceBase& source, const Scheduler& scheduler)
      : EventSource(describe(source)), source_(source), scheduler_(scheduler) {}

  int32_t prepare(EventStream& stream) override {
    for (const std::string& field : stream.fields) {
      if (!source_.fieldByName(field)) return E_unknown_event_field;
    }
    return E_ok;
  }
  int32_t join(EventStream& stream) override {
    classFor(stream).registerCallback(deliver, &stream);
    return E_ok;
  }
  int32_t leave(EventStream& stream) override {
    return classFor(stream).unregisterCallback(deliver, &stream) ? E_ok : E_error_disabling_event_stream;
  }

 private:
  static EventSourceInfo describe(const kt::EventSourceBase& source) {
    constexpr const char* kTypes[] = {"uint", "int", "bool", "uint", "float", "string"};  // by kt::FieldType
    EventSourceInfo info{.name = source.sourceName(), .description = source.sourceDescription()};
    for (size_t i = 0; i < source.fieldCount(); ++i) {
      const kt::KTEventFieldType& field = *source.fieldByIndex(i);
      auto& described =
          info.fieldInfos.emplace_back(field.fieldName(), kTypes[static_cast<size_t>(field.fieldType())],
                                       field.fieldSize(), field.fieldDescription());
      for (const auto& [value, symbol] : field.enumEntries()) described.enums.push_back({value, symbol, ""});
    }
    return info;
  }

  kt::KTEventClass& classFor(const EventStream& stream) const {
    uint32_t mask = 0;
    for (const std::string& field : stream.fields) mask |= 1u << source_.fieldByName(field)->fieldIndex();
    return source_.eventClassFor(mask);
  }

  static void deliver(void* user, const kt::KTEventClass& eventClass, const uint8_t* record) {
    auto& stream = *static_cast<EventStream*>(user);
    Members fields;
    for (size_t i = 0; i < eventClass.classFieldCount(); ++i) {
      addField(fields, eventClass.classField(i), eventClass.fieldValue(i, record));
    }
    const auto& source = static_cast<const TraceEventSource&>(stream.source);
    stream.deliver(source.scheduler_.getCurrentTime(), kNone, fields);
  }

  static void addField(Members& fields, const kt::KTEventFieldType& field, const kt::TraceValue& value) {
    const std::string_view name = field.fieldName();
    switch (field.fieldType()) {
      case kt::FieldType::Text:
        fields.emplace_back(name, value.data);
        return;
      case kt::FieldType::Bool:
        fields.emplace_back(name, value.number != 0);
        return;
      case kt::FieldType::Signed:
        fields.emplace_back(name, static_cast<int64_t>(value.number));
        return;
      case kt::FieldType::Float:
        fields.emplace_back(name, field.fieldSize() == sizeof(float)
                                      ? std::bit_cast<float>(static_cast<uint32_t>(value.number))
                                      : std::bit_cast<double>(value.number));
        return;
      default:
        break;
    }
    if (!field.hasVariableSize()) {
      fields.emplace_back(name, value.number);
      return;
    }
    Words words((value.data.size() + 7) / 8);
    std::memcpy(words.data(), value.data.data(), value.data.size());
    fields.emplace_back(name, words);
  }

  kt::EventSourceBase& source_;
  const Scheduler& scheduler_;
};

void publishTraceSources(kt::ComponentTrace& trace, const Scheduler& scheduler, SorelInstance& instance) {
  auto& events = instance.get<SorelInstanceEvent>();
  for (size_t i = 0; i < trace.sourceCount(); ++i) {
    auto source = std::make_unique<TraceEventSource>(trace.sourceByIndex(i), scheduler);
    if (events.findEventSource(source->info.name)) {
      sorelLogWarning(instance.info().instName, "Trace Source " + source->info.name + " already added\n");
    } else {
      events.addEventSource(std::move(source));
    }
  }
  instance.registerCppInterface("ComponentTraceInterface", &trace,
                                "Get C++ host-pointer to QTR::ComponentTraceInterface of this instance.");
}

/// The first element of all paths, if they have the same.
std::string commonStart(const kt::KTTraceManager& traces) {
  std::string start;
  for (size_t i = 0; i < traces.componentCount(); ++i) {
    const std::string_view path = traces.componentName(i);
    if (i == 0) start = path.substr(0, path.find('.'));
    if (!kt::isSameOrChildName(path, start)) return "";
  }
  return start;
}

bool readTargetInfo(KUMOSimulation& simulation, uint32_t index, KUMOTargetInfo_t& info) {
  uint32_t count = 0;
  return simulation.GetTargetInfos(index, 1, &info, &count) == KUMO_STATUS_OK && count == 1;
}

void publish(KUMO& target, const KUMOTargetInfo_t& info, const Scheduler& scheduler,
             SorelInstance& instance) {
  publishRegisters(target, instance);
  publishParameters(target, instance);
  publishMemorySpaces(target, instance);
  publishBreakpoints(target, scheduler, instance);
  publishCheckpoint(target, info.instanceName.str(), instance);
  instance.properties["componentName"] = info.targetName.str();
  instance.properties["version"] = info.version.str();
  instance.properties["componentType"] = info.componentType.str();
  instance.properties["description"] = info.description.str();
  instance.properties["executesSoftware"] = uint64_t{info.executesSoftware};
  if (auto* trace = obtain<kt::ComponentTrace>(&target)) publishTraceSources(*trace, scheduler, instance);
}

}  // namespace

void publishCheckpoint(KUInterface& object, const std::string& name, SorelInstance& instance) {
  auto* checkpoint = obtain<cp::Checkpoint>(&object);
  if (!checkpoint) return;
  auto& service = instance.get<SorelInstanceCheckpoint>();
  service.save = [checkpoint, name](const std::string& directory) {
    return checkpoint->save({directory, name}).empty() ? E_ok : E_error_saving_checkpoint;
  };
  service.restore = [checkpoint, name](const std::string& directory) {
    return checkpoint->restore({directory, name}).empty() ? E_ok : E_error_restoring_checkpoint;
  };
}

KUMOSorelAdapterManager::KUMOSorelAdapterManager(SorelConnectionInterface& connection,
                                                 KUMOSimulation& simulation, const kt::KTTraceManager& traces,
                                                 const Scheduler& scheduler) {
  std::set<std::string> known;
  const auto make = [&](const std::string& path) -> SorelInstance& {
    known.insert(path);
    return *instances_.emplace_back(std::make_unique<SorelInstance>(&connection, "component." + path));
  };
  // Traces go by full paths, targets by paths without the platform's name.
  const std::string platform = commonStart(traces);
  KUMOTargetInfo_t info;  // a large record: there is only one at a time
  for (uint32_t i = 0; readTargetInfo(simulation, i, info); ++i) {
    KUMO* target = simulation.GetTarget(info.id);
    std::string path = info.instanceName.str();
    if (!platform.empty() && !kt::isSameOrChildName(path, platform)) path = platform + "." + path;
    if (!target || known.contains(path)) continue;
    SorelInstance& instance = make(path);
    instance.describe = [&instance, &simulation, &scheduler, target, i] {
      KUMOTargetInfo_t info;
      readTargetInfo(simulation, i, info);
      publish(*target, info, scheduler, instance);
    };
  }
  for (size_t i = 0; i < traces.componentCount(); ++i) {
    if (known.contains(traces.componentName(i))) continue;
    kt::ComponentTrace& trace = *traces.componentTraceByIndex(i);
    SorelInstance& instance = make(traces.componentName(i));
    instance.describe = [&instance, &scheduler, &trace] {
      instance.properties["componentName"] = trace.targetName();
      instance.properties["version"] = trace.targetVersion();
      publishTraceSources(trace, scheduler, instance);
    };
  }
}

}  // namespace sorel
