// Calls a null pointer. Its own handler, of interrupts, leaves that to the one that says so.

#include "board.h"

static void (*volatile nothing)(void);

__attribute__((interrupt, aligned(4))) void trap(void) { report_exceptions(); }

int main(void) { nothing(); }
