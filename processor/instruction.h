// Decodes and disassembles instructions of RV32IMAC with Zicsr and Zifencei.
#pragma once

#include <cstdint>
#include <string>

namespace pexim {

/// All instructions, in the order of the table in instruction.cpp.
enum class Operation : uint8_t {
  // clang-format off
  addi, slti, sltiu, xori, ori, andi, slli, srli, srai, lui, auipc,
  add, sub, sll, slt, sltu, xor_, srl, sra, or_, and_, mul, mulh, mulhsu, mulhu, div, divu, rem, remu,
  lb, lh, lw, lbu, lhu, sb, sh, sw,
  beq, bne, blt, bge, bltu, bgeu, jal, jalr,
  fence, fence_i, ecall, ebreak, mret, wfi, csrrw, csrrs, csrrc, csrrwi, csrrsi, csrrci,
  lr_w, sc_w, amoswap_w, amoadd_w, amoxor_w, amoand_w, amoor_w, amomin_w, amomax_w, amominu_w, amomaxu_w,
  illegal
  // clang-format on
};
inline constexpr int kOperationCount = static_cast<int>(Operation::illegal) + 1;

/// One decoded instruction. A compressed one is decoded as the full one that it stands for.
struct Instruction {
  Operation operation = Operation::illegal;
  uint8_t rd = 0;
  uint8_t rs1 = 0;
  uint8_t rs2 = 0;
  uint8_t length = 4;     // in bytes
  int32_t immediate = 0;  // the shift amount or the number of the control register, where there is one
};

/// The instruction that starts with the low bits of `word`; for a compressed one, the full one that it stands
/// for, or 0 if there is none.
uint32_t fullInstruction(uint32_t word);

/// Decodes the instruction that starts with the low bits of `word`; the high half counts only if bits 1:0
/// are 3.
Instruction decode(uint32_t word);

/// Returns the word of an instruction. Its operands are taken from the same places in `operands`.
uint32_t encode(Operation operation, uint32_t operands);

/// The registers that an instruction names. Where its format has none, the number is 0: x0 never changes.
struct NamedRegisters {
  uint8_t read[2];
  uint8_t written;
  bool readsControl, writesControl;  // the control register that the immediate names
};
NamedRegisters namedRegisters(uint32_t word);

/// The assembler text of an instruction at `pc`.
std::string disassemble(uint32_t word, uint32_t pc);

/// The name of a register in the calling convention, "zero" to "t6".
const char* registerName(int number);

}  // namespace pexim
