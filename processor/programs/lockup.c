// Loses its trap handler and traps. The watchdog starts the board again.
#include <stdio.h>

#include "board.h"

#define RESET_SYNDROME REGISTER(0x58021100)
#define WATCHDOG_LOAD REGISTER(0x5802e000)
#define WATCHDOG_CONTROL REGISTER(0x5802e008)

int main(void) {
  if (RESET_SYNDROME & ~1u) {
    printf("Started again\n");
    return 0;
  }
  WATCHDOG_LOAD = 32;
  WATCHDOG_CONTROL = 3;
  WRITE_CSR(mtvec, 0x70000000);
  REGISTER(0x70000000) = 1;
}
