// Calls a null pointer. The program's own handler is for interrupts, and leaves exceptions to report_trap().

#include "board.h"

static void (*volatile nothing)(void);

__attribute__((interrupt, aligned(4))) void trap(void) { report_exceptions(); }

int main(void) { nothing(); }
