#include "debug/sorel/component_parts.h"

#include <algorithm>
#include <functional>
#include <map>

#include "components/core_control.h"
#include "components/view/client.h"
#include "debug/sorel/disassembler.h"
#include "debug/sorel/execution.h"
#include "debug/sorel/images.h"
#include "debug/sorel/memory.h"
#include "debug/sorel/register_events.h"
#include "debug/sorel/semihosting.h"
#include "debug/sorel/tables.h"

namespace sorel {

using namespace eslapi;
using kt::CoreControl;

namespace {

// --- Programs ---

/// Runs `load`, which puts a program into the core, while the simulation stands.
template <class Load>
void loadProgram(SorelInstance& instance, Load load) {
  if (instance.call<SimulationTimeObject>(kEngineId, "simulationTime_get").running)
    fail(E_simulation_running, "The simulation is running.");
  try {
    load();
  } catch (const kt::ProgramError& error) {
    using enum kt::ProgramError::Kind;
    fail(error.kind == Unreadable      ? E_error_opening_file
         : error.kind == UnknownFormat ? E_unknown_image_format
                                       : E_image_format_error,
         error.what());
  }
}

void publishImages(CoreControl& core, SorelInstance& instance) {
  auto& images = instance.get<SorelInstanceImage>();
  images.loadFile = [&](const std::string& path) { loadProgram(instance, [&] { core.loadProgram(path); }); };
  images.loadData = [&](const std::string& path, std::span<const std::byte> image) {
    loadProgram(instance, [&] { core.loadProgram(path.empty() ? "image" : path, image); });
  };
}

// --- Execution ---

CoreControl::StepUnit unitOf(const std::string& name) {
  return name == "cycle" ? CoreControl::StepUnit::Cycle : CoreControl::StepUnit::Instruction;
}

void publishExecution(CoreControl& core, SorelInstance& instance) {
  auto& steps = instance.get<SorelInstanceStep>();
  steps.setRemainingSteps = [&core](uint64_t steps, const std::string& unit) {
    return core.stopAfter(steps, unitOf(unit)), E_ok;
  };
  steps.getRemainingSteps = [&core](uint64_t& steps, const std::string& unit) {
    return steps = core.remainingSteps(unitOf(unit)), E_ok;
  };
  steps.getStepCounter = [&core](uint64_t& count, const std::string& unit) {
    return count = core.stepCount(unitOf(unit)), E_ok;
  };
  auto& execution = instance.get<SorelInstancePerInstanceExecution>();
  execution.setState = [&core](bool enable) { return core.enableExecution(enable), E_ok; };
  execution.getState = [&core](bool& enabled) { return enabled = core.isExecutionEnabled(), E_ok; };
  auto& debuggable = instance.get<SorelInstanceDebuggableState>();
  debuggable.setRequest = [&core](bool request) { return core.requestDebuggableState(request), E_ok; };
  debuggable.getAcknowledge = [&core](bool& held) { return held = core.isInDebuggableState(), E_ok; };
}

// --- Code ---

/// Takes what a component's disassembler delivers.
struct DisassemblyReceiver final : KUMODisassemblerCB {
  KUInterface* ObtainInterface(const char*, uint32_t, uint32_t*) override { return nullptr; }
  void ReceiveModeName(uint32_t, const char* name) override { modes.push_back({name, ""}); }
  void ReceiveSourceReference(const KUMOAddress_t&, const char*, int32_t) override {}
  void ReceiveDisassembly(const KUMOAddress_t& address, const char* opcode, const char* text) override {
    lines.push_back({address.addr, opcode, text});
  }

  std::vector<DisassemblyMode> modes;
  std::vector<DisassemblyLine> lines;
};

int32_t disassemble(KUMODisassembler& disassembler, const std::vector<KUMOMemSpaceDesc_t>& spaces,
                    uint32_t mode, const SorelInstanceDisassembler::Range& range,
                    std::vector<DisassemblyLine>& lines) {
  constexpr uint64_t kMostLines = 1 << 20;
  if (range.spaceId >= spaces.size()) return E_unknown_memory_space_id;
  if (range.count > kMostLines) return E_data_size_error;
  const KUMOMemSpaceDesc_t& space = spaces[range.spaceId];
  if (range.address < space.minAddress || range.address > space.maxAddress) return E_address_out_of_range;
  DisassemblyReceiver receiver;
  KUMOAddress_t next{space.memSpaceId, range.address};
  while (receiver.lines.size() < range.count && next.addr < range.maxAddr && next.addr <= space.maxAddress) {
    const KUMOAddress_t address = next;
    if (disassembler.GetDisassembly(&receiver, address, next, mode, 1) != KUMO_DISASSEMBLER_STATUS_OK ||
        next.addr == address.addr)
      break;
  }
  lines = std::move(receiver.lines);
  lines.push_back({next.addr, "", ""});
  return E_ok;
}

void publishDisassembler(KUMO& target, CoreControl& core, SorelInstance& instance) {
  KUMODisassembler* disassembler = target.KUMOGetDisassembler();
  if (!disassembler) return;
  auto& service = instance.get<SorelInstanceDisassembler>();
  DisassemblyReceiver receiver;
  disassembler->GetModeNames(&receiver);
  service.modes = std::move(receiver.modes);
  service.getCurrentMode = [&service, disassembler](std::string& mode) {
    const uint32_t current = disassembler->GetCurrentMode();
    if (current >= service.modes.size()) return E_value_not_available;
    return mode = service.modes[current].name, E_ok;
  };
  service.getDisassembly = [&service, disassembler, spaces = readMemorySpaces(target)](
                               auto& range, const std::string& mode, auto& lines) {
    const auto named = std::ranges::find(service.modes, mode, &DisassemblyMode::name);
    return disassemble(*disassembler, spaces, named - service.modes.begin(), range, lines);
  };
  service.disassembleOpcode = [&core](const Words& opcode, uint64_t address, auto&, auto&,
                                      DisassemblyLine& line) -> int32_t {
    if (opcode.empty()) return E_data_size_error;
    auto [digits, text] = core.disassemble(opcode[0], address);
    line = {address, std::move(digits), std::move(text)};
    return E_ok;
  };
}

// --- Memory ---

/// The core sees the board's memory in its own space, too.
void publishTranslations(KUMO& target, CoreControl& core, SorelInstance& instance) {
  if (readMemorySpaces(target).size() < 2) return;
  instance.get<SorelInstanceMemory>().addAddressTranslation(
      {.inSpaceId = 0,
       .outSpaceId = 1,
       .description = "What the core reaches on the bus",
       .translate = [&core](uint64_t address, Words& result) {
         if (core.isOnBus(address)) result.push_back(address);
         return E_ok;
       }});
}

// --- Interrupts ---

int32_t readInterrupts(CoreControl& core, uint64_t index, uint64_t count, TableReadResult& result) {
  for (uint64_t number = index; number < index + count; ++number) {
    const auto line = core.interruptLine(static_cast<uint32_t>(number));
    result.data.push_back({number,
                           {{"PRIORITY", line.priority},
                            {"ENABLED", line.enabled},
                            {"PENDING", line.pending},
                            {"ASSERTED", line.asserted}}});
  }
  return E_ok;
}

int32_t writeInterrupts(CoreControl& core, const std::vector<TableRecord>& records,
                        TableWriteResult& result) {
  for (const auto& [index, row] : records) {
    if (index >= core.interruptLineCount()) return E_index_out_of_range;
    auto line = core.interruptLine(static_cast<uint32_t>(index));
    for (const auto& [name, value] : row) {
      const auto refuse = [&, &name = name, &index = index](uint64_t code) {
        result.error.push_back({index, name, code});
      };
      bool* const flag = name == "ENABLED" ? &line.enabled : name == "PENDING" ? &line.pending : nullptr;
      if (name == "ASSERTED")
        refuse(E_error_writing_read_only_cell);
      else if (name != "PRIORITY" && !flag)
        refuse(E_unsupported_argument_name);
      else if (value.type() != (flag ? SorelValue::Type::Boolean : SorelValue::Type::NumberU64))
        refuse(E_type_mismatch);
      else if (flag)
        *flag = value.toBool();
      else if (value.toU64() <= UINT8_MAX)
        line.priority = value.toU64();
      else
        refuse(E_unsupported_argument_value);
    }
    core.setInterruptLine(static_cast<uint32_t>(index), line);
  }
  return E_ok;
}

void publishInterrupts(CoreControl& core, SorelInstance& instance) {
  auto& table = instance.get<SorelInstanceTable>().addTable("Interrupts");
  table.info.description = "The lines that lead from the board's devices to the core.";
  table.info.maxIndex = core.interruptLineCount() - 1;
  table.info.columns = {
      {"PRIORITY", "Higher ones come first; a line with 0 never interrupts.", "NumberU64", 8},
      {"ENABLED", "Whether software lets the line interrupt.", "Boolean", 1},
      {"PENDING", "The interrupt is due. Set it to raise one by hand.", "Boolean", 1},
      {"ASSERTED", "What the device drives.", "Boolean", 1, "r"}};
  table.read = [&core](uint64_t index, uint64_t count, auto& result) {
    return readInterrupts(core, index, count, result);
  };
  table.write = [&core](auto& records, auto& result) { return writeInterrupts(core, records, result); };
}

// --- What the core tells ---

class CoreClients final : public SorelAddOn, private kt::CoreObserver {
 public:
  using SorelAddOn::SorelAddOn;
  ~CoreClients() override {
    if (core_) core_->setObserver(nullptr);
  }

  void serve(CoreControl& core, KUMO& target, const Scheduler& scheduler) {
    core_ = &core;
    place_ = [&] { return placeOf(target, scheduler); };
    service_.enableExtensions();
    core.setObserver(this);
    publishRegisterEvents(target);
  }

 private:
  bool output(uint32_t stream, std::string_view text) override { return service_.writeOutput(stream, text); }
  std::optional<size_t> input(std::span<char> buffer) override {
    if (!service_.hasInput(0)) return std::nullopt;
    const std::string text = service_.readInput(0, buffer.size());
    if (text.empty() && !service_.hasInput(0)) return std::nullopt;  // the client that was asked has left
    return text.copy(buffer.data(), buffer.size());
  }
  std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter) override {
    return service_.semihostingCall(operation, parameter);
  }

  /// Of the general and the control registers. Every instruction changes the program counter.
  void publishRegisterEvents(KUMO& target) {
    KUMOTargetFeatures_t features;
    target.KUMOXfaceGetFeatures(&features);
    auto& events = instance_.get<SorelInstanceRegisterEvents>();
    reads_ = &events.begin(RegisterEvent::Kind::Read, "REGISTER_READ", "A register was read.");
    updates_ = &events.begin(RegisterEvent::Kind::Update, "REGISTER_UPDATE", "A register was written.");
    auto& resources = instance_.get<SorelInstanceResource>();
    for (uint64_t rscId = 0; const auto* resource = resources.getResource(rscId); ++rscId) {
      const ResourceInfo& info = resource->info;
      if (!info.registerInfo || info.isString() || info.subRscId == features.nPCRegNum) continue;
      registers_[info.subRscId] = rscId;
      events.add(rscId);
    }
    events.finalize();
    reads_->onWatched = updates_->onWatched = [this] {
      core_->observeRegisters(reads_->isWatched() || updates_->isWatched());
    };
  }
  void registerAccessed(const kt::CoreRegisterAccess& access) override {
    const auto rscId = registers_.find(access.number);
    RegisterEvent& event = access.isUpdate ? *updates_ : *reads_;
    if (rscId != registers_.end() && event.isWatched())
      event.access({rscId->second, access.before, access.after}, place_());
  }

  CoreControl* core_ = nullptr;
  std::function<ProgramPlace()> place_;
  RegisterEvent *reads_ = nullptr, *updates_ = nullptr;
  std::map<uint64_t, uint64_t> registers_;  // resource ids by the numbers of the debug view
  SorelInstanceSemihosting& service_ = instance_.get<SorelInstanceSemihosting>();
};

}  // namespace

void publishCore(KUMO& target, const Scheduler& scheduler, SorelInstance& instance) {
  auto* core = obtain<CoreControl>(&target);
  if (!core) return;
  publishImages(*core, instance);
  publishExecution(*core, instance);
  publishDisassembler(target, *core, instance);
  publishTranslations(target, *core, instance);
  publishInterrupts(*core, instance);
  instance.get<CoreClients>().serve(*core, target, scheduler);
}

}  // namespace sorel
