// Puts its trap handler where there is no memory, and traps. The watchdog then resets the board.
#include <stdio.h>

#include "board.h"

#define SLOW_WATCHDOG_LOAD REGISTER(0x5802e000)
#define SLOW_WATCHDOG_CONTROL REGISTER(0x5802e008)

int main(void) {
  if (RESET_SYNDROME & ~1u) {
    printf("Started again\n");
    return 0;
  }
  SLOW_WATCHDOG_LOAD = 32;
  SLOW_WATCHDOG_CONTROL = 3;
  WRITE_CSR(mtvec, 0x70000000);
  REGISTER(0x70000000) = 1;
}
