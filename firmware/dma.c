// A DMA controller copies memory and interrupts at the end. Once it is no longer trusted, the board
// keeps it away from secure memory.

#include <stdio.h>
#include <string.h>

#include "board.h"

#define CONTROLLER 0  // or 1: the other two are never secure
#define DMA (0x50110000u + 0x1000u * CONTROLLER)
#define DMA_INTERRUPT_CLEAR REGISTER(DMA + 0x008)
#define DMA_ERROR_STATUS REGISTER(DMA + 0x00c)
#define DMA_ERROR_CLEAR REGISTER(DMA + 0x010)
#define DMA_CONFIGURATION REGISTER(DMA + 0x030)
#define CHANNEL_SOURCE REGISTER(DMA + 0x100)
#define CHANNEL_DESTINATION REGISTER(DMA + 0x104)
#define CHANNEL_NEXT_ITEM REGISTER(DMA + 0x108)
#define CHANNEL_CONTROL REGISTER(DMA + 0x10c)
#define CHANNEL_CONFIGURATION REGISTER(DMA + 0x110)

// Up to 4095 words in bursts of 4. Both addresses are incremented, and an interrupt comes at the end.
#define COPY_WORDS(count) ((count) | 1u << 12 | 1u << 15 | 2u << 18 | 2u << 21 | 3u << 26 | 1u << 31)
#define ENABLE_WITH_INTERRUPTS (1u | 1u << 14 | 1u << 15)

#define NON_SECURE_MASTERS REGISTER(0x500800d0)
#define DMA_MASTER (1u << (16 + CONTROLLER))

#define WORDS 1024
_Static_assert(WORDS <= 4095, "more need several transfers");
static uint32_t* const source = (uint32_t*)BOARD_MEMORY;
static uint32_t* const destination = (uint32_t*)(BOARD_MEMORY + 0x10000);
static volatile int interrupts, errors;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  const uint32_t interrupt = INTERRUPT_CLAIM;
  ++interrupts;
  errors += DMA_ERROR_STATUS != 0;
  DMA_INTERRUPT_CLEAR = DMA_ERROR_CLEAR = 0xff;
  INTERRUPT_CLAIM = interrupt;
}

static void copy(void) {
  const int before = interrupts;
  memset(destination, 0, 4 * WORDS);
  CHANNEL_SOURCE = (uint32_t)source;
  CHANNEL_DESTINATION = (uint32_t)destination;
  CHANNEL_NEXT_ITEM = 0;
  CHANNEL_CONTROL = COPY_WORDS(WORDS);
  CHANNEL_CONFIGURATION = ENABLE_WITH_INTERRUPTS;
  SLEEP_UNTIL(interrupts != before);
  printf("%s, interrupts: %d, errors: %d\n", memcmp(source, destination, 4 * WORDS) ? "Different" : "Equal",
         interrupts, errors);
}

int main(void) {
  for (uint32_t i = 0; i < WORDS; ++i) source[i] = 0x9e3779b9 * (i + 1);
  enable_interrupt(DMA_LINE(CONTROLLER));
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  DMA_CONFIGURATION = 1;
  copy();
  NON_SECURE_MASTERS |= DMA_MASTER;
  copy();
  return 0;
}
