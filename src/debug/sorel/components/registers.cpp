#include "debug/sorel/components/parts.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "components/view/client.h"
#include "debug/sorel/services/resources.h"

namespace sorel {

using namespace eslapi;

namespace {

constexpr size_t kPiece = 16;  // bytes that one record of a register's value holds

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
      break;  // clients expect "w" for both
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

}  // namespace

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

void publishInstructionCounter(KUMO& target, SorelInstance& instance) {
  auto& resources = instance.get<SorelInstanceResource>();
  resources.beginResourceGroup("Simulation", "What the simulation knows about the component.");
  auto& counter = resources.addResource("", "InstructionCount", "Number of instructions executed so far.");
  counter.info.bitWidth = 64;
  counter.info.rwMode = "r";
  resources.setTag(counter.info.rscId, "isInstructionCounter");
  counter.read = [&target](auto&, ResourceReadResult& result) {
    return target.KUMOGetInstructionCount(result.data.emplace_back()) ? E_error_reading_resource : E_ok;
  };
}

}  // namespace sorel
