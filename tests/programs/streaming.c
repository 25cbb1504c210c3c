// Clears 64 KiB word by word, then reads them.
#include <stdint.h>

#define WORDS ((volatile uint32_t*)0x30200000)  // in memory that the program doesn't use

int main(void) {
  uint32_t sum = 0;
  for (unsigned i = 0; i < 16384; ++i) WORDS[i] = 0;
  for (unsigned i = 0; i < 16384; ++i) sum += WORDS[i];
  return (int)sum;
}
