// Runs code at full speed from a page that secure and non-secure software share, while the block with the
// code changes its owner and its contents.
#include <string.h>

#include "board.h"

#define PAGE 0x4000u
#define REFUSED (-1)

static uint32_t* const secure = (uint32_t*)(BOARD_MEMORY + PAGE);
static uint32_t* const nonSecure = (uint32_t*)(BOARD_MEMORY - 0x10000000 + PAGE);

/// Makes a function that traps return REFUSED.
__attribute__((naked, aligned(4))) void trap(void) { __asm__("li a0, -1\ncsrw mepc, ra\nmret"); }

static void write_code(uint32_t* to, uint32_t answer) {
  // a1 = 1 << 23; do --a1; while (a1); return answer;
  const uint32_t code[] = {0x008005b7, 0xfff58593, 0xfe059ee3, 0x00000513 | answer << 20, 0x00008067};
  memcpy(to, code, sizeof code);
  __asm__ volatile("fence.i" ::: "memory");
}

static int run(const uint32_t* code) { return ((int (*)(void))code)(); }

static void make_non_secure(uint32_t blocks) {
  MEMORY_BLOCK_INDEX = PAGE / 256 / 32;
  MEMORY_BLOCKS = blocks;
}

int main(void) {
  write_code(secure, 5);
  make_non_secure(2);  // the next block
  if (run(secure) != 5 || run(nonSecure) != REFUSED) return 1;
  write_code(secure, 6);
  if (run(secure) != 6) return 2;
  make_non_secure(3);
  if (run(secure) != REFUSED || run(nonSecure) != 6) return 3;
  write_code(nonSecure, 7);
  if (run(nonSecure) != 7) return 4;
  make_non_secure(2);
  if (run(secure) != 7 || run(nonSecure) != REFUSED) return 5;
  return 0;
}
