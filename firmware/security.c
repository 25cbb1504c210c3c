// Reaches the first serial port through its non-secure address: in vain after a reset, and with success once the
// protection controller lets non-secure accesses through.

#include <stdio.h>

#include "board.h"

int main(void) {
  const uint32_t secure = UART(0), nonSecure = secure - 0x10000000;
  UART_DIVIDER(secure) = 20;
  UART_DIVIDER(nonSecure) = 30;
  const uint32_t before = UART_DIVIDER(secure);
  NON_SECURE_PERIPHERALS(1) |= UART0_PERIPHERAL;
  UART_DIVIDER(nonSecure) = 40;
  const uint32_t after = UART_DIVIDER(nonSecure);
  NON_SECURE_PERIPHERALS(1) &= ~UART0_PERIPHERAL;
  const uint32_t again = UART_DIVIDER(secure);
  printf("%lu, %lu, %lu\n", (unsigned long)before, (unsigned long)after, (unsigned long)again);
  return before == 20 && after == 40 && again == 40 ? 0 : 1;
}
