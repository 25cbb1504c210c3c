#include <stdio.h>

#include "workloads.h"

int main(void) {
  printf("%lu\n", (unsigned long)arithmetic());
  return 0;
}
