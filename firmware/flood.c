// Waits for a key on the first serial port, then prints twenty thousand numbered lines.

#include "board.h"

int main(void) {
  const uint32_t uart = UART(0);
  UART_CONTROL(uart) = UART_ENABLE;
  uart_get(uart);
  char line[] = "000000000\n";
  for (int i = 0; i < 20000; ++i) {
    uart_print(uart, line);
    for (char* digit = line + 8; ++*digit > '9'; --digit) *digit = '0';
  }
  while (UART_STATE(uart) & UART_SENDING) {  // until the last character has been sent
  }
  return 0;
}
