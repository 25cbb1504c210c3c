// The board as its software sees it. All addresses are the secure ones: after a reset, the board's protection
// controllers let only secure, privileged accesses through, and ignore writes to the non-secure addresses.
// The processor's own memories are at both addresses. Code memory is therefore also at 0, where null pointers
// read and overwrite the program's first instructions.
#pragma once

#include <stdint.h>

#define REGISTER(address) (*(volatile uint32_t*)(address))

// UART0 to UART2 and their registers.
#define UART(n) (0x50200000u + 0x1000u * (n))
#define UART_DATA(uart) REGISTER((uart) + 0x00)
#define UART_STATE(uart) REGISTER((uart) + 0x04)
#define UART_CONTROL(uart) REGISTER((uart) + 0x08)
#define UART_INTERRUPT(uart) REGISTER((uart) + 0x0c)  // write ones to clear

// A character takes ten times this number of cycles at 25 MHz: 217 gives 115200 baud. Only 8 bits are kept,
// so 255 is the slowest. For 9600 baud, also write 217, and start the board with
// `-C zep_kalu2_board.clockdivider.div=12`, which slows the display, DMA controllers and counters, too. After
// a reset it is 1.5 Mbaud, faster than many handlers can read. The first character after a pause may take
// less time, because the port's clock always runs.
#define UART_DIVIDER(uart) REGISTER((uart) + 0x10)

#define UART_ENABLE 3u  // transmitter and receiver: without it, uart_put() and uart_get() wait forever
#define UART_TRANSMIT_INTERRUPT 4u  // arrives after each character: send the first one without it

// Input that the program hasn't read yet waits on the host. A handler whose buffer is full should leave it
// there, and switch this off until there is room. XOFF would come too late: by then, the host has much more
// input than the program has seen.
#define UART_RECEIVE_INTERRUPT 8u

// On hardware, input doesn't wait: a program that reads too late loses characters. Switch this on to see
// whether yours does: input then stops at the first lost character, and the state has UART_LOST. Writing 8 to
// the state, not to the interrupts, lets input go on, but drops a character that is waiting or being sent.
// Connect a client for this, because input from a file always waits.
#define UART_OVERRUN_INTERRUPT 32u

#define UART_SENDING 1u   // in the state: there is no room for another character yet
#define UART_LOST 0x800u  // in the state, too
#define UART_SENT 1u      // in the interrupts
#define UART_RECEIVED 2u  // in both: a character is waiting

static inline void uart_put(uint32_t uart, char character) {
  while (UART_STATE(uart) & UART_SENDING) {
  }
  UART_DATA(uart) = (uint8_t)character;
}

static inline char uart_get(uint32_t uart) {
  while (!(UART_STATE(uart) & UART_RECEIVED)) {
  }
  return (char)UART_DATA(uart);
}

static inline void uart_print(uint32_t uart, const char* text) {
  while (*text) uart_put(uart, *text++);
}

// The panel of the board, which the simulator's window shows.
#define PANEL_LEDS REGISTER(0x50300004)                                  // eight, from bit 0 on the left
#define PANEL_SWITCHES REGISTER(0x5030000c)                              // eight, from bit 7 on the left
#define USER_LEDS REGISTER(0x50302000)                                   // two
#define USER_BUTTONS REGISTER(0x50302008)                                // two
#define SCREEN_TEXT REGISTER(0x51000000)                                 // takes characters
#define SCREEN_PIXEL(x, y) REGISTER(0x51100000 + 4 * ((x) + 512 * (y)))  // 512 x 128, 0xRGB

// The display, 320 x 240, on a serial port of its own. panel.c fills it, and touch.c redraws parts of it.
#define DISPLAY_DATA REGISTER(0x50206008)
#define DISPLAY_LINES REGISTER(0x5030204c)
#define DISPLAY_SELECTED 9u
#define DISPLAY_DESELECTED 8u

// 4 MiB of memory on the board. Put data for DMA controllers here: they can't reach the program's variables,
// which are in the processor's own memory. Controllers 2 and 3 are never secure: they reach this memory at
// 0x28000000, and only the blocks that MEMORY_BLOCKS gives to non-secure accesses. Secure controllers reach
// only the other blocks, so none can copy between the two. Code that a controller has copied needs a fence.i
// before it runs. Peripherals never request transfers: only the program can do so.
#define BOARD_MEMORY 0x38000000u

// Its protection controller has a bit for each block of 256 bytes, in words of 32 blocks: a 1 gives the block
// to non-secure accesses and takes it from secure ones. Every access to MEMORY_BLOCKS increments the index.
// The second half of the memory has a controller of its own, 0x1000 above this one.
#define MEMORY_BLOCK_INDEX REGISTER(0x58008018)
#define MEMORY_BLOCKS REGISTER(0x5800801c)

// Refused reads give zero, and refused writes are ignored. To find the code that makes them, write 1 here, so
// that they trap. The memory's controller has a control register of its own for this: write 0x110 there.
#define REFUSED_ACCESSES_TRAP REGISTER(0x50080010)
#define MEMORY_CONTROL REGISTER(0x58008000)

// Most peripherals are behind the board's protection controllers, which let only secure, privileged accesses
// through until the program sets the peripheral's bit in these registers. The first one gives the peripheral
// to non-secure accesses and takes it from secure ones. The second one admits unprivileged accesses, such as
// all those of DMA controllers; for peripherals that are non-secure, the third one does.
#define NON_SECURE_PERIPHERALS(controller) REGISTER(0x50080000 + (controller))
#define UNPRIVILEGED_PERIPHERALS(controller) REGISTER(0x50080040 + (controller))
#define UNPRIVILEGED_NON_SECURE_PERIPHERALS(controller) REGISTER(0x40080040 + (controller))

// The controllers, and the bits of their peripherals.
#define SCREEN_AND_GPIO 0x60  // bit 0: the screen; 1 to 4: GPIO controllers 0 to 3
#define DMA_CONTROLLERS 0x64  // bits 0 to 3
#define SYSTEM_TIMERS 0x70    // bits 0 to 2: timers 0 to 2 of the system counter
#define SLOW_TIMER 0x74       // bit 0: the timer that counts at 32 kHz, which is always secure
#define SERIAL_DEVICES 0x84   // bit 1: the display; 5 to 7: UART0 to UART2; 10: the touch screen
#define PANEL 0x88            // bit 0: LEDs and switches; 2: user LEDs, buttons, counters, DISPLAY_LINES

// The processor's own timer, which counts its clock, and its software interrupt.
#define CORE_CLOCK 25000000u
#define SOFTWARE_INTERRUPT REGISTER(0x02000000)
#define TIMER_COMPARE ((volatile uint32_t*)0x02004000)
#define TIMER ((volatile uint32_t*)0x0200bff8)

static inline uint64_t time_now(void) {
  uint32_t high, low;
  do {
    high = TIMER[1];
    low = TIMER[0];
  } while (high != TIMER[1]);
  return (uint64_t)high << 32 | low;
}

static inline void set_timer(uint64_t time) {
  TIMER_COMPARE[1] = 0xffffffff;  // no interrupt from a half-written value
  TIMER_COMPARE[0] = (uint32_t)time;
  TIMER_COMPARE[1] = (uint32_t)(time >> 32);
}

// The watchdog. Writing the offset, in cycles of the system clock, restarts it. When that time is over, it
// warns; after the same time again, it resets the board, and RESET_SYNDROME tells the program that it did.
// Its bits stay set after later resets, too, until the program writes 0 there.
// The warning enters `trap` with 0x80000010 in mcause, even with interrupts off, and isn't claimed. Without a
// handler, it ends the program, so there is no reset. It can interrupt another handler, which then can't
// return: don't wait for the warning to refresh the watchdog.
#define SYSTEM_CLOCK 100000000u
#define WATCHDOG_CONTROL REGISTER(0x58040000)  // 1 switches it on
#define WATCHDOG_OFFSET REGISTER(0x58040008)
#define RESET_SYNDROME REGISTER(0x58021100)
#define SECURE_WATCHDOG_RESET (1u << 2)

// More devices, each with the file in src/peripherals that lists its registers. Their interrupt lines are in
// the last column of signals/signal_router.cpp. Nothing is connected to the pins of the GPIO controllers.
// Programs can't reach the kalu2_timers, kalu2_talax_dualtimer, talax_watchdog and talax_sysctrl that
// --list-regs shows: they belong to another memory map.
//   0x50100000 + 0x1000 * n   GPIO controllers 0 to 3                 gpio/talax_gpio.cpp
//   0x50110000 + 0x1000 * n   DMA controllers 0 to 3                  dma/qd903_dmac.cpp
//   0x50206000                the display's serial port               spi/qs417_ssp.cpp
//   0x50302000                counters, and the LEDs and buttons      system_control/fpga_sysctrl.cpp
//   0x58000000 + 0x1000 * n   timers 0 to 3, of the system counter    timers/generic_timer.cpp
//   0x5802e000                a watchdog that counts at 32 kHz        watchdog/talax_watchdog.cpp
//   0x5802f000                a timer that counts at 32 kHz           timers/talax_timer.cpp
//   0x50080000, 0x58008000    interrupts of refused accesses          protection/*.cpp

// Interrupt lines of the devices.
#define UART_RECEIVE_LINE(n) (32 + 2 * (n))
#define UART_TRANSMIT_LINE(n) (33 + 2 * (n))
#define DMA_LINE(n) (58 + 3 * (n))
#define GPIO_LINE(n) (68 + (n))
#define DISPLAY_LINE 52

// The interrupt controller, a PLIC with 128 sources. Interrupt line n of the processor is its source n + 1.
#define INTERRUPT_PRIORITY(line) REGISTER(0x0c000000 + 4 * ((line) + 1))
#define INTERRUPT_ENABLE(line) REGISTER(0x0c002000 + 4 * (((line) + 1) / 32))
#define INTERRUPT_THRESHOLD REGISTER(0x0c200000)
#define INTERRUPT_CLAIM REGISTER(0x0c200004)  // read: the source, 0 for none; write it back when served

static inline void enable_interrupt(int line) {
  INTERRUPT_PRIORITY(line) = 1;
  INTERRUPT_ENABLE(line) = INTERRUPT_ENABLE(line) | 1u << ((line + 1) % 32);
}

// Control and status registers.
#define READ_CSR(name)                                  \
  __extension__({                                       \
    unsigned long value_;                               \
    __asm__ volatile("csrr %0, " #name : "=r"(value_)); \
    value_;                                             \
  })
#define WRITE_CSR(name, value) __asm__ volatile("csrw " #name ", %0" ::"rK"(value) : "memory")
#define SET_CSR(name, bits) __asm__ volatile("csrs " #name ", %0" ::"rK"(bits) : "memory")
#define CLEAR_CSR(name, bits) __asm__ volatile("csrc " #name ", %0" ::"rK"(bits) : "memory")

// Bits of mie and mip, and of mstatus. A handler for several interrupts finds the number of the bit in
// mcause, together with the highest bit: 0x80000007 is the timer.
#define SOFTWARE_INTERRUPT_BIT (1u << 3)
#define TIMER_INTERRUPT_BIT (1u << 7)
#define EXTERNAL_INTERRUPT_BIT (1u << 11)
#define INTERRUPTS_ON (1u << 3)

#ifdef __cplusplus
extern "C" void trap();  // the interrupt handler: without this, C++ would give it another name
#else
void trap(void);
#endif

// Begin your interrupt handler, `__attribute__((interrupt, aligned(4))) void trap(void)`, with this call.
// Exceptions enter the handler, too, and would do so again and again: this sends them to report_trap(), which
// ends the program. It jumps there, because a call would make the handler save all registers, and would be
// reported as the program's last call.
__attribute__((always_inline)) static inline void report_exceptions(void) {
  if (!(READ_CSR(mcause) >> 31)) __asm__ volatile("tail report_trap");
}

// exit() ends the simulation. Systems with their own C library can make the semihosting call 0x20 with the
// address of two words: 0x20026 and the exit code.

static inline void reset_board(void) { REGISTER(0x58021108) = 0x200; }

static inline void wait_for_interrupt(void) { __asm__ volatile("wfi" ::: "memory"); }

// Sleeps until a handler has made the condition true. Interrupts are off between the test and the sleep:
// after a handler that ran there, the processor would sleep forever.
#define SLEEP_UNTIL(condition)           \
  do {                                   \
    CLEAR_CSR(mstatus, INTERRUPTS_ON);   \
    while (!(condition)) {               \
      wait_for_interrupt();              \
      SET_CSR(mstatus, INTERRUPTS_ON);   \
      CLEAR_CSR(mstatus, INTERRUPTS_ON); \
    }                                    \
    SET_CSR(mstatus, INTERRUPTS_ON);     \
  } while (0)
