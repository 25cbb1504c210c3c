#include <stdio.h>

#include "board.h"
#include "workloads.h"

int main(void) {
  UART_CONTROL(UART(0)) = UART_ENABLE;
  printf("%lu\n", (unsigned long)arithmetic());
  return 0;
}
