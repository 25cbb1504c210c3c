// Prints on the host's standard output and hands it an exit code.

#include <stdio.h>

int main(void) {
  printf("Hello, world\n");
  return 3;
}
