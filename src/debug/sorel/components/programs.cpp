#include "debug/sorel/components/parts.h"

#include <algorithm>

#include "components/view/client.h"
#include "debug/sorel/services/disassembler.h"
#include "debug/sorel/services/images.h"

namespace sorel {

using namespace eslapi;
using kt::CoreControl;

namespace {

/// Runs `load`, which loads a program into the core. The simulation must be stopped.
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

/// Collects the results of a component's disassembler.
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
    const auto status = disassembler.GetDisassembly(&receiver, address, next, mode, 1);
    if (status == KUMO_DISASSEMBLER_STATUS_NO_INSTRUCTION) return E_unaligned_access;
    if (status != KUMO_DISASSEMBLER_STATUS_OK || next.addr == address.addr) break;
  }
  lines = std::move(receiver.lines);
  lines.push_back({next.addr, "", ""});
  return E_ok;
}

}  // namespace

void publishImages(CoreControl& core, SorelInstance& instance) {
  auto& images = instance.get<SorelInstanceImage>();
  images.loadFile = [&](const std::string& path) { loadProgram(instance, [&] { core.loadProgram(path); }); };
  images.loadData = [&](const std::string& path, std::span<const std::byte> image) {
    loadProgram(instance, [&] { core.loadProgram(path.empty() ? "image" : path, image); });
  };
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

}  // namespace sorel
