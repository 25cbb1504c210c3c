// Greets on the first serial port, then echoes what is typed there.

#include "board.h"

int main(void) {
  const uint32_t uart = UART(0);
  UART_CONTROL(uart) = UART_ENABLE;
  uart_print(uart, "Hello from the board. What its serial port hears comes back.\r\n");
  while (1) {
    const char character = uart_get(uart);
    uart_put(uart, character);
    if (character == '\r') uart_put(uart, '\n');
  }
}
