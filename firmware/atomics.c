// Counts with atomic operations, in the processor's own memory and in that of the board.

#include <stdio.h>

#include "board.h"

static uint32_t count(uint32_t* counter) {
  *counter = 0;
  for (int i = 0; i < 1000; ++i) {
    __atomic_fetch_add(counter, 1, __ATOMIC_SEQ_CST);
    uint32_t old = *counter;
    while (!__atomic_compare_exchange_n(counter, &old, old + 1, 1, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST)) {
    }
  }
  return *counter;
}

int main(void) {
  static uint32_t own;
  const uint32_t in_own_memory = count(&own), in_board_memory = count((uint32_t*)BOARD_MEMORY);
  printf("%lu and %lu\n", (unsigned long)in_own_memory, (unsigned long)in_board_memory);
  return in_own_memory == 2000 && in_board_memory == 2000 ? 0 : 1;
}
