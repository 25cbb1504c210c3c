// Checks what C can't express: traps, interrupts, modes, atomics and changed code. Exits with the line of the
// first check that fails.

#include <stdlib.h>
#include <string.h>
#include <time.h>

#include "board.h"

#define CHECK(condition) \
  if (!(condition)) exit(__LINE__)

static volatile uint32_t trapCount, trapCause, trapAddress, trapValue, trapStatus;

/// Records the trap and continues after the instruction, in machine mode.
__attribute__((interrupt, aligned(4))) void trap(void) {
  trapCause = READ_CSR(mcause);
  trapAddress = READ_CSR(mepc);
  trapValue = READ_CSR(mtval);
  trapStatus = READ_CSR(mstatus);
  ++trapCount;
  if (trapCause >> 31) {
    if (trapCause == 0x80000007) set_timer(~0ull);
    if (trapCause == 0x80000003) SOFTWARE_INTERRUPT = 0;
  } else {
    const uint16_t instruction = *(uint16_t*)trapAddress;
    WRITE_CSR(mepc, trapAddress + ((instruction & 3) == 3 ? 4 : 2));
    SET_CSR(mstatus, 3 << 11);
  }
}

#define TRAPS(cause, value, ...)                                   \
  do {                                                             \
    const uint32_t before = trapCount;                             \
    __asm__ volatile(__VA_ARGS__);                                 \
    CHECK(trapCount == before + 1);                                \
    CHECK(trapCause == (cause) && trapValue == (uint32_t)(value)); \
  } while (0)

static void exceptions(void) {
  uint32_t word[2] = {0x11223344, 0x55667788}, result;
  char* odd = (char*)word + 1;
  TRAPS(4, odd, "lw %0, 0(%1)" : "=r"(result) : "r"(odd));
  TRAPS(4, odd, "lhu %0, 0(%1)" : "=r"(result) : "r"(odd));
  TRAPS(6, odd, "sw zero, 0(%0)" ::"r"(odd) : "memory");
  TRAPS(6, odd + 1, "amoadd.w zero, zero, (%0)" ::"r"(odd + 1) : "memory");
  TRAPS(5, 0xfffffff0, "lw %0, 0(%1)" : "=r"(result) : "r"(0xfffffff0));
  TRAPS(7, 0xfffffff0, "sb zero, 0(%0)" ::"r"(0xfffffff0) : "memory");
  TRAPS(11, 0, "ecall" ::: "memory");
  TRAPS(2, 0xc0001073, ".word 0xc0001073" ::: "memory");  // writes to a read-only register
  TRAPS(2, 0, ".half 0" ::: "memory");
  TRAPS(2, 0x7ff02573, "csrr a0, 0x7ff" ::: "a0");
  CHECK(word[0] == 0x11223344 && word[1] == 0x55667788);
}

static void userMode(void) {
  CHECK(READ_CSR(0x30a) == 0);  // menvcfg, which comes with this mode
  WRITE_CSR(mcounteren, 1);
  const uint32_t before = trapCount;
  uint32_t entry;
  __asm__ volatile(
      "csrs mstatus, %2\n"
      "csrc mstatus, %1\n"
      "la %0, 1f\n"
      "csrw mepc, %0\n"
      "mret\n"
      "1: rdcycle %0\n"  // allowed, and the next one is not
      "2: csrr %0, mstatus\n"
      "la %0, 2b"
      : "=&r"(entry)
      : "r"(3 << 11), "r"(1 << 17)
      : "memory");
  CHECK(trapCount == before + 1 && trapCause == 2 && trapAddress == entry);
  CHECK((trapStatus >> 11 & 3) == 0);
  CHECK(!(trapStatus >> 17 & 1));  // leaving machine mode clears MPRV
  CHECK(READ_CSR(mstatus) != 0);   // and here the processor is back in machine mode
}

static void interrupts(void) {
  CLEAR_CSR(mstatus, INTERRUPTS_ON);
  SET_CSR(mie, SOFTWARE_INTERRUPT_BIT | TIMER_INTERRUPT_BIT);
  uint32_t before = trapCount;
  SOFTWARE_INTERRUPT = 1;
  CHECK(trapCount == before && (READ_CSR(mip) & SOFTWARE_INTERRUPT_BIT));
  wait_for_interrupt();  // doesn't sleep: one is pending
  SET_CSR(mstatus, INTERRUPTS_ON);
  CHECK(trapCount == before + 1 && trapCause == 0x80000003);

  before = trapCount;
  uint64_t due = time_now() + 1000;
  set_timer(due);
  while (trapCount == before) CHECK(time_now() < due + 500);
  CHECK(trapCause == 0x80000007 && time_now() >= due && time_now() < due + 500);

  before = trapCount;
  due = time_now() + 1000000;  // far too long to wait without sleeping
  const uint32_t instructions = READ_CSR(minstret);
  set_timer(due);
  wait_for_interrupt();
  CHECK(trapCount == before + 1 && time_now() >= due && time_now() < due + 500);
  CHECK(READ_CSR(minstret) - instructions < 2000);
  CLEAR_CSR(mstatus, INTERRUPTS_ON);

  TIMER_COMPARE[1] = 0x11223344;
  ((volatile uint8_t*)TIMER_COMPARE)[6] = 0x55;
  CHECK(TIMER_COMPARE[1] == 0x11553344 && ((volatile uint16_t*)TIMER_COMPARE)[3] == 0x1155);
}

static uint32_t compareAndSwap(uint32_t* address, uint32_t expected, uint32_t desired) {
  __atomic_compare_exchange_n(address, &expected, desired, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
  return expected;
}

static void atomics(void) {
  uint32_t word = 0x80000000, other = 0, failed;
  CHECK(__atomic_fetch_add(&word, 5, __ATOMIC_SEQ_CST) == 0x80000000 && word == 0x80000005);
  CHECK(__atomic_exchange_n(&word, 12, __ATOMIC_SEQ_CST) == 0x80000005);
  CHECK(__atomic_fetch_and(&word, 10, __ATOMIC_SEQ_CST) == 12 &&
        __atomic_fetch_or(&word, 1, __ATOMIC_SEQ_CST) == 8);
  CHECK(__atomic_fetch_xor(&word, ~0u, __ATOMIC_SEQ_CST) == 9 && word == ~9u);
  uint32_t old;
#define EXTREME(operation, operand, before, after)                                  \
  word = (uint32_t)(before);                                                        \
  __asm__ volatile(operation " %0, %2, %1" : "=r"(old), "+A"(word) : "r"(operand)); \
  CHECK(old == (uint32_t)(before) && word == (uint32_t)(after))
  EXTREME("amomin.w", 3, -1, -1);
  EXTREME("amomax.w", 3, -1, 3);
  EXTREME("amominu.w", 3, -1, 3);
  EXTREME("amomaxu.w", 3, -1, -1);
  word = 7;
  CHECK(compareAndSwap(&word, 7, 8) == 7 && word == 8 && compareAndSwap(&word, 7, 9) == 8 && word == 8);
  __asm__ volatile("lr.w zero, %1\n sc.w %0, zero, %2" : "=r"(failed), "+A"(word), "+A"(other));
  CHECK(failed);  // the reservation is for another word
  __asm__ volatile("lr.w zero, %1\n ecall\n sc.w %0, zero, %1" : "=r"(failed), "+A"(word));
  CHECK(failed && word == 8);  // a trap cancels it
}

static void changedCode(void) {
  static uint32_t code[2] = {0x00100513, 0x00008067};  // li a0, 1; ret
  uint32_t (*const function)(void) = (uint32_t(*)(void))code;
  for (uint32_t value = 1; value < 100; ++value) {
    code[0] = 0x00000513 | value << 20;
    __asm__ volatile("fence.i" ::: "memory");
    CHECK(function() == value);
  }
}

static void hostClock(void) {
  const uint32_t microseconds = (uint32_t)(time_now() / 25);
  CHECK((uint32_t)clock() - microseconds < 100);
}

int main(int count, char** arguments) {
  CHECK(count == 1 && *arguments[0] && !arguments[1]);
  exceptions();
  userMode();
  interrupts();
  atomics();
  changedCode();
  hostClock();
  return 0;
}
