// Checks that the board's clocks and timers agree with the processor's own clock, however short the time is.
// Prints the differences, and ends with their number.

#include <stdio.h>
#include <sys/time.h>

#include "board.h"

#define SYSTEM_TIMER 0x58000000u
#define SYSTEM_COUNT REGISTER(0x58101000)  // counts four for each cycle of the processor
#define BOARD_COUNT REGISTER(0x50302018)
#define SYSTEM_TIMER_LINE 3

static volatile uint64_t interrupted_at;
static int faults;

__attribute__((interrupt, aligned(4))) void trap(void) {
  const uint32_t source = INTERRUPT_CLAIM;
  interrupted_at = time_now();
  REGISTER(SYSTEM_TIMER + 0x2c) = 0;
  INTERRUPT_CLAIM = source;
}

static void expect(const char* what, uint32_t measured, uint32_t cycles) {
  if (measured + 1 >= cycles && measured <= cycles + 60) return;
  printf("%s: %lu cycles instead of %lu\n", what, (unsigned long)measured, (unsigned long)cycles);
  ++faults;
}

int main(void) {
  enable_interrupt(SYSTEM_TIMER_LINE);
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  for (uint32_t cycles = 50; cycles < 20000; cycles += cycles / 3) {
    const uint32_t system = SYSTEM_COUNT, board = BOARD_COUNT;
    const uint64_t start = time_now();
    while (time_now() - start < cycles) {
    }
    const uint32_t board_counted = BOARD_COUNT - board, system_counted = SYSTEM_COUNT - system;
    expect("The board's counter", board_counted, cycles);
    expect("The system's counter", system_counted / 4, cycles);

    interrupted_at = 0;
    const uint64_t set = time_now();
    REGISTER(SYSTEM_TIMER + 0x28) = 4 * cycles;
    REGISTER(SYSTEM_TIMER + 0x2c) = 1;
    while (!interrupted_at) {
    }
    expect("A timer", interrupted_at - set, cycles);
  }

  // A sleep of half a day must end, too.
  CLEAR_CSR(mstatus, INTERRUPTS_ON);
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  const uint64_t wake_up = time_now() + (1ull << 40);
  set_timer(wake_up);
  wait_for_interrupt();
  expect("A long sleep", time_now() - wake_up, 0);

  // An interrupt that doesn't end a sleep doesn't prolong it, either, wherever in a cycle it comes.
  CLEAR_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  uint32_t undisturbed = 0;
  for (uint32_t part = 0; part < 4; ++part) {
    REGISTER(SYSTEM_TIMER + 0x28) = 4 * 500 + part;
    REGISTER(SYSTEM_TIMER + 0x2c) = 1;
    const uint64_t end = time_now() + 1000;
    set_timer(end);
    wait_for_interrupt();
    const uint32_t late = time_now() - end;
    REGISTER(SYSTEM_TIMER + 0x2c) = 0;
    if (part == 0) undisturbed = late;
    if (late == undisturbed) continue;
    printf("A disturbed sleep ended %lu cycles late, not %lu\n", late, undisturbed);
    ++faults;
  }

  struct timeval now;
  gettimeofday(&now, NULL);
  expect("gettimeofday(), in ms", now.tv_sec * 1000 + now.tv_usec / 1000, time_now() / (CORE_CLOCK / 1000));
  return faults;
}
