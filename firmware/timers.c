// Sleeps until the processor's timer wakes it, ten times for a millisecond.

#include <stdio.h>

#include "board.h"

static const uint32_t period = CORE_CLOCK / 1000;
static uint64_t next;
static volatile int wakeUps;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  set_timer(next += period);  // not counted from now, or the handler's delays would add up
  ++wakeUps;
}

int main(void) {
  const uint64_t start = next = time_now();
  set_timer(next += period);
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  SLEEP_UNTIL(wakeUps >= 10);
  const uint32_t passed = (uint32_t)(time_now() - start);
  printf("%d wake-ups in %lu us\n", wakeUps, (unsigned long)(passed / (CORE_CLOCK / 1000000)));
  return passed >= 10 * period && passed < 11 * period ? 0 : 1;
}
