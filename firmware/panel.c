// Uses the board's window: text and colours on its screen, a picture on the display, and LEDs that follow the
// switches until somebody presses a button.

#include "board.h"

static void print(const char* text) {
  while (*text) SCREEN_TEXT = (uint32_t)*text++;
}

static void draw_colours(void) {
  for (uint32_t y = 0; y < 128; ++y) {
    for (uint32_t x = 0; x < 512; ++x) SCREEN_PIXEL(x, y) = (x / 32) << 8 | (y / 8) << 4 | (15 - x / 32);
  }
}

// After this, the display takes all data as pixels, row by row, until it is deselected.
static void begin_picture(void) {
  DISPLAY_LINES = DISPLAY_SELECTED;
  DISPLAY_DATA = 0x70;  // a register's number follows
  DISPLAY_DATA = 0;
  DISPLAY_DATA = 0x22;
  DISPLAY_LINES = DISPLAY_DESELECTED;
  DISPLAY_LINES = DISPLAY_SELECTED;
  DISPLAY_DATA = 0x72;  // data follows
}

// How many steps z * z + c stays near zero. The numbers have 12 fractional bits.
static uint32_t steps_to_escape(int32_t real, int32_t imaginary) {
  int32_t x = 0, y = 0;
  uint32_t steps = 0;
  for (; steps < 31 && x * x + y * y < 4 << 24; ++steps) {
    const int32_t next = ((x * x - y * y) >> 12) + real;
    y = (x * y >> 11) + imaginary;
    x = next;
  }
  return steps;
}

static void draw_picture(void) {
  begin_picture();
  for (int32_t y = 0; y < 240; ++y) {
    for (int32_t x = 0; x < 320; ++x) {
      const uint32_t steps = steps_to_escape((x - 220) * 40, (y - 120) * 40);
      const uint32_t colour = steps == 31 ? 0 : steps << 11 | steps * steps / 16 << 5 | (31 - steps);
      DISPLAY_DATA = colour >> 8;
      DISPLAY_DATA = colour & 0xff;
    }
  }
  DISPLAY_LINES = DISPLAY_DESELECTED;
}

int main(void) {
  print("Hello from the board.\n\nThe switches above this text light the LEDs beside them.\n");
  print("PB0 or the key 0 ends the program.\n");
  draw_colours();
  draw_picture();

  // The processor's timer wakes it a hundred times a second. There is no handler, so it stays masked in
  // mstatus.
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  while (!(USER_BUTTONS & 1)) {
    PANEL_LEDS = PANEL_SWITCHES;
    USER_LEDS = (uint32_t)(time_now() / (CORE_CLOCK / 2)) & 3;
    set_timer(time_now() + CORE_CLOCK / 100);
    wait_for_interrupt();
  }
  return 0;
}
