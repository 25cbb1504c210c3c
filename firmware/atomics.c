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
  const uint32_t there = count(&own), outside = count((uint32_t*)BOARD_MEMORY);
  printf("%lu and %lu\n", (unsigned long)there, (unsigned long)outside);
  return there == 2000 && outside == 2000 ? 0 : 1;
}
