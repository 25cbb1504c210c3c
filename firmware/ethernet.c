// The Ethernet controller sends frames to itself, and raises an interrupt for each one that arrives.

#include <stdio.h>
#include <string.h>

#include "ethernet.h"

static volatile int interrupts;

__attribute__((interrupt, aligned(4))) void trap(void) {
  report_exceptions();
  const uint32_t source = INTERRUPT_CLAIM;
  ETHERNET_INTERRUPT_ENABLE = 0;
  ++interrupts;
  INTERRUPT_CLAIM = source;
}

int main(void) {
  uint8_t sent[1514], received[1514];
  ethernet_start(sent, ETHERNET_LOOP);
  memcpy(sent + 6, sent, 6);
  for (unsigned i = 12; i < sizeof sent; ++i) sent[i] = (uint8_t)i;
  enable_interrupt(ETHERNET_LINE);
  SET_CSR(mie, EXTERNAL_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);

  const unsigned lengths[] = {60, 61, 252, 1513, 1514};
  int intact = 0;
  for (unsigned i = 0; i < sizeof lengths / sizeof *lengths; ++i) {
    ETHERNET_INTERRUPT_ENABLE = ETHERNET_RECEIVE_INTERRUPT;
    ethernet_send(sent, lengths[i]);
    SLEEP_UNTIL(interrupts > (int)i);
    memset(received, 0, sizeof received);
    intact +=
        ethernet_receive(received, sizeof received) == lengths[i] && !memcmp(sent, received, lengths[i]);
  }
  printf("%d frames came back intact, with %d interrupts\n", intact, interrupts);
}
