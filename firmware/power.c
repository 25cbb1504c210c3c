// Sleeps without power. Under this policy, the processor is switched off while it sleeps, and the next
// interrupt starts the program again, with the processor's timer at 0. Memories keep their contents, and so
// does a register that is meant for this.

#include <stdio.h>

#include "board.h"

#define CORE_POWER_POLICY REGISTER(0x58023000)
#define OFF_IN_SLEEP 0x100u
#define RETAINED REGISTER(0x5802110c)  // 16 bits

int main(void) {
  const uint32_t starts = RETAINED + 1;
  printf("Start %lu\n", (unsigned long)starts);
  if (starts == 3) return 0;
  RETAINED = starts;
  CORE_POWER_POLICY = OFF_IN_SLEEP;
  set_timer(time_now() + CORE_CLOCK / 1000);
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  wait_for_interrupt();
  return 1;  // never reached
}
