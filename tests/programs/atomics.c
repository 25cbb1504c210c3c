// Runs every atomic instruction on the processor's own memory and on the board's "stub0", which must give the
// same results. If atomic instructions fault there, the program ends with the cause.
#include <stdlib.h>

#include "board.h"

static uint32_t* const stub = (uint32_t*)0x50203000;

__attribute__((interrupt, aligned(4))) static void fault(void) { exit(READ_CSR(mcause)); }

#define CHECK(instruction, before, operand)                                                               \
  do {                                                                                                    \
    uint32_t own = before, old, old_stub;                                                                 \
    *stub = before;                                                                                       \
    __asm__ volatile(instruction " %0, %2, (%1)" : "=&r"(old) : "r"(&own), "r"(operand) : "memory");      \
    __asm__ volatile(instruction " %0, %2, (%1)" : "=&r"(old_stub) : "r"(stub), "r"(operand) : "memory"); \
    if (old != old_stub || own != *stub) return __LINE__;                                                 \
  } while (0)

int main(void) {
  WRITE_CSR(mtvec, (uint32_t)fault);
  CHECK("amoadd.w", 0xFFFFFFFF, 3);
  CHECK("amoxor.w", 0x0FF0, 0xFF00);
  CHECK("amoand.w", 0x0FF0, 0xFF00);
  CHECK("amoor.w", 0x0FF0, 0xFF00);
  CHECK("amoswap.w", 1, 2);
  CHECK("amomin.w", 0xFFFFFFFF, 1);
  CHECK("amomax.w", 0xFFFFFFFF, 1);
  CHECK("amominu.w", 0xFFFFFFFF, 1);
  CHECK("amomaxu.w", 0xFFFFFFFF, 1);
  return 0;
}
