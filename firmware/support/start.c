// What runs before main(), and the trap handler for programs without one.

#include <semihost.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/time.h>

#include "board.h"

extern char __data_start[], __data_source[], __data_size[], __bss_start[], __bss_size[];
extern char __tls_base[];
void __libc_init_array(void);
void _set_tls(void* tls);
uintptr_t sys_semihost(uintptr_t operation, uintptr_t parameter);
int main(int count, char** arguments);
void _start(void), report_trap(void);  // for those who build with -Wmissing-prototypes

/// The processor starts here, with interrupts off. Code memory is also at address 0. A program that calls a
/// null pointer or runs out of stack ends up there, and would silently start again without a check. Until
/// then, `sp` keeps its value, which tells print_trap() what has happened.
__attribute__((naked, used, section(".text.init.enter"))) void _start(void) {
  __asm__(
      ".option push\n"
      ".option norelax\n"
      "la gp, __global_pointer$\n"
      ".option pop\n"
      "la t0, trap\n"
      "lui a0, %hi(trap)\n"
      "addi a0, a0, %lo(trap)\n"
      "bne a0, t0, called_null\n"  // the program doesn't run where it was linked to
      "csrw mtvec, t0\n"
      "la sp, __stack\n"
      "tail start\n"
      "called_null: unimp");
}

__attribute__((used)) static void start(void) {
  memcpy(__data_start, __data_source, (uintptr_t)__data_size);
  memset(__bss_start, 0, (uintptr_t)__bss_size);
  _set_tls(__tls_base);
  __libc_init_array();
  char name[] = "program";  // test frameworks and others rely on one
  char* arguments[] = {name, NULL};
  exit(main(1, arguments));
}

/// Every interrupt and exception enters `trap`. A program that uses interrupts defines it, with the
/// attributes `interrupt` and `aligned(4)`, and begins it with report_exceptions(). In other programs, `trap`
/// is this function: see board.ld.
///
/// After a stack overflow, there is no stack left, and the variables that printf() needs are overwritten.
/// This works without either.
__attribute__((naked, aligned(4))) void report_trap(void) {
  __asm__(
      "mv a0, ra\n"
      "mv a1, sp\n"
      "la sp, __stack\n"
      "tail print_trap");
}

/// The last call shows which code has given a bad pointer to a library function, or has called a null
/// pointer. The stack is checked first: without one, a program soon returns to address 0, too, because memory
/// below the variables reads as zero.
__attribute__((used)) static void print_trap(uintptr_t return_address, uintptr_t stack) {
  const char* reason = "";
  if (READ_CSR(mcause) >> 31)
    reason = ": the program has no __attribute__((interrupt, aligned(4))) void trap(void)";
  else if (stack <= (uintptr_t)__data_start)
    reason = ": the program has run out of stack";
  else if (READ_CSR(mepc) < 0x100)
    reason = ": the program has jumped to a null pointer";
  char text[160];
  snprintf(text, sizeof text, "Trap %#lx at %#lx, value %#lx, last call at %#lx%s\n", READ_CSR(mcause),
           READ_CSR(mepc), READ_CSR(mtval), (unsigned long)return_address - 2, reason);
  sys_semihost_write0(text);
  _Exit(1);
}

/// Reads a character from the standard input. The C library's own function takes the end of the input for a
/// character.
int sys_semihost_getc(FILE* file) {
  (void)file;
  const int character = (int)sys_semihost(7, 0);  // "read a character"
  return character < 0 ? _FDEV_EOF : character;
}

/// The C library's own function overflows when it multiplies microseconds. The host provides the seconds at
/// the first call. Programs with their own clock can define this function themselves.
__attribute__((weak)) int gettimeofday(struct timeval* now, void* zone) {
  (void)zone;
  static time_t start = -1;
  const uint64_t microseconds = sys_semihost_elapsed();
  if (start == -1) start = (time_t)(sys_semihost_time() - microseconds / 1000000);
  now->tv_sec = start + (time_t)(microseconds / 1000000);
  now->tv_usec = (long)(microseconds % 1000000);
  return 0;
}
