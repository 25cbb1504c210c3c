// Counts until a script raises an interrupt that no device uses. Then it asks its host for the time and for a
// name, and sleeps until that interrupt comes again.
#include <stdio.h>
#include <time.h>

#include "board.h"

volatile int turns;

int main(void) {
  enable_interrupt(100);
  while (!INTERRUPT_CLAIM) ++turns;
  printf("It is %ld\nName? ", (long)time(0));
  char name[20];
  if (!fgets(name, sizeof name, stdin)) return 1;
  printf("Hello %sGood night", name);
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  wait_for_interrupt();
  return 0;
}
