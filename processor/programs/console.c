// Prints its input, and then a text with a zero byte in it.
#include <stdio.h>
#include <unistd.h>

int main(void) {
  printf("> ");
  for (int character; (character = getchar()) != EOF;) putchar(character);
  return write(STDOUT_FILENO, "a\0b", 3) == 3 ? 0 : 1;
}
