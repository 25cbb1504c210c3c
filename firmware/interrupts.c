// Sends a text from the interrupt handler of the serial port, and sleeps in between.

#include <assert.h>
#include <stdio.h>

#include "board.h"

#define PORT 0  // the first of three

static const char text[] = "Sent by interrupts\r\n";
static volatile uint32_t sent;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  const uint32_t source = INTERRUPT_CLAIM;
  assert(source == UART_TRANSMIT_LINE(PORT) + 1);
  UART_INTERRUPT(UART(PORT)) = UART_SENT;
  if (text[++sent]) UART_DATA(UART(PORT)) = (uint8_t)text[sent];
  INTERRUPT_CLAIM = source;
}

int main(void) {
  enable_interrupt(UART_TRANSMIT_LINE(PORT));
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  UART_CONTROL(UART(PORT)) = UART_ENABLE | UART_TRANSMIT_INTERRUPT;
  UART_DATA(UART(PORT)) = (uint8_t)text[0];
  SLEEP_UNTIL(!text[sent]);
  printf("%lu interrupts\n", (unsigned long)sent);
  return 0;
}
