// A mixture of all kinds of C arithmetic. The test also runs it on the host, and compares the results.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
#define MIXTURE inline
#else
#define MIXTURE static
#endif

MIXTURE uint32_t next_random(uint32_t* state) {
  *state ^= *state << 13;
  *state ^= *state >> 17;
  *state ^= *state << 5;
  return *state;
}

/// Mostly numbers at the edges of the types.
MIXTURE uint32_t next_operand(uint32_t* state) {
  static const uint32_t edges[] = {0,      1,      2,      0x7f,       0x80,       0xff,
                                   0x7fff, 0x8000, 0xffff, 0x7fffffff, 0x80000000, ~0u};
  const uint32_t random = next_random(state);
  return random & 3 ? edges[(random >> 8) % (sizeof edges / sizeof *edges)] : next_random(state);
}

MIXTURE uint64_t mix64(uint32_t choice, uint64_t a, uint64_t b) {
  const int64_t sa = (int64_t)a, sb = (int64_t)b;
  const int divides = b != 0 && !(b == ~(uint64_t)0 && a == (uint64_t)1 << 63);
  switch (choice % 12) {
    case 0:
      return a + b;
    case 1:
      return a - b;
    case 2:
      return a * b;
    case 3:
      return divides ? a / b : 1;
    case 4:
      return divides ? a % b : 2;
    case 5:
      return divides ? (uint64_t)(sa / sb) : 3;
    case 6:
      return divides ? (uint64_t)(sa % sb) : 4;
    case 7:
      return a << (b & 63);
    case 8:
      return a >> (b & 63);
    case 9:
      return (uint64_t)(sa >> (b & 63));
    case 10:
      return sa < sb;
    default:
      return a < b;
  }
}

MIXTURE uint32_t mix32(uint32_t choice, uint32_t a, uint32_t b) {
  const int32_t sa = (int32_t)a, sb = (int32_t)b;
  const int divides = b != 0 && !(b == ~0u && a == 0x80000000);
  switch (choice % 16) {
    case 0:
      return a + b;
    case 1:
      return a - b;
    case 2:
      return a * b;
    case 3:
      return divides ? a / b : 1;
    case 4:
      return divides ? a % b : 2;
    case 5:
      return divides ? (uint32_t)(sa / sb) : 3;
    case 6:
      return divides ? (uint32_t)(sa % sb) : 4;
    case 7:
      return a << (b & 31) | a >> (-b & 31);
    case 8:
      return (uint32_t)(sa >> (b & 31));
    case 9:
      return sa < sb ? a ^ 0x55 : b & ~a;
    case 10:
      return a < b ? a | 0x700 : ~b;
    case 11:
      return (uint32_t)(int32_t)(int8_t)a + (uint16_t)b;
    case 12:
      return (uint32_t)(int32_t)(int16_t)a - (uint8_t)b;
    case 13:
      return (uint32_t)(((int64_t)sa * sb) >> 32);
    case 14:
      return (uint32_t)(((uint64_t)a * b) >> 32);
    default:
      return sa >= sb || a == 7 ? a / 10 : b % 10;
  }
}

MIXTURE uint32_t mixture(uint32_t seed) {
  union {
    uint32_t words[16];
    uint16_t halves[32];
    int8_t bytes[64];
  } memory = {{0}};
  uint32_t state = seed, hash = seed;
  for (int i = 0; i < 2000; ++i) {
    const uint32_t a = next_operand(&state), b = next_operand(&state), choice = next_random(&state);
    const uint32_t result = mix32(choice, a, b);
    const uint64_t wide =
        mix64(choice >> 8, (uint64_t)a << 32 | result, (uint64_t)(choice & 64 ? b : 0) << 32 | a);
    memory.words[choice % 16] += result;
    memory.halves[result % 32] ^= (uint16_t)wide;
    memory.bytes[a % 64] = (int8_t)(memory.bytes[b % 64] - 1);
    hash = (hash << 5 | hash >> 27) ^ result ^ (uint32_t)wide ^ (uint32_t)(wide >> 32) ^
           memory.words[b % 16] ^ (uint32_t)memory.bytes[i % 64];
  }
  return hash;
}
