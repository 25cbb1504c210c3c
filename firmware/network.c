// Gets an address, pings its gateway, and talks to the server whose address and port somebody types on the
// first serial port: 192.168.1.20:8000, for example. The host itself answers at its own address.

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "ethernet.h"

#define BROADCAST 0xffffffffu
enum { ICMP = 1, TCP = 6, UDP = 17 };
enum { FIN = 1, SYN = 2, RST = 4, PSH = 8, ACK = 16 };

static uint8_t frame[1514], *const payload = frame + 34;
static uint8_t own_mac[6];
static uint32_t own_address, gateway;

static void put(uint8_t* at, uint32_t value, int size) {
  while (size--) *at++ = (uint8_t)(value >> 8 * size);
}
static uint32_t get(const uint8_t* at, int size) {
  uint32_t value = 0;
  while (size--) value = value << 8 | *at++;
  return value;
}
static uint16_t checksum(const uint8_t* data, unsigned size, uint32_t sum) {
  for (unsigned i = 0; i < size; ++i) sum += i & 1 ? data[i] : data[i] << 8;
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return (uint16_t)~sum;
}

/// Everybody answers to the broadcast address, so this program needn't ask for others.
static void send_frame(uint16_t type, unsigned size) {
  memset(frame, 0xff, 6);
  memcpy(frame + 6, own_mac, 6);
  put(frame + 12, type, 2);
  ethernet_send(frame, 14 + size);
}

/// Sends `size` bytes of `payload`.
static void send_packet(uint32_t destination, int protocol, unsigned size) {
  uint8_t* header = frame + 14;
  put(header, 0x45000000u | (20 + size), 4);
  put(header + 4, 0, 4);
  put(header + 8, 64 << 24 | protocol << 16, 4);
  put(header + 12, own_address, 4);
  put(header + 16, destination, 4);
  put(header + 10, checksum(header, 20, 0), 2);
  send_frame(0x0800, 20 + size);
}

/// Waits for a packet of the protocol, and returns the size of its payload.
static unsigned receive_packet(int protocol) {
  while (1) {
    if (ethernet_receive(frame, sizeof frame) && get(frame + 12, 2) == 0x0800 && frame[23] == protocol) {
      return get(frame + 16, 2) - 20;
    }
  }
}

static void ask_for_address(int type) {
  memset(payload, 0, 300);
  put(payload, 68 << 16 | 67, 4);
  put(payload + 4, 300 << 16, 4);
  uint8_t* message = payload + 8;
  put(message, 0x01010600, 4);
  memcpy(message + 28, own_mac, 6);
  put(message + 236, 0x63825363, 4);
  const uint8_t options[] = {53, 1, (uint8_t)type, 55, 1, 3, 50, 4};
  memcpy(message + 240, options, sizeof options);
  put(message + 248, own_address, 4);
  message[252] = 255;
  const uint32_t wanted = own_address;
  own_address = 0;
  send_packet(BROADCAST, UDP, 300);
  own_address = wanted;
  receive_packet(UDP);
  own_address = get(payload + 8 + 16, 4);
  gateway = get(payload + 8 + 20, 4);
}

static void introduce(void) {
  uint8_t* request = frame + 14;
  put(request, 0x00010800, 4);
  put(request + 4, 0x06040001, 4);
  memcpy(request + 8, own_mac, 6);
  put(request + 14, own_address, 4);
  memset(request + 18, 0, 6);
  put(request + 24, gateway, 4);
  send_frame(0x0806, 28);
}

static int ping(uint32_t address) {
  put(payload, 0x08000000, 4);
  put(payload + 4, 0x00010001, 4);
  put(payload + 2, checksum(payload, 8, 0), 2);
  send_packet(address, ICMP, 8);
  receive_packet(ICMP);
  return payload[0] == 0;
}

static uint32_t sequence, expected, server;
static uint16_t port;

static void send_segment(int flags, const char* text) {
  const unsigned size = 20 + strlen(text);
  put(payload, 4000u << 16 | port, 4);
  put(payload + 4, sequence, 4);
  put(payload + 8, expected, 4);
  put(payload + 12, 0x50000000u | flags << 16 | 1460, 4);
  put(payload + 16, 0, 4);
  memcpy(payload + 20, text, size - 20);
  const uint32_t ends = (own_address >> 16) + (own_address & 0xffff) + (server >> 16) + (server & 0xffff);
  put(payload + 16, checksum(payload, size, ends + TCP + size), 2);
  send_packet(server, TCP, size);
  sequence += size - 20 + (flags & (SYN | FIN) ? 1 : 0);
}

/// Prints what the server sends, up to its end.
static int talk(const char* text) {
  send_segment(SYN, "");
  receive_packet(TCP);
  if (payload[13] & RST) return 0;
  expected = get(payload + 4, 4) + 1;
  send_segment(ACK | PSH, text);
  for (int flags = 0; !(flags & FIN);) {
    const unsigned size = receive_packet(TCP) - 20;
    flags = payload[13];
    if (flags & RST) return 0;
    if (get(payload + 4, 4) != expected) continue;
    printf("%.*s", (int)size, payload + 20);
    expected += size + (flags & FIN);
    if (size || (flags & FIN)) send_segment(flags & FIN ? ACK | FIN : ACK, "");
  }
  return 1;
}

int main(void) {
  UART_CONTROL(UART(0)) = UART_ENABLE;
  ethernet_start(own_mac, 0);
  ask_for_address(1);
  ask_for_address(3);
  printf("My address is %lu.%lu.%lu.%lu\n", own_address >> 24, own_address >> 16 & 255,
         own_address >> 8 & 255, own_address & 255);
  introduce();
  printf("The gateway %s\n", ping(gateway) ? "answers" : "is silent");
  puts("The first serial port waits for the address and port of a server");
  for (char typed; (typed = uart_get(UART(0))) >= '.';) {
    uart_put(UART(0), typed);
    if (typed >= '0' && typed <= '9') {
      port = (uint16_t)(10 * port + typed - '0');
    } else {  // what came before was a part of the address
      server = server << 8 | port;
      port = 0;
    }
  }
  if (talk("Hello, server\n")) return 0;
  puts("The connection was refused or broken off");
  return 1;
}
