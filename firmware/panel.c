// Uses the board's window: text and colours on its screen, and LEDs that follow the switches until somebody presses
// a button.

#include "board.h"

static void print(const char *text) {
  while (*text) SCREEN_TEXT = (uint32_t)*text++;
}

int main(void) {
  print("Hello from the board.\n\nThe switches above this text light the LEDs beside them.\n");
  print("PB0 or the key 0 ends the program.\n");
  for (uint32_t y = 0; y < 128; ++y) {
    for (uint32_t x = 0; x < 512; ++x) SCREEN_PIXEL(x, y) = (x / 32) << 8 | (y / 8) << 4 | (15 - x / 32);
  }

  // The processor's timer wakes it a hundred times a second. There is no handler, so it stays masked in mstatus.
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  while (!(USER_BUTTONS & 1)) {
    PANEL_LEDS = PANEL_SWITCHES;
    USER_LEDS = (uint32_t)(time_now() / (CORE_CLOCK / 2)) & 3;
    set_timer(time_now() + CORE_CLOCK / 100);
    wait_for_interrupt();
  }
  return 0;
}
