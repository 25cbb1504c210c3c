#include "instruction.h"

#include <array>
#include <cstdio>

#include "control_registers.h"

namespace pexim {
namespace {

/// Where an instruction's operands are in its word, and how they are printed.
enum class Format : uint8_t {
  I,
  Shift,
  U,
  R,
  Load,
  Store,
  Branch,
  Jal,
  Jalr,
  None,
  Csr,
  CsrImmediate,
  Lr,
  Amo
};

struct Pattern {
  Operation operation;
  const char* name;
  uint32_t mask;
  uint32_t match;
  Format format;
};

constexpr uint32_t kAnyOperands = 0x7f, kFunction3 = 0x707f, kFunction7 = 0xfe00707f, kAll = 0xffffffff;
constexpr uint32_t kLrMask = 0xf9f0707f, kAmoMask = 0xf800707f;

constexpr Pattern kPatterns[] = {
    {Operation::addi, "addi", kFunction3, 0x13, Format::I},
    {Operation::slti, "slti", kFunction3, 0x2013, Format::I},
    {Operation::sltiu, "sltiu", kFunction3, 0x3013, Format::I},
    {Operation::xori, "xori", kFunction3, 0x4013, Format::I},
    {Operation::ori, "ori", kFunction3, 0x6013, Format::I},
    {Operation::andi, "andi", kFunction3, 0x7013, Format::I},
    {Operation::slli, "slli", kFunction7, 0x1013, Format::Shift},
    {Operation::srli, "srli", kFunction7, 0x5013, Format::Shift},
    {Operation::srai, "srai", kFunction7, 0x40005013, Format::Shift},
    {Operation::lui, "lui", kAnyOperands, 0x37, Format::U},
    {Operation::auipc, "auipc", kAnyOperands, 0x17, Format::U},
    {Operation::add, "add", kFunction7, 0x33, Format::R},
    {Operation::sub, "sub", kFunction7, 0x40000033, Format::R},
    {Operation::sll, "sll", kFunction7, 0x1033, Format::R},
    {Operation::slt, "slt", kFunction7, 0x2033, Format::R},
    {Operation::sltu, "sltu", kFunction7, 0x3033, Format::R},
    {Operation::xor_, "xor", kFunction7, 0x4033, Format::R},
    {Operation::srl, "srl", kFunction7, 0x5033, Format::R},
    {Operation::sra, "sra", kFunction7, 0x40005033, Format::R},
    {Operation::or_, "or", kFunction7, 0x6033, Format::R},
    {Operation::and_, "and", kFunction7, 0x7033, Format::R},
    {Operation::mul, "mul", kFunction7, 0x02000033, Format::R},
    {Operation::mulh, "mulh", kFunction7, 0x02001033, Format::R},
    {Operation::mulhsu, "mulhsu", kFunction7, 0x02002033, Format::R},
    {Operation::mulhu, "mulhu", kFunction7, 0x02003033, Format::R},
    {Operation::div, "div", kFunction7, 0x02004033, Format::R},
    {Operation::divu, "divu", kFunction7, 0x02005033, Format::R},
    {Operation::rem, "rem", kFunction7, 0x02006033, Format::R},
    {Operation::remu, "remu", kFunction7, 0x02007033, Format::R},
    {Operation::lb, "lb", kFunction3, 0x03, Format::Load},
    {Operation::lh, "lh", kFunction3, 0x1003, Format::Load},
    {Operation::lw, "lw", kFunction3, 0x2003, Format::Load},
    {Operation::lbu, "lbu", kFunction3, 0x4003, Format::Load},
    {Operation::lhu, "lhu", kFunction3, 0x5003, Format::Load},
    {Operation::sb, "sb", kFunction3, 0x23, Format::Store},
    {Operation::sh, "sh", kFunction3, 0x1023, Format::Store},
    {Operation::sw, "sw", kFunction3, 0x2023, Format::Store},
    {Operation::beq, "beq", kFunction3, 0x63, Format::Branch},
    {Operation::bne, "bne", kFunction3, 0x1063, Format::Branch},
    {Operation::blt, "blt", kFunction3, 0x4063, Format::Branch},
    {Operation::bge, "bge", kFunction3, 0x5063, Format::Branch},
    {Operation::bltu, "bltu", kFunction3, 0x6063, Format::Branch},
    {Operation::bgeu, "bgeu", kFunction3, 0x7063, Format::Branch},
    {Operation::jal, "jal", kAnyOperands, 0x6f, Format::Jal},
    {Operation::jalr, "jalr", kFunction3, 0x67, Format::Jalr},
    {Operation::fence, "fence", kFunction3, 0x0f, Format::None},
    {Operation::fence_i, "fence.i", kFunction3, 0x100f, Format::None},
    {Operation::ecall, "ecall", kAll, 0x73, Format::None},
    {Operation::ebreak, "ebreak", kAll, 0x00100073, Format::None},
    {Operation::mret, "mret", kAll, 0x30200073, Format::None},
    {Operation::wfi, "wfi", kAll, 0x10500073, Format::None},
    {Operation::csrrw, "csrrw", kFunction3, 0x1073, Format::Csr},
    {Operation::csrrs, "csrrs", kFunction3, 0x2073, Format::Csr},
    {Operation::csrrc, "csrrc", kFunction3, 0x3073, Format::Csr},
    {Operation::csrrwi, "csrrwi", kFunction3, 0x5073, Format::CsrImmediate},
    {Operation::csrrsi, "csrrsi", kFunction3, 0x6073, Format::CsrImmediate},
    {Operation::csrrci, "csrrci", kFunction3, 0x7073, Format::CsrImmediate},
    {Operation::lr_w, "lr.w", kLrMask, 0x1000202f, Format::Lr},
    {Operation::sc_w, "sc.w", kAmoMask, 0x1800202f, Format::Amo},
    {Operation::amoswap_w, "amoswap.w", kAmoMask, 0x0800202f, Format::Amo},
    {Operation::amoadd_w, "amoadd.w", kAmoMask, 0x202f, Format::Amo},
    {Operation::amoxor_w, "amoxor.w", kAmoMask, 0x2000202f, Format::Amo},
    {Operation::amoand_w, "amoand.w", kAmoMask, 0x6000202f, Format::Amo},
    {Operation::amoor_w, "amoor.w", kAmoMask, 0x4000202f, Format::Amo},
    {Operation::amomin_w, "amomin.w", kAmoMask, 0x8000202f, Format::Amo},
    {Operation::amomax_w, "amomax.w", kAmoMask, 0xa000202f, Format::Amo},
    {Operation::amominu_w, "amominu.w", kAmoMask, 0xc000202f, Format::Amo},
    {Operation::amomaxu_w, "amomaxu.w", kAmoMask, 0xe000202f, Format::Amo},
};

constexpr bool patternsAreInOrder() {
  int index = 0;
  for (const Pattern& pattern : kPatterns)
    if (static_cast<int>(pattern.operation) != index++) return false;
  return index == static_cast<int>(Operation::illegal);
}
static_assert(patternsAreInOrder());

/// Bits high:low of a word, shifted down to bit 0.
constexpr uint32_t bits(uint32_t word, int high, int low) {
  return (word >> low) & ((2u << (high - low)) - 1);
}

constexpr int32_t signExtend(uint32_t value, int width) {
  return static_cast<int32_t>(value << (32 - width)) >> (32 - width);
}

int32_t immediateOf(uint32_t word, Format format) {
  switch (format) {
    case Format::I:
    case Format::Load:
    case Format::Jalr:
      return static_cast<int32_t>(word) >> 20;
    case Format::Shift:
      return bits(word, 24, 20);
    case Format::U:
      return word & 0xfffff000;
    case Format::Store:
      return signExtend(bits(word, 31, 25) << 5 | bits(word, 11, 7), 12);
    case Format::Branch:
      return signExtend(bits(word, 31, 31) << 12 | bits(word, 7, 7) << 11 | bits(word, 30, 25) << 5 |
                            bits(word, 11, 8) << 1,
                        13);
    case Format::Jal:
      return signExtend(bits(word, 31, 31) << 20 | bits(word, 19, 12) << 12 | bits(word, 20, 20) << 11 |
                            bits(word, 30, 21) << 1,
                        21);
    case Format::Csr:
    case Format::CsrImmediate:
      return bits(word, 31, 20);
    default:
      return 0;
  }
}

// The full instruction words that compressed instructions stand for.
constexpr uint32_t i(uint32_t match, uint32_t rd, uint32_t rs1, int32_t immediate) {
  return match | rd << 7 | rs1 << 15 | static_cast<uint32_t>(immediate) << 20;
}
constexpr uint32_t r(uint32_t match, uint32_t rd, uint32_t rs1, uint32_t rs2) {
  return match | rd << 7 | rs1 << 15 | rs2 << 20;
}
constexpr uint32_t s(uint32_t match, uint32_t rs1, uint32_t rs2, uint32_t offset) {
  return match | rs1 << 15 | rs2 << 20 | bits(offset, 4, 0) << 7 | bits(offset, 11, 5) << 25;
}
constexpr uint32_t j(uint32_t rd, uint32_t offset) {
  return 0x6f | rd << 7 | bits(offset, 20, 20) << 31 | bits(offset, 10, 1) << 21 |
         bits(offset, 11, 11) << 20 | bits(offset, 19, 12) << 12;
}
constexpr uint32_t b(uint32_t match, uint32_t rs1, uint32_t offset) {
  return match | rs1 << 15 | bits(offset, 12, 12) << 31 | bits(offset, 10, 5) << 25 |
         bits(offset, 4, 1) << 8 | bits(offset, 11, 11) << 7;
}

/// The full instruction of a compressed one; 0, which is illegal, if there is none.
uint32_t expand(uint32_t c) {
  const uint32_t rd = bits(c, 11, 7), rs2 = bits(c, 6, 2);
  const uint32_t low = 8 + bits(c, 4, 2), high = 8 + bits(c, 9, 7);  // the registers of the short fields
  const uint32_t unsignedImmediate = bits(c, 12, 12) << 5 | rs2;
  const int32_t immediate = signExtend(unsignedImmediate, 6);
  const uint32_t wordOffset = bits(c, 5, 5) << 6 | bits(c, 12, 10) << 3 | bits(c, 6, 6) << 2;
  const uint32_t jump =
      signExtend(bits(c, 12, 12) << 11 | bits(c, 11, 11) << 4 | bits(c, 10, 9) << 8 | bits(c, 8, 8) << 10 |
                     bits(c, 7, 7) << 6 | bits(c, 6, 6) << 7 | bits(c, 5, 3) << 1 | bits(c, 2, 2) << 5,
                 12);
  const uint32_t branch = signExtend(bits(c, 12, 12) << 8 | bits(c, 11, 10) << 3 | bits(c, 6, 5) << 6 |
                                         bits(c, 4, 3) << 1 | bits(c, 2, 2) << 5,
                                     9);

  switch (bits(c, 1, 0) << 3 | bits(c, 15, 13)) {  // octal: the quadrant, and the function in it
    case 000: {  // c.addi4spn
      const uint32_t offset =
          bits(c, 12, 11) << 4 | bits(c, 10, 7) << 6 | bits(c, 6, 6) << 2 | bits(c, 5, 5) << 3;
      return offset ? i(0x13, low, 2, offset) : 0;
    }
    case 002:
      return i(0x2003, low, high, wordOffset);  // c.lw
    case 006:
      return s(0x2023, high, low, wordOffset);  // c.sw

    case 010:
      return i(0x13, rd, rd, immediate);  // c.addi, c.nop
    case 011:
      return j(1, jump);  // c.jal
    case 012:
      return i(0x13, rd, 0, immediate);  // c.li
    case 013:
      if (!unsignedImmediate) return 0;
      if (rd != 2) return 0x37 | rd << 7 | static_cast<uint32_t>(immediate) << 12;  // c.lui
      return i(0x13, 2, 2,                                                          // c.addi16sp
               signExtend(bits(c, 12, 12) << 9 | bits(c, 6, 6) << 4 | bits(c, 5, 5) << 6 |
                              bits(c, 4, 3) << 7 | bits(c, 2, 2) << 5,
                          10));
    case 014:
      switch (bits(c, 11, 10)) {
        case 0:
          return bits(c, 12, 12) ? 0 : i(0x5013, high, high, rs2);  // c.srli
        case 1:
          return bits(c, 12, 12) ? 0 : i(0x5013, high, high, 0x400 | rs2);  // c.srai
        case 2:
          return i(0x7013, high, high, immediate);  // c.andi
      }
      if (bits(c, 12, 12)) return 0;
      switch (bits(c, 6, 5)) {
        case 0:
          return r(0x40000033, high, high, low);  // c.sub
        case 1:
          return r(0x4033, high, high, low);  // c.xor
        case 2:
          return r(0x6033, high, high, low);  // c.or
        default:
          return r(0x7033, high, high, low);  // c.and
      }
    case 015:
      return j(0, jump);  // c.j
    case 016:
      return b(0x63, high, branch);  // c.beqz
    case 017:
      return b(0x1063, high, branch);  // c.bnez

    case 020:
      return bits(c, 12, 12) ? 0 : i(0x1013, rd, rd, rs2);  // c.slli
    case 022:                                               // c.lwsp
      return rd ? i(0x2003, rd, 2, bits(c, 3, 2) << 6 | bits(c, 12, 12) << 5 | bits(c, 6, 4) << 2) : 0;
    case 024:
      if (!bits(c, 12, 12)) {
        if (rs2) return r(0x33, rd, 0, rs2);  // c.mv
        return rd ? i(0x67, 0, rd, 0) : 0;    // c.jr
      }
      if (rs2) return r(0x33, rd, rd, rs2);        // c.add
      return rd ? i(0x67, 1, rd, 0) : 0x00100073;  // c.jalr, c.ebreak
    case 026:
      return s(0x2023, 2, rs2, bits(c, 8, 7) << 6 | bits(c, 12, 9) << 2);  // c.swsp
    default:
      return 0;
  }
}

constexpr std::array kRegisterNames = {"zero", "ra", "sp", "gp", "tp",  "t0",  "t1", "t2", "s0", "s1", "a0",
                                       "a1",   "a2", "a3", "a4", "a5",  "a6",  "a7", "s2", "s3", "s4", "s5",
                                       "s6",   "s7", "s8", "s9", "s10", "s11", "t3", "t4", "t5", "t6"};

}  // namespace

uint32_t fullInstruction(uint32_t word) { return (word & 3) == 3 ? word : expand(word & 0xffff); }

Instruction decode(uint32_t word) {
  const uint8_t length = (word & 3) == 3 ? 4 : 2;
  word = fullInstruction(word);
  for (const Pattern& pattern : kPatterns)
    if ((word & pattern.mask) == pattern.match)
      return {pattern.operation,
              static_cast<uint8_t>(bits(word, 11, 7)),
              static_cast<uint8_t>(bits(word, 19, 15)),
              static_cast<uint8_t>(bits(word, 24, 20)),
              length,
              immediateOf(word, pattern.format)};
  return {.length = length};
}

uint32_t encode(Operation operation, uint32_t operands) {
  const Pattern& pattern = kPatterns[static_cast<int>(operation)];
  return pattern.match | (operands & ~pattern.mask);
}

NamedRegisters namedRegisters(uint32_t word) {
  const Instruction instruction = decode(word);
  if (instruction.operation == Operation::illegal) return {};
  const uint8_t rd = instruction.rd, rs1 = instruction.rs1, rs2 = instruction.rs2;
  const bool replaces =
      instruction.operation == Operation::csrrw || instruction.operation == Operation::csrrwi;
  switch (kPatterns[static_cast<int>(instruction.operation)].format) {
    case Format::I:
    case Format::Shift:
    case Format::Load:
    case Format::Jalr:
    case Format::Lr:
      return {{rs1}, rd};
    case Format::U:
    case Format::Jal:
      return {{}, rd};
    case Format::R:
    case Format::Amo:
      return {{rs1, rs2}, rd};
    case Format::Store:
    case Format::Branch:
      return {{rs1, rs2}};
    case Format::Csr:
      return {{rs1}, rd, !replaces || rd, replaces || rs1};
    case Format::CsrImmediate:
      return {{}, rd, !replaces || rd, replaces || rs1};
    default:
      return {};
  }
}

std::string disassemble(uint32_t word, uint32_t pc) {
  const Instruction instruction = decode(word);
  char text[80];
  if (instruction.operation == Operation::illegal) {
    std::snprintf(text, sizeof text, instruction.length == 2 ? ".half 0x%04x" : ".word 0x%08x",
                  instruction.length == 2 ? word & 0xffff : word);
    return text;
  }
  const Pattern& pattern = kPatterns[static_cast<int>(instruction.operation)];
  const char *rd = registerName(instruction.rd), *rs1 = registerName(instruction.rs1),
             *rs2 = registerName(instruction.rs2);
  const int32_t immediate = instruction.immediate;
  const uint32_t target = pc + immediate;

  const auto print = [&](const char* operands, auto... values) {
    const int width = std::snprintf(text, sizeof text, "%-9s ", pattern.name);
    std::snprintf(text + width, sizeof text - width, operands, values...);
  };
  switch (pattern.format) {
    case Format::None:
      return pattern.name;
    case Format::I:
    case Format::Shift:
      print("%s, %s, %d", rd, rs1, immediate);
      break;
    case Format::U:
      print("%s, 0x%x", rd, static_cast<uint32_t>(immediate) >> 12);
      break;
    case Format::R:
      print("%s, %s, %s", rd, rs1, rs2);
      break;
    case Format::Load:
    case Format::Jalr:
      print("%s, %d(%s)", rd, immediate, rs1);
      break;
    case Format::Store:
      print("%s, %d(%s)", rs2, immediate, rs1);
      break;
    case Format::Branch:
      print("%s, %s, 0x%08x", rs1, rs2, target);
      break;
    case Format::Jal:
      print("%s, 0x%08x", rd, target);
      break;
    case Format::Lr:
      print("%s, (%s)", rd, rs1);
      break;
    case Format::Amo:
      print("%s, %s, (%s)", rd, rs2, rs1);
      break;
    case Format::Csr:
    case Format::CsrImmediate: {
      char number[12];
      std::snprintf(number, sizeof number, "0x%03x", static_cast<unsigned>(immediate));
      const char* name = controlRegisterName(immediate);
      if (pattern.format == Format::Csr)
        print("%s, %s, %s", rd, name ? name : number, rs1);
      else
        print("%s, %s, %d", rd, name ? name : number, instruction.rs1);
    }
  }
  return text;
}

const char* registerName(int number) { return kRegisterNames.at(number); }

}  // namespace pexim
