#include "debug/kumo/calls.h"

namespace kumo {

using namespace eslapi;

namespace {

/// Collects a disassembler's results, which arrive one by one, for a single packet.
struct Collector final : KUMODisassemblerCB {
  explicit Collector(uint32_t version) : list(version) {}
  KUInterface* ObtainInterface(const char*, uint32_t, uint32_t*) override { return nullptr; }
  void ReceiveModeName(uint32_t mode, const char* name) override {
    ++count;
    list.put(mode).countedText(name);
  }
  void ReceiveSourceReference(const KUMOAddress_t& place, const char* sourceFile,
                              int32_t sourceLine) override {
    address = place;
    file = sourceFile;
    line = sourceLine;
  }
  void ReceiveDisassembly(const KUMOAddress_t& place, const char* opcodes, const char* disassembly) override {
    ++count;
    list.put(place).countedText(opcodes).countedText(disassembly);
  }

  uint32_t count = 0;
  PacketWriter list;
  KUMOAddress_t address;
  std::string file;
  int32_t line = 0;
};

/// For values that older debuggers don't expect.
template <class Value>
void putSinceVersion7(Call& call, Value value) {
  if (call.out.version() >= kVersion7) call.out.put(value);
}

void getDisassembler(Call& call) { call.out.put(true).put(KUMO_STATUS_OK); }

void getType(Call& call) {
  KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler();
  putSinceVersion7(call, disassembler ? disassembler->GetType() : 0);
}

template <uint32_t (KUMODisassembler::*operation)()>
void getNumber(Call& call) {
  KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler();
  call.out.put(disassembler ? (disassembler->*operation)() : kNone);
}

void getModeNames(Call& call) {
  Collector names(call.out.version());
  if (KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler())
    disassembler->GetModeNames(&names);
  call.out.put(names.count).bytes(names.list.all());
}

void getSourceReference(Call& call) {
  const auto address = call.in.get<KUMOAddress_t>();
  Collector found(call.out.version());
  auto status = KUMO_DISASSEMBLER_STATUS_ERROR;
  if (KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler())
    status = disassembler->GetSourceReferenceForAddress(&found, address);
  call.out.put(found.address).countedText(found.file).put(found.line);
  putSinceVersion7(call, status);
}

void getAddress(Call& call) {
  const std::string file(call.in.countedText());
  const uint32_t line = call.in.get();
  KUMOAddress_t address;
  auto status = KUMO_DISASSEMBLER_STATUS_ERROR;
  if (KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler())
    status = disassembler->GetAddressForSourceReference(file.c_str(), line, address);
  call.out.put(address);
  putSinceVersion7(call, status);
}

void getDisassembly(Call& call) {
  constexpr uint32_t kMostLines = 100'000;  // or one call could hold up the simulation for hours
  const auto address = call.in.get<KUMOAddress_t>();
  const uint32_t mode = call.in.get(), desired = call.in.get();
  Collector lines(call.out.version());
  KUMOAddress_t next;
  auto status = KUMO_DISASSEMBLER_STATUS_ERROR;
  if (KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler())
    status = disassembler->GetDisassembly(&lines, address, next, mode, std::min(desired, kMostLines));
  call.out.put(lines.count).bytes(lines.list.all()).put(next);
  putSinceVersion7(call, status);
}

void getInstructionType(Call& call) {
  const auto address = call.in.get<KUMOAddress_t>();
  uint32_t type = 0;
  auto status = KUMO_DISASSEMBLER_STATUS_ERROR;
  if (KUMODisassembler* const disassembler = call.target.KUMOGetDisassembler())
    status = disassembler->GetInstructionType(address, type);
  putSinceVersion7(call, type);
  putSinceVersion7(call, status);
}

constexpr CallRow kCalls[] = {
    {129, "PRVO_GET_DISASSEMBLER", getDisassembler},
    {152, "KUMODISASM_GetType", getType},
    {153, "KUMODISASM_GetModeCount", getNumber<&KUMODisassembler::GetModeCount>},
    {154, "KUMODISASM_GetModeNames", getModeNames},
    {155, "KUMODISASM_GetCurrentMode", getNumber<&KUMODisassembler::GetCurrentMode>},
    {156, "KUMODISASM_GetSourceReferenceForAddress", getSourceReference},
    {157, "KUMODISASM_GetAddressForSourceReference", getAddress},
    {158, "KUMODISASM_GetDisassembly", getDisassembly},
    {159, "KUMODISASM_GetInstructionType", getInstructionType},
};

}  // namespace

std::span<const CallRow> disassemblerCalls() { return kCalls; }

}  // namespace kumo
