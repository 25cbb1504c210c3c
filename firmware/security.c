// Accesses the first serial port, and then memory, at their non-secure addresses. This has no effect after a
// reset, and works once the protection controllers let non-secure accesses through.

#include <stdio.h>

#include "board.h"

static int share_memory(void) {
  const uint32_t offset = 0x100000, block = offset / 256;
  volatile uint32_t* const secure = &REGISTER(BOARD_MEMORY + offset);
  volatile uint32_t* const nonSecure = &REGISTER(BOARD_MEMORY - 0x10000000 + offset);
  *secure = 50;
  const uint32_t before = *nonSecure;
  MEMORY_BLOCK_INDEX = block / 32;
  MEMORY_BLOCKS = 1u << block % 32;
  const uint32_t shared = *nonSecure, hidden = *secure, neighbour = secure[64] = 70;
  *nonSecure = 60;
  MEMORY_BLOCK_INDEX = block / 32;
  MEMORY_BLOCKS = 0;
  const uint32_t after = *secure;
  printf("%lu, %lu, %lu, %lu\n", (unsigned long)before, (unsigned long)shared, (unsigned long)hidden,
         (unsigned long)after);
  return before == 0 && shared == 50 && hidden == 0 && neighbour == 70 && secure[64] == 70 && after == 60;
}

int main(void) {
  const uint32_t secure = UART(0), nonSecure = secure - 0x10000000, uart0 = 1u << 5;
  UART_DIVIDER(secure) = 20;
  UART_DIVIDER(nonSecure) = 30;
  const uint32_t before = UART_DIVIDER(secure);
  NON_SECURE_PERIPHERALS(SERIAL_DEVICES) |= uart0;
  UART_DIVIDER(nonSecure) = 40;
  const uint32_t after = UART_DIVIDER(nonSecure);
  NON_SECURE_PERIPHERALS(SERIAL_DEVICES) &= ~uart0;
  const uint32_t again = UART_DIVIDER(secure);
  printf("%lu, %lu, %lu\n", (unsigned long)before, (unsigned long)after, (unsigned long)again);
  return before == 20 && after == 40 && again == 40 && share_memory() ? 0 : 1;
}
