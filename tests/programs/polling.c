// Polls whether the serial port can take a character, as programs do when they print.

#include <stdio.h>

#include "board.h"
#include "workloads.h"

int main(void) {
  UART_CONTROL(UART(0)) = UART_ENABLE;
  uint32_t sum = 0;
  for (int i = 0; i < polling_rounds; ++i) sum += UART_STATE(UART(0));
  printf("%lu\n", (unsigned long)sum);
  return 0;
}
