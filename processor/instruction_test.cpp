#include "instruction.h"

#include <gtest/gtest.h>

namespace pexim {
namespace {

TEST(Instruction, IsReadAsTheAssemblerWroteIt) {
  // Operands at the ends of their ranges, and every compressed form with the full instruction that it stands
  // for.
  static constexpr struct {
    uint32_t word;
    const char* text;
  } rows[] = {
      {0x12345537, "lui       a0, 0x12345"},
      {0xfffff297, "auipc     t0, 0xfffff"},
      {0x234010ef, "jal       ra, 0x00002234"},
      {0xffc78467, "jalr      s0, -4(a5)"},
      {0xfcb560e3, "bltu      a0, a1, 0x00000fc0"},
      {0x7ff14303, "lbu       t1, 2047(sp)"},
      {0x81bf9023, "sh        s11, -2048(t6)"},
      {0xfff5b513, "sltiu     a0, a1, -1"},
      {0x41f5d513, "srai      a0, a1, 31"},
      {0x40c58533, "sub       a0, a1, a2"},
      {0x02c5a533, "mulhsu    a0, a1, a2"},
      {0x0349f933, "remu      s2, s3, s4"},
      {0x0ff0000f, "fence"},
      {0x0000100f, "fence.i"},
      {0x3005a573, "csrrs     a0, mstatus, a1"},
      {0x7c0ff073, "csrrci    zero, 0x7c0, 31"},
      {0x1005a52f, "lr.w      a0, (a1)"},
      {0x18c5a52f, "sc.w      a0, a2, (a1)"},
      {0xe063a2af, "amomaxu.w t0, t1, (t2)"},
      {0x30200073, "mret"},
      {0x10500073, "wfi"},
      {0x1fe8, "addi      a0, sp, 1020"},
      {0x5de8, "lw        a0, 124(a1)"},
      {0xc0a0, "sw        s0, 64(s1)"},
      {0x0001, "addi      zero, zero, 0"},
      {0x1501, "addi      a0, a0, -32"},
      {0x2ffd, "jal       ra, 0x000017fe"},
      {0x42fd, "addi      t0, zero, 31"},
      {0x7101, "addi      sp, sp, -512"},
      {0x7f81, "lui       t6, 0xfffe0"},
      {0x817d, "srli      a0, a0, 31"},
      {0x8585, "srai      a1, a1, 1"},
      {0x9a7d, "andi      a2, a2, -1"},
      {0x8e99, "sub       a3, a3, a4"},
      {0x8eb9, "xor       a3, a3, a4"},
      {0x8ed9, "or        a3, a3, a4"},
      {0x8ef9, "and       a3, a3, a4"},
      {0xb001, "jal       zero, 0x00000800"},
      {0xcd7d, "beq       a0, zero, 0x000010fe"},
      {0xf101, "bne       a0, zero, 0x00000f00"},
      {0x02fe, "slli      t0, t0, 31"},
      {0x50fe, "lw        ra, 252(sp)"},
      {0x8082, "jalr      zero, 0(ra)"},
      {0x8ada, "add       s5, zero, s6"},
      {0x9282, "jalr      ra, 0(t0)"},
      {0x9ada, "add       s5, s5, s6"},
      {0x9002, "ebreak"},
      {0xdfee, "sw        s11, 252(sp)"},
      {0x0000, ".half 0x0000"},
      {0x9002007f, ".word 0x9002007f"},
  };
  for (const auto& [word, text] : rows) EXPECT_EQ(disassemble(word, 0x1000), text);
}

}  // namespace
}  // namespace pexim
