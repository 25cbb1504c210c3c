// Prints a greeting on the first serial port, then echoes whatever is typed there. The processor sleeps in
// between.

#include "board.h"

#define PORT 0  // the first of three

volatile uint32_t characters;  // read from outside, for example by tests

int main(void) {
  const uint32_t uart = UART(PORT);
  UART_CONTROL(uart) = UART_ENABLE | UART_RECEIVE_INTERRUPT;
  uart_print(uart, "Hello from the board. Whatever you type comes back.\r\n");

  // An interrupt wakes the processor. There is no handler for it, so it stays masked in mstatus.
  enable_interrupt(UART_RECEIVE_LINE(PORT));
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  while (1) {
    wait_for_interrupt();
    const uint32_t source = INTERRUPT_CLAIM;
    UART_INTERRUPT(uart) = UART_RECEIVED;
    while (UART_STATE(uart) & UART_RECEIVED) {
      const char character = uart_get(uart);
      ++characters;
      uart_put(uart, character);
      if (character == '\r') uart_put(uart, '\n');
    }
    INTERRUPT_CLAIM = source;
  }
}
