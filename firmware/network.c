// Gets an address, pings its gateway, and talks to a server. Type the server's address and port on the first
// serial port: 192.168.1.20:8000, for example. A server on the host has the host's own address.

#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "ethernet.h"

#define BROADCAST 0xffffffffu
enum { ICMP = 1, TCP = 6, UDP = 17 };
enum { FIN = 1, SYN = 2, RST = 4, PSH = 8, ACK = 16 };
enum { UNREACHABLE = 3 };

static uint8_t frame[1514], *const payload = frame + 34;
static uint8_t own_mac[6], next_mac[6];  // frames go to next_mac
static uint32_t own_address, network_mask, gateway;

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

static void send_frame(uint16_t type, unsigned size) {
  memcpy(frame, next_mac, 6);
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

/// Whether the frame is a packet of the protocol for us. As long as we have no address, all packets are.
static int is_packet(int protocol) {
  return get(frame + 12, 2) == 0x0800 && frame[23] == protocol &&
         (!own_address || get(frame + 30, 4) == own_address);
}

/// Waits for a packet of the protocol, and returns the size of its payload. Returns 0 if the network can't
/// deliver what we have sent.
static int receive_packet(int protocol) {
  for (;;) {
    if (!ethernet_receive(frame, sizeof frame)) continue;
    if (is_packet(protocol)) return (int)get(frame + 16, 2) - 20;
    if (is_packet(ICMP) && payload[0] == UNREACHABLE) return 0;
  }
}

/// Asks once a second until there is an answer: a network that has just come up loses frames.
static void ask(void (*question)(void), int (*is_answer)(void)) {
  uint64_t next = 0;
  do {
    if (time_now() >= next) {
      question();
      next = time_now() + CORE_CLOCK;
    }
  } while (!ethernet_receive(frame, sizeof frame) || !is_answer());
}

// DHCP. A message ends with options: for each a code, a length and a value.
enum { MASK = 1, ROUTER = 3, ADDRESS = 50, TYPE = 53, SERVER = 54, WANTED = 55, END = 255 };
enum { DISCOVER = 1, REQUEST = 3 };
static uint8_t* const message = frame + 42;
static uint32_t offered_address, address_server;

static void ask_for_address(void) {
  memset(payload, 0, 300);
  put(payload, 68 << 16 | 67, 4);
  put(payload + 4, 300 << 16, 4);
  put(message, 0x01010600, 4);
  memcpy(message + 28, own_mac, 6);
  put(message + 236, 0x63825363, 4);
  const uint8_t type = offered_address ? REQUEST : DISCOVER;
  const uint8_t options[] = {TYPE, 1, type, WANTED, 2, MASK, ROUTER, ADDRESS, 4};
  memcpy(message + 240, options, sizeof options);
  put(message + 249, offered_address, 4);
  put(message + 253, SERVER << 8 | 4, 2);
  put(message + 255, address_server, 4);
  message[offered_address ? 259 : 247] = END;  // without an offer, the last two options are left out
  send_packet(BROADCAST, UDP, 300);
}

static uint32_t option(int code) {
  const uint8_t* const end = frame + sizeof frame - 6;
  for (const uint8_t* at = message + 240; at < end && *at != END; at += *at ? 2 + at[1] : 1) {
    if (*at == code) return get(at + 2, 4);
  }
  return 0;
}

static int is_offer(void) {
  // Offers to other boards arrive here, too.
  if (!is_packet(UDP) || get(payload + 2, 2) != 68 || memcmp(message + 28, own_mac, 6)) return 0;
  offered_address = get(message + 16, 4);
  address_server = option(SERVER);
  network_mask = option(MASK);
  gateway = option(ROUTER);
  return 1;
}

// ARP
static uint32_t neighbour;

static void ask_for_neighbour(void) {
  uint8_t* request = frame + 14;
  put(request, 0x00010800, 4);
  put(request + 4, 0x06040001, 4);
  memcpy(request + 8, own_mac, 6);
  put(request + 14, own_address, 4);
  memset(request + 18, 0, 6);
  put(request + 24, neighbour, 4);
  send_frame(0x0806, 28);
}

static int is_neighbour(void) { return get(frame + 12, 2) == 0x0806 && get(frame + 28, 4) == neighbour; }

/// Makes frames go to the address, or to the gateway if the address is on another network.
static void address_frames_to(uint32_t address) {
  neighbour = (address ^ own_address) & network_mask ? gateway : address;
  memset(next_mac, 0xff, 6);
  ask(ask_for_neighbour, is_neighbour);
  memcpy(next_mac, frame + 22, 6);
}

static int ping(uint32_t address) {
  address_frames_to(address);
  put(payload, 0x08000000, 4);
  put(payload + 4, 0x00010001, 4);
  put(payload + 2, checksum(payload, 8, 0), 2);
  send_packet(address, ICMP, 8);
  receive_packet(ICMP);
  return payload[0] == 0;
}

static uint32_t sequence, expected, server;
static uint16_t port, own_port;

static void send_segment(int flags, const char* text) {
  const unsigned size = 20 + strlen(text);
  put(payload, (uint32_t)own_port << 16 | port, 4);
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

/// Sends the text to the server, and prints everything that it sends back. Returns 0 if the connection fails.
static int talk(const char* text) {
  address_frames_to(server);
  own_port = (uint16_t)(time_now() | 0x8000);  // the server may still remember that of the last run
  send_segment(SYN, "");
  if (!receive_packet(TCP) || payload[13] & RST) return 0;
  expected = get(payload + 4, 4) + 1;
  send_segment(ACK | PSH, text);
  for (int flags = 0; !(flags & FIN);) {
    const int size = receive_packet(TCP) - 20;
    flags = payload[13];
    if (size < 0 || flags & RST) return 0;
    if (get(payload + 4, 4) != expected) continue;
    printf("%.*s", size, payload + 20);
    expected += size + (flags & FIN);
    if (size || (flags & FIN)) send_segment(flags & FIN ? ACK | FIN : ACK, "");
  }
  return 1;
}

int main(void) {
  UART_CONTROL(UART(0)) = UART_ENABLE;
  ethernet_start(own_mac, 0);
  memset(next_mac, 0xff, 6);
  ask(ask_for_address, is_offer);
  ask(ask_for_address, is_offer);
  own_address = offered_address;
  printf("My address is %lu.%lu.%lu.%lu\n", own_address >> 24, own_address >> 16 & 255,
         own_address >> 8 & 255, own_address & 255);
  printf("The gateway %s\n", ping(gateway) ? "answers" : "is silent");
  puts("The first serial port waits for the address and port of a server");
  for (char typed; (typed = uart_get(UART(0))) >= '.';) {
    uart_put(UART(0), typed);
    if (typed >= '0' && typed <= '9') {
      port = (uint16_t)(10 * port + typed - '0');
    } else {  // the number before this was a part of the address
      server = server << 8 | port;
      port = 0;
    }
  }
  if (talk("Hello, server\n")) return 0;
  puts("The server can't be reached, or has broken off the connection");
  return 1;
}
