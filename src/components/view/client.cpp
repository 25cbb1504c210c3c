#include "components/view/client.h"

#include <cstring>

#include "foundations/numbers.h"
#include "foundations/text.h"

namespace eslapi {

const KUMOMemSpaceDesc_t* findMemorySpace(std::span<const KUMOMemSpaceDesc_t> spaces, std::string_view text) {
  const auto number = kt::parseNumber(text);
  auto found = std::ranges::find_if(spaces, [&](const KUMOMemSpaceDesc_t& space) {
    return space.memSpaceName == text || (number && space.memSpaceId == *number);
  });
  return found == spaces.end() ? nullptr : &*found;
}

std::string errorText(KUMO& target, KUMOReturn_t status) {
  char text[1024] = {};
  uint32_t length = sizeof text;
  if (target.KUMOXfaceGetError(sizeof text, &length, text) == KUMO_STATUS_OK && length > 1)
    return std::string(text, strnlen(text, std::min<size_t>(length - 1, sizeof text)));
  return kt::formatText("target returned error %u", status);
}

std::string setBreakpoint(KUMO& target, uint64_t address, std::optional<uint32_t> thread) {
  KUMOTargetFeatures_t features;
  if (auto status = target.KUMOXfaceGetFeatures(&features)) return errorText(target, status);
  if (!(features.handledBreakpoints & 1u << KUMO_BPT_PROGRAM)) return "target cannot handle breakpoints";
  const auto spaces = readMemorySpaces(target);
  const auto program = std::ranges::find_if(spaces, &KUMOMemSpaceDesc_t::isProgramMemory);
  if (program == spaces.end()) return "program memory not found";

  KUMOBptRequest_t request;
  request.address.location = {program->memSpaceId, address};
  request.enabled = 1;
  // Users can forget the 0x of an address, which then usually leads nowhere.
  uint8_t byte;
  uint32_t count = 0;
  if (target.KUMOMemRead(request.address, 1, 1, &byte, &count, false) || count == 0)
    return "there is no memory";
  if (thread) {
    request.formalCondition.conditionOperator = KUMO_BPT_COND_THREAD;
    request.formalCondition.threadID = *thread;
  }
  uint32_t number = 0;
  const auto status = target.KUMOBptSet(&request, &number);
  return status ? errorText(target, status) : "";
}

std::string setProgramCounter(KUMO& target, uint64_t address) {
  KUMOTargetFeatures_t features;
  if (auto status = target.KUMOXfaceGetFeatures(&features)) return errorText(target, status);
  if (features.nPCRegNum == kNone) return "target has no PC register";
  for (const KUMOMemSpaceDesc_t& space : readMemorySpaces(target))
    if (space.isProgramMemory && address > space.maxAddress) return "program memory ends before this address";
  KUMORegValue_t pc;
  pc.regNumber = features.nPCRegNum;
  std::memcpy(pc.bytes.data(), &address, sizeof address);
  uint32_t written = 0;
  const auto status = target.KUMORegWrite(1, &pc, &written, true);
  if (status) return errorText(target, status);
  return written == 1 ? "" : "error writing PC register";
}

}  // namespace eslapi
