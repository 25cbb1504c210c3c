// Prints on the host's standard output, and ends with an exit code.

#include <stdio.h>

int main(void) {
  printf("Hello, world\n");
  return 3;
}
