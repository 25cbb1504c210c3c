#include "control_registers.h"

namespace pexim {
namespace {

/// The two halves of a counter. Only its difference from the core's own count is stored.
template <auto counted, auto distance>
struct Counter {
  template <int shift>
  static uint32_t read(const Core& core) {
    return ((core.*counted)() + core.*distance) >> shift;
  }
  template <int shift>
  static void write(Core& core, uint32_t value) {
    const uint64_t count = (core.*counted)(), kept = uint64_t{0xffffffff} << (32 - shift);
    core.*distance = (((count + core.*distance) & kept) | uint64_t{value} << shift) - count;
  }
  static constexpr ControlRegister::Rules low{.read = read<0>, .written = write<0>},
      high{.read = read<32>, .written = write<32>};
};

}  // namespace

std::span<const ControlRegister> ControlRegister::all() {
  using Cycles = Counter<&Core::cycles, &Core::cycleOffset_>;
  using Instructions = Counter<&Core::instructions, &Core::instructionOffset_>;
  using Time = Counter<&Core::cycles, &Core::timeOffset_>;
  constexpr auto leave = [](Core& core, uint32_t) { core.leave_ = true; };
  static constexpr ControlRegister kRows[] = {
      {0x300,
       "mstatus",
       &Core::mstatus_,
       {.writable = MIE | MPIE | MPP | MPRV | TW,
        .written =
            [](Core& core, uint32_t) {
              if ((core.mstatus_ & MPP) != MPP) core.mstatus_ &= ~MPP;
              const Core::Context* const before = core.context_;
              core.chooseContext();
              if (core.context_ != before || core.isWoken()) core.leave_ = true;
            }}},
      {0x304,
       "mie",
       &Core::mie_,
       {.writable = kSoftwareInterrupt | kTimerInterrupt | kExternalInterrupt, .written = leave}},
      {0x305, "mtvec", &Core::mtvec_, {.writable = ~2u}},
      {0x340, "mscratch", &Core::mscratch_, {.writable = ~0u}},
      {0x341, "mepc", &Core::mepc_, {.writable = ~1u}},
      {0x342, "mcause", &Core::mcause_, {.writable = ~0u}},
      {0x343, "mtval", &Core::mtval_, {.writable = ~0u}},
      {0x344, "mip", nullptr, {.read = [](const Core& core) { return core.pendingInterrupts(); }}},
      {0x306, "mcounteren", &Core::mcounteren_, {.writable = 7}},
      {0xb00, "mcycle", nullptr, Cycles::low},
      {0xb80, "mcycleh", nullptr, Cycles::high},
      {0xb02, "minstret", nullptr, Instructions::low},
      {0xb82, "minstreth", nullptr, Instructions::high},
      {0x301, "misa", nullptr, {.read = [](const Core&) { return 0x40101105u; }}},  // RV32 with A, C, I, M, U

      {0xc00, "cycle", nullptr, Cycles::low},
      {0xc80, "cycleh", nullptr, Cycles::high},
      {0xc01, "time", nullptr, Time::low},
      {0xc81, "timeh", nullptr, Time::high},
      {0xc02, "instret", nullptr, Instructions::low},
      {0xc82, "instreth", nullptr, Instructions::high},
      {0x30a, "menvcfg"},
      {0x31a, "menvcfgh"},
      {0x310, "mstatush"},
      {0x320, "mcountinhibit"},
      {0xf11, "mvendorid"},
      {0xf12, "marchid"},
      {0xf13, "mimpid"},
      {0xf14, "mhartid"},
  };
  return kRows;
}

const ControlRegister* ControlRegister::find(uint32_t number) {
  for (const ControlRegister& row : all())
    if (row.number == number) return &row;
  return nullptr;
}

const char* controlRegisterName(uint32_t number) {
  const ControlRegister* row = ControlRegister::find(number);
  return row ? row->name : nullptr;
}

bool Core::readControlRegister(uint32_t number, uint32_t& value) const {
  value = 0;
  if (const ControlRegister* row = ControlRegister::find(number)) {
    if (row->value) value = this->*row->value;
    if (row->rules.read) value = row->rules.read(*this);
    return true;
  }
  // These must exist, but need no function: registers for memory protection and event counters, and
  // mconfigptr.
  const auto within = [&](uint32_t first, uint32_t last) { return number >= first && number <= last; };
  return within(0x323, 0x33f) || within(0x3a0, 0x3ef) || within(0xb03, 0xb1f) || within(0xb83, 0xb9f) ||
         number == 0xf15;
}

bool Core::writeControlRegister(uint32_t number, uint32_t value) {
  if (number >> 10 == 3) return false;  // read-only
  if (const ControlRegister* row = ControlRegister::find(number)) {
    if (row->value) this->*row->value = value & row->rules.writable;
    if (row->rules.written) row->rules.written(*this, value);
  }
  return true;
}

}  // namespace pexim
