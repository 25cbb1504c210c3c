// The work that the benchmark runs on the host and on the board, to compare the times.
#pragma once

#include <stdint.h>

#ifdef __cplusplus
#define WORKLOAD [[gnu::noinline]] inline
#else
#define WORKLOAD __attribute__((noinline, unused)) static
#endif

/// The longest way to 1 by halving and tripling.
WORKLOAD uint32_t longest_way(uint32_t limit) {
  uint32_t longest = 0;
  for (uint32_t start = 1; start < limit; ++start) {
    uint32_t steps = 0;
    for (uint32_t x = start; x != 1; ++steps) x = x & 1 ? 3 * x + 1 : x / 2;
    if (steps > longest) longest = steps;
  }
  return longest;
}

WORKLOAD uint32_t checksum(uint32_t length) {
  uint32_t sum = ~0u;
  for (uint32_t i = 0; i < length; ++i) {
    sum ^= i & 255;
    for (int bit = 0; bit < 8; ++bit) sum = sum & 1 ? sum >> 1 ^ 0xedb88320 : sum >> 1;
  }
  return sum;
}

WORKLOAD uint32_t common_divisors(uint32_t limit) {
  uint32_t sum = 0;
  for (uint32_t i = 1; i < limit; ++i)
    for (uint32_t j = 1; j < limit; ++j) {
      uint32_t a = i, b = j;
      while (b) {
        const uint32_t rest = a % b;
        a = b;
        b = rest;
      }
      sum += a;
    }
  return sum;
}

/// Integer arithmetic and branches.
WORKLOAD uint32_t arithmetic(void) {
  return longest_way(1000000) + checksum(4000000) + common_divisors(1000);
}

enum { workload_size = 1 << 16, polling_rounds = 10000000 };
struct workload_node {
  struct workload_node* next;
  uint32_t value;
};
static uint32_t workload_numbers[workload_size], workload_copy[workload_size];
static struct workload_node workload_nodes[workload_size / 4];

WORKLOAD void sort(uint32_t* first, uint32_t* last) {
  while (first < last) {
    const uint32_t pivot = first[(last - first) / 2];
    uint32_t *i = first, *j = last;
    while (i <= j) {
      while (*i < pivot) ++i;
      while (*j > pivot) --j;
      if (i > j) break;
      const uint32_t number = *i;
      *i++ = *j;
      *j-- = number;
    }
    if (j - first < last - i) {
      sort(first, j);
      first = i;
    } else {
      sort(i, last);
      last = j;
    }
  }
}

/// Sorting, copying and walking through lists.
WORKLOAD uint32_t memory(void) {
  uint32_t random = 1, sum = 0;
  for (int round = 0; round < 20; ++round) {
    for (int i = 0; i < workload_size; ++i) workload_numbers[i] = random = random * 1664525 + 1013904223;
    sort(workload_numbers, workload_numbers + workload_size - 1);
    for (int i = 0; i < workload_size; ++i) workload_copy[i] = workload_numbers[i];
    sum += workload_copy[round * 1000];
  }
  const uint32_t count = workload_size / 4;
  for (uint32_t i = 0; i < count; ++i) {
    workload_nodes[i].next = &workload_nodes[(i * 4097 + 1) % count];
    workload_nodes[i].value = i;
  }
  const struct workload_node* node = workload_nodes;
  for (int i = 0; i < 20000000; ++i, node = node->next) sum += node->value;
  return sum;
}
