// Prints the results of the mixture for a hundred seeds.

#include <stdio.h>

#include "mixture.h"

int main(void) {
  for (uint32_t seed = 1; seed <= 100; ++seed) printf("%08lx\n", (unsigned long)mixture(seed));
  return 0;
}
