// Uses variables whose place depends on firmware/support/board.ld.

#include <errno.h>

static volatile char letter = 'a';  // .data ends with an odd number of bytes

int main(void) {
  errno = letter;
  return errno == 'a' ? 0 : 1;
}
