// Prints how many cycles, and how many instructions, a hundred instructions of each kind take.
#include <stdio.h>

#include "board.h"

#define COUNT(counter, code)                                                                  \
  ({                                                                                          \
    uint32_t before_, after_;                                                                 \
    __asm__ volatile("csrr %0, " counter "\n .rept 100\n" code "\n .endr\n csrr %1, " counter \
                     : "=&r"(before_), "=&r"(after_)::"t0");                                  \
    after_ - before_ - 1; /* without the one that reads */                                    \
  })
#define SHOW(kind, code) \
  printf("%s %lu %lu\n", kind, (unsigned long)COUNT("mcycle", code), (unsigned long)COUNT("minstret", code))

int main(void) {
  SHOW("add", "add t0, t0, t0");
  SHOW("load", "lw t0, 0(sp)");
  SHOW("jump", "j 1f\n 1:");
  SHOW("multiply", "mul t0, t0, t0");
  SHOW("divide", "divu t0, t0, sp");
  return 0;
}
