#include <stdio.h>

#include "workloads.h"

int main(void) {
  printf("%lu\n", (unsigned long)memory());
  return 0;
}
