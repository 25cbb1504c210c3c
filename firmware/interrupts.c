// Sends a text from the interrupt handler of the serial port, and sleeps in between.

#include <stdio.h>
#include <stdlib.h>

#include "board.h"

static const char text[] = "Sent by interrupts\r\n";
static volatile uint32_t sent;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  const uint32_t source = INTERRUPT_CLAIM;
  if (source != UART_TRANSMIT_LINE(0) + 1) _Exit(1);
  UART_INTERRUPT(UART(0)) = 1;
  if (text[++sent]) UART_DATA(UART(0)) = (uint8_t)text[sent];
  INTERRUPT_CLAIM = source;
}

int main(void) {
  enable_interrupt(UART_TRANSMIT_LINE(0));
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  UART_CONTROL(UART(0)) = UART_ENABLE | UART_TRANSMIT_INTERRUPT;
  UART_DATA(UART(0)) = (uint8_t)text[0];
  SLEEP_UNTIL(!text[sent]);
  printf("%lu interrupts\n", (unsigned long)sent);
  return 0;
}
