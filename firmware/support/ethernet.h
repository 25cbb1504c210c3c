// A small driver that sends and receives frames through the board's Ethernet controller, a LAN91C111. Switch
// the controller on with -C zep_kalu2_board.smsc_91c111.enabled=1. Otherwise, its registers read as zero, and
// frames seem to arrive without end. Programs can check this: the upper byte of ETHERNET_BANK is 0x33 if the
// controller is on.
// The driver gets all frames of the network. A real controller drops multicast frames unless its receive
// control or its table of groups admits them.
#pragma once

#include <stdint.h>

#include "board.h"

#define ETHERNET 0x52000000u
#define ETHERNET_LINE 48
#define ETHERNET_HALF(offset) (*(volatile uint16_t*)(ETHERNET + (offset)))
#define ETHERNET_BYTE(offset) (*(volatile uint8_t*)(ETHERNET + (offset)))

// The registers of the controller's banks. Select the bank first.
#define ETHERNET_BANK ETHERNET_HALF(14)
#define ETHERNET_TRANSMIT_CONTROL ETHERNET_HALF(0)  // bank 0
#define ETHERNET_RECEIVE_CONTROL ETHERNET_HALF(4)   // bank 0
#define ETHERNET_ADDRESS ETHERNET_BYTE(4)           // bank 1, six bytes
#define ETHERNET_CONTROL ETHERNET_HALF(12)          // bank 1
#define ETHERNET_COMMAND ETHERNET_HALF(0)           // bank 2, like all that follow
#define ETHERNET_PACKET ETHERNET_BYTE(2)
#define ETHERNET_ALLOCATED ETHERNET_BYTE(3)
#define ETHERNET_RECEIVED ETHERNET_BYTE(5)
#define ETHERNET_POINTER ETHERNET_HALF(6)
#define ETHERNET_DATA ETHERNET_HALF(8)
#define ETHERNET_INTERRUPT_ENABLE ETHERNET_BYTE(13)

// Commands, for the packet memory.
#define ETHERNET_ALLOCATE (1u << 5)
#define ETHERNET_RELEASE_RECEIVED (4u << 5)
#define ETHERNET_SEND (6u << 5)

// In the pointer: the packet is a received one, and the pointer moves on with each access to the data.
#define ETHERNET_POINT_TO_RECEIVED (1u << 15)
#define ETHERNET_ADVANCE (1u << 14)

#define ETHERNET_LOOP (1u << 13)  // in the transmit control: the controller receives what it sends
#define ETHERNET_RECEIVE_INTERRUPT 1u

/// Enables both directions and leaves bank 2 selected. `address` gets the controller's own address.
static inline void ethernet_start(uint8_t address[6], uint16_t transmit_control) {
  ETHERNET_BANK = 1;
  for (int i = 0; i < 6; ++i) address[i] = (&ETHERNET_ADDRESS)[i];
  ETHERNET_CONTROL = ETHERNET_CONTROL | 1u << 11;  // frees the memory of frames that were sent
  ETHERNET_BANK = 0;
  ETHERNET_TRANSMIT_CONTROL = transmit_control | 1;
  ETHERNET_RECEIVE_CONTROL = 1u << 8;
  ETHERNET_BANK = 2;
}

/// Sends a frame of `length` bytes. Returns 0 if the controller has no memory left.
static inline int ethernet_send(const uint8_t* frame, unsigned length) {
  ETHERNET_COMMAND = ETHERNET_ALLOCATE;
  const uint8_t packet = ETHERNET_ALLOCATED;
  if (packet & 0x80) return 0;
  ETHERNET_PACKET = packet;
  ETHERNET_POINTER = ETHERNET_ADVANCE;
  ETHERNET_DATA = 0;
  ETHERNET_DATA = (uint16_t)((length & ~1u) + 6);
  for (unsigned i = 0; i + 1 < length; i += 2) ETHERNET_DATA = (uint16_t)(frame[i] | frame[i + 1] << 8);
  ETHERNET_DATA = length & 1 ? (uint16_t)(frame[length - 1] | 0x2000) : 0;  // the control byte says "odd"
  ETHERNET_COMMAND = ETHERNET_SEND;
  return 1;
}

/// Copies up to `size` bytes of the next received frame, and returns the frame's length; 0 if there is none.
static inline unsigned ethernet_receive(uint8_t* frame, unsigned size) {
  if (ETHERNET_RECEIVED & 0x80) return 0;
  ETHERNET_POINTER = ETHERNET_POINT_TO_RECEIVED | ETHERNET_ADVANCE;
  const unsigned is_odd = ETHERNET_DATA >> 12 & 1;
  const unsigned length = (ETHERNET_DATA & 0x7ffu) - 6 + is_odd;
  for (unsigned i = 0; i < length && i < size; ++i) frame[i] = *(volatile uint8_t*)&ETHERNET_DATA;
  ETHERNET_COMMAND = ETHERNET_RELEASE_RECEIVED;
  return length;
}
