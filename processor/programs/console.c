// Prints its input, and then a text with a zero byte in it.
#include <semihost.h>
#include <stdio.h>
#include <unistd.h>

int main(void) {
  printf("> ");
  // A read of no characters must leave the rest of the input alone. Some C libraries' own read() takes one.
  for (int character; (character = getchar()) != EOF; sys_semihost_read(STDIN_FILENO, NULL, 0))
    putchar(character);
  return write(STDOUT_FILENO, "a\0b", 3) == 3 ? 0 : 1;
}
