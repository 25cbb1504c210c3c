#include "debug/sorel/services/disassembler.h"

#include <algorithm>

namespace sorel {

SorelInstanceDisassembler::SorelInstanceDisassembler(SorelInstance& instance) : SorelAddOn(instance) {
  instance.registerFunction("disassembler_getModes", [this](auto&) { return SorelValue(modes); });
  instance.registerFunction("disassembler_getCurrentMode", [this](auto&) {
    std::string mode;
    perform("Failed to get the current disassembly mode", getCurrentMode, mode);
    return SorelValue(mode);
  });
  instance.registerFunction("disassembler_getDisassembly", [this](const SorelIncomingRequest& request) {
    Range range{.spaceId = request.getArg<uint64_t>("spaceId"),
                .address = request.getArg<uint64_t>("address"),
                .maxAddr = request.getArg("maxAddr", kNone)};
    request.getArg("attrib", SorelValueMap());
    range.count = request.getArg<uint64_t>("count");
    if (range.count == 0) fail(E_data_size_error, "Count must be non-zero");
    std::vector<DisassemblyLine> lines;
    perform("Failed to get the disassembly", getDisassembly, range, modeOf(request), lines);
    return SorelValue(lines);
  });
  instance.registerFunction("disassembler_disassembleOpcode", [this](const SorelIncomingRequest& request) {
    const auto address = request.getArg<uint64_t>("address");
    const auto opcode = request.getArg<Words>("opcode");
    const auto context = request.getArg("context", SorelValueMap());
    DisassemblyLine line;
    perform("Failed to get the current opcode disassembly", disassembleOpcode, opcode, address,
            modeOf(request), context, line);
    return SorelValue(line);
  });
}

std::string SorelInstanceDisassembler::modeOf(const SorelIncomingRequest& request) const {
  auto mode = request.getArg<std::string>("mode");
  if (mode == "Current") {
    if (getCurrentMode) getCurrentMode(mode);
  } else if (std::ranges::find(modes, mode, &DisassemblyMode::name) == modes.end()) {
    fail(E_unknown_disassembly_mode, "mode is not supported");
  }
  return mode;
}

}  // namespace sorel
