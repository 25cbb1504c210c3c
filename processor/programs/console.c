// Sends its input back up to the end, and then what isn't text.
#include <stdio.h>

int main(void) {
  printf("> ");
  for (int character; (character = getchar()) != EOF;) putchar(character);
  fwrite("a\0b", 1, 3, stdout);
  return 0;
}
