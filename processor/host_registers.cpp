#include "host_registers.h"

#ifdef HAS_ASMJIT

#include <algorithm>
#include <functional>
#include <vector>

namespace pexim {

HostRegisters::HostRegisters(const Core& core, const BlockGroup& group, asmjit::CodeHolder& code)
    : core_(core), code_(&code) {
  const std::array<int, Core::kRegisters> weights = group.registerWeights();
  std::vector<int> used;
  for (int number = 0; number < Core::kRegisters; ++number)
    if (weights[number]) used.push_back(number);
  std::ranges::stable_sort(used, std::greater(), [&](int number) { return weights[number]; });
  for (size_t i = 0; i < std::min(std::size(kHomes), used.size()); ++i) homes_[used[i]] = kHomes[i];
  for (const BlockGroup::Block& block : group.blocks())
    for (const Core::Op* op = block.first; op != block.end; ++op)
      if (writesResult(op->operation)) isWritten_[op->rd] = true;
}

void HostRegisters::loadAll() {
  for (int number = 1; number < 32; ++number)
    if (homes_[number].isValid()) code_.mov(homes_[number], inCore(number));
}

void HostRegisters::storeAll() {
  for (int number = 1; number < 32; ++number)
    if (homes_[number].isValid() && isWritten_[number]) code_.mov(inCore(number), homes_[number]);
}

Mem HostRegisters::inCore(int number) const {
  const auto offset = reinterpret_cast<const char*>(&core_.x[number]) - reinterpret_cast<const char*>(&core_);
  return x86::dword_ptr(kCore, offset);
}

asmjit::Operand HostRegisters::value(int number) const {
  if (number == 0) return asmjit::Imm(0);
  return homes_[number].isValid() ? asmjit::Operand(homes_[number]) : asmjit::Operand(inCore(number));
}

void HostRegisters::load(const Gp& to, int number) {
  if (to != homes_[number]) code_.emit(x86::Inst::kIdMov, to, value(number));
}

Gp HostRegisters::inRegister(int number, const Gp& other) {
  if (homes_[number].isValid()) return homes_[number];
  load(other, number);
  return other;
}

void HostRegisters::set(int number, const Gp& result) {
  if (!homes_[number].isValid())
    code_.mov(inCore(number), result);
  else if (result != homes_[number])
    code_.mov(homes_[number], result);
}

}  // namespace pexim

#endif
