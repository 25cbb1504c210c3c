// Prints a file that only a debugger can provide, and fails to open one for writing.
#include <stdio.h>

int main(void) {
  FILE* file = fopen("list.txt", "r");
  if (!file) return 1;
  for (char line[80]; fgets(line, sizeof line, file);) printf("> %s", line);
  fclose(file);
  return fopen("list.txt", "w") ? 2 : 0;
}
