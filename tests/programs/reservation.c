// A DMA controller writes to a word that the program has reserved. The program must not overwrite that.
#include "board.h"

#define DMA(offset) REGISTER(0x50110000u + (offset))
#define COPY_ONE_WORD 0x8c489001u  // as in firmware/dma.c

static uint32_t* const source = (uint32_t*)BOARD_MEMORY;
static uint32_t* const word = (uint32_t*)(BOARD_MEMORY + 0x10000);

static void copy(void) {
  DMA(0x030) = 1;
  DMA(0x100) = (uint32_t)source;
  DMA(0x104) = (uint32_t)word;
  DMA(0x108) = 0;
  DMA(0x10c) = COPY_ONE_WORD;
  DMA(0x110) = 1;
  while (DMA(0x110) & 1) {
  }
}

/// Adds 1 to the word, unless somebody else has written to it.
static int increase(int isDisturbed) {
  uint32_t old, failed;
  __asm__ volatile("lr.w %0, (%1)" : "=r"(old) : "r"(word) : "memory");
  if (isDisturbed) copy();
  __asm__ volatile("sc.w %0, %2, (%1)" : "=r"(failed) : "r"(word), "r"(old + 1) : "memory");
  return !failed;
}

int main(void) {
  *source = 77;
  if (increase(1) || *word != 77) return 1;
  if (!increase(0) || *word != 78) return 2;
  return 0;
}
