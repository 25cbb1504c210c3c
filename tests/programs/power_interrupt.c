// The power unit switches the sleeping processor off, and reports this with an interrupt, which starts the
// program again.

#include <stdio.h>

#include "board.h"

#define CORE_POWER(offset) REGISTER(0x58023000 + (offset))
#define CORE_POWER_LINE 16
#define RETAINED REGISTER(0x5802110c)

int main(void) {
  if (RETAINED++) {
    printf("Started again\n");
    return 0;
  }
  CORE_POWER(0x34) = 0;      // reports each change of the power mode
  CORE_POWER(0x00) = 0x100;  // off during sleep
  CORE_POWER(0x3c) = 0xff;   // clears the report of this one
  enable_interrupt(CORE_POWER_LINE);
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  wait_for_interrupt();
  return 1;
}
