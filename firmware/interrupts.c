// Sends a text from the interrupt handler of the serial port, and sleeps in between.

#include <stdio.h>

#include "board.h"

static const char* volatile rest = "Sent by interrupts\r\n";
static volatile int interrupts;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  const uint32_t source = INTERRUPT_CLAIM;
  if (source != UART_TRANSMIT_LINE(0) + 1) _Exit(1);
  UART_INTERRUPT(UART(0)) = 1;
  if (*rest) UART_DATA(UART(0)) = *rest++;
  ++interrupts;
  INTERRUPT_CLAIM = source;
}

int main(void) {
  enable_interrupt(UART_TRANSMIT_LINE(0));
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  UART_CONTROL(UART(0)) = UART_ENABLE | UART_TRANSMIT_INTERRUPT;
  UART_DATA(UART(0)) = *rest++;
  SLEEP_UNTIL(interrupts >= 20);
  printf("%d interrupts\n", interrupts);
  return 0;
}
