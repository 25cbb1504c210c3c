// Uses variables whose place depends on firmware/support/board.ld.

#include <errno.h>
#include <picotls.h>
#include <stdlib.h>
#include <string.h>

#include "board.h"

__attribute__((section("settings"))) static volatile char letter = 'a';  // lies between .data and errno
__attribute__((section(".noinit"))) static volatile int starts[8];

int main(void) {
  errno = letter;
  if (errno != 'a') return 1;
  static uint32_t ofThread[8] = {5};  // an operating system gives each thread an errno of its own
  _init_tls(ofThread);
  _set_tls(ofThread);
  if (errno) return 4;

  const int start = ++starts[7];
  char* volatile heap = malloc(100);
  memset(heap, 0, 100);
  if (starts[7] != start) return 2;
  if (start == 1) reset_board();
  return start == 2 ? 0 : 3;
}
