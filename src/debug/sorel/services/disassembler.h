// Disassembles target code for clients.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "debug/sorel/instance.h"

namespace sorel {

struct DisassemblyMode {
  std::string name;
  std::string description;

  static auto fields() {
    return kt::listOf(required("name", &DisassemblyMode::name),
                      required("description", &DisassemblyMode::description));
  }
};

struct DisassemblyLine {
  uint64_t addr = 0;
  std::string opcode;
  std::string disass;

  static auto fields() {
    using R = DisassemblyLine;
    return kt::listOf(required("addr", &R::addr), required("opcode", &R::opcode),
                      required("disass", &R::disass));
  }
};

class SorelInstanceDisassembler final : public SorelAddOn {
 public:
  /// What a client asks for.
  struct Range {
    uint64_t spaceId;
    uint64_t address;
    uint64_t count;    // at most this many lines
    uint64_t maxAddr;  // the lines end here at the latest
  };

  explicit SorelInstanceDisassembler(SorelInstance& instance);

  // Implemented by the model. The functions return an error code. getDisassembly reads the memory itself,
  // because only the model knows how long instructions are, and adds a last line that only has the next
  // address.
  std::vector<DisassemblyMode> modes;
  std::function<int32_t(std::string& mode)> getCurrentMode;
  std::function<int32_t(const Range& range, const std::string& mode, std::vector<DisassemblyLine>& lines)>
      getDisassembly;
  std::function<int32_t(const Words& opcode, uint64_t address, const std::string& mode,
                        const SorelValueMap& context, DisassemblyLine& line)>
      disassembleOpcode;

 private:
  std::string modeOf(const SorelIncomingRequest& request) const;
};

}  // namespace sorel
