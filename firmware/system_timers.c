// Waits for the interrupt of a timer on the system counter. Then it lets a watchdog run out, which warns and
// resets the board. The program starts again, sees the reason for the reset, and ends.

#include <stdio.h>

#include "board.h"

#define NUMBER 0  // of the subsystem's timers 0 to 2
#define SYSTEM_TIMER (0x58000000u + 0x1000u * NUMBER)
#define COUNT REGISTER(SYSTEM_TIMER + 0x00)
#define TICKS_LEFT REGISTER(SYSTEM_TIMER + 0x28)  // sets all 64 bits that the count is compared with
#define TIMER_CONTROL REGISTER(SYSTEM_TIMER + 0x2c)
#define SYSTEM_TIMER_LINE (3 + NUMBER)

static volatile int interrupts;
static volatile uint32_t interrupted_at;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  interrupted_at = COUNT;
  const uint32_t source = INTERRUPT_CLAIM;
  TIMER_CONTROL = 0;
  ++interrupts;
  INTERRUPT_CLAIM = source;
}

int main(void) {
  printf("Reset syndrome %lx\n", (unsigned long)RESET_SYNDROME);
  if (RESET_SYNDROME & SECURE_WATCHDOG_RESET) return 0;
  enable_interrupt(SYSTEM_TIMER_LINE);
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  const uint32_t start = COUNT;
  TICKS_LEFT = SYSTEM_CLOCK / 1000;
  TIMER_CONTROL = 1;
  SET_CSR(mstatus, INTERRUPTS_ON);
  SLEEP_UNTIL(interrupts);
  printf("%d interrupt after %lu us\n", interrupts,
         (unsigned long)(interrupted_at - start) / (SYSTEM_CLOCK / 1000000));

  WATCHDOG_OFFSET = SYSTEM_CLOCK / 1000;
  WATCHDOG_CONTROL = 1;
  while (1) wait_for_interrupt();
}
