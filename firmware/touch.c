// Draws on the display where somebody touches it, until the first button is pressed.

#include "board.h"

// The touch screen's controller is connected by two wires. Writing a 1 for a wire sets it in the first
// register, and clears it in the second one. Reading the first register shows both wires.
#define WIRES ((volatile uint32_t*)0x50207000)
enum { SET, CLEAR };
enum { CLOCK = 1, DATA = 2 };

static void start(void) {
  WIRES[SET] = DATA;
  WIRES[SET] = CLOCK;
  WIRES[CLEAR] = DATA;
  WIRES[CLEAR] = CLOCK;
}

// Sends a byte and returns the one that arrives at the same time. The ninth clock acknowledges it.
static int exchange(int byte) {
  int answer = 0;
  for (int bit = 7; bit >= 0; --bit) {
    WIRES[byte >> bit & 1 ? SET : CLEAR] = DATA;
    WIRES[SET] = CLOCK;
    answer = answer << 1 | (WIRES[SET] & DATA) / DATA;
    WIRES[CLEAR] = CLOCK;
  }
  WIRES[CLEAR] = DATA;
  WIRES[SET] = CLOCK;
  WIRES[CLEAR] = CLOCK;
  return answer;
}

static int read_touch(int number) {
  start();
  exchange(0x82);  // the controller's address, for writing
  exchange(number);
  start();
  exchange(0x83);  // and for reading
  const int high = exchange(0xff);
  return high << 8 | exchange(0xff);
}

// Sends a byte to the display: the number of a register if `what` is 0x70, or a value for that register if it
// is 0x72.
static void send_to_display(uint32_t what, uint32_t value) {
  DISPLAY_LINES = DISPLAY_SELECTED;
  DISPLAY_DATA = what;
  DISPLAY_DATA = 0;
  DISPLAY_DATA = value;
  DISPLAY_LINES = DISPLAY_DESELECTED;
}

// Fills a rectangle with a colour. Registers 2 to 7 take its first column, its last column and its first row,
// each with the high byte first. Pixels go to register 0x22 and fill row after row. Whatever is beyond the
// display is cut off.
static void fill(uint32_t x, uint32_t y, uint32_t width, uint32_t height, uint32_t colour) {
  if (width > 320 - x) width = 320 - x;
  if (height > 240 - y) height = 240 - y;
  const uint32_t last = x + width - 1, window[] = {x >> 8, x, last >> 8, last, y >> 8, y};
  for (uint32_t i = 0; i < 6; ++i) {
    send_to_display(0x70, 2 + i);
    send_to_display(0x72, window[i] & 0xff);
  }
  send_to_display(0x70, 0x22);
  DISPLAY_LINES = DISPLAY_SELECTED;
  DISPLAY_DATA = 0x72;
  for (uint32_t i = 0; i < width * height; ++i) {
    DISPLAY_DATA = colour >> 8;
    DISPLAY_DATA = colour & 0xff;
  }
  DISPLAY_LINES = DISPLAY_DESELECTED;
}

int main(void) {
  fill(0, 0, 320, 240, 0xffff);
  SET_CSR(mie, TIMER_INTERRUPT_BIT);
  while (!(USER_BUTTONS & 1)) {
    // The controller measures in units of its own, from the right and from ten lines above the picture.
    const int x = (3740 - read_touch(0x4f)) / 11, y = (read_touch(0x4d) - 300) / 15 - 10;
    const int is_pressed = read_touch(0x51) != 0;
    if (is_pressed && y >= 0) fill(x & ~3, y & ~3, 4, 4, 0x001f);
    set_timer(time_now() + CORE_CLOCK / 100);
    wait_for_interrupt();
  }
  return 0;
}
