// Two timers and a serial port interrupt at odd times while a DMA controller works. Prints a number that
// changes if anything happens a cycle earlier or later.

#include <stdio.h>

#include "board.h"

#define SYSTEM_TIMER 0x58000000u
#define SYSTEM_TIMER_LINE 3
#define DMA 0x50110000u

static volatile uint32_t moments;

static void note(uint32_t moment) { moments = (moments ^ moment) * 16777619; }

static void set_system_timer(void) {
  REGISTER(SYSTEM_TIMER + 0x28) = 2000 + moments % 36000;
  REGISTER(SYSTEM_TIMER + 0x2c) = 1;
}

__attribute__((interrupt, aligned(4))) void trap(void) {
  note((uint32_t)time_now());
  if (READ_CSR(mcause) == 0x80000007) {
    set_timer(time_now() + 777 + moments % 5000);
  } else {
    const uint32_t source = INTERRUPT_CLAIM;
    UART_INTERRUPT(UART(0)) = UART_SENT;
    if (source == SYSTEM_TIMER_LINE + 1) set_system_timer();
    INTERRUPT_CLAIM = source;
  }
}

int main(void) {
  enable_interrupt(SYSTEM_TIMER_LINE);
  enable_interrupt(UART_TRANSMIT_LINE(0));
  UART_DIVIDER(UART(0)) = 7;
  UART_CONTROL(UART(0)) = UART_ENABLE | UART_TRANSMIT_INTERRUPT;
  set_timer(time_now() + 1000);
  set_system_timer();
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT | TIMER_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  REGISTER(DMA + 0x030) = 1;
  for (int round = 0; round < 400; ++round) {
    REGISTER(DMA + 0x100) = BOARD_MEMORY;
    REGISTER(DMA + 0x104) = BOARD_MEMORY + 0x1000;
    REGISTER(DMA + 0x10c) = 500 | 2u << 18 | 2u << 21 | 3u << 26;  // words
    REGISTER(DMA + 0x110) = 1;
    while (REGISTER(DMA + 0x110) & 1) {
    }
    note((uint32_t)time_now());
    UART_DATA(UART(0)) = 0;
    for (volatile int pause = 20 * round; pause; --pause) {
    }
  }
  CLEAR_CSR(mstatus, INTERRUPTS_ON);
  printf("%lx\n", (unsigned long)moments);
}
