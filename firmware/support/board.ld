/* The processor's own memories, at their secure addresses. The program uses each from this address to its end. */
__flash = 0x10000000;
__flash_size = 4M - __flash % 4M;
__ram = 0x30000000;
__ram_size = 4M - __ram % 4M;
__stack_size = 64K;
INCLUDE picolibcpp.ld
/* The first thread-local variable, such as errno, may lie behind a gap: .data can end with an odd number of bytes. */
__tls_base = SIZEOF(.tdata) ? ADDR(.tdata) : ADDR(.tbss);
__tbss_offset = ADDR(.tbss) - __tls_base;
/* The heap begins behind the program's own sections, such as .noinit, whose variables keep their values in resets.
   Newer C libraries have the stack at the end of the memory instead, and a section for the heap. */
__heap_start = ALIGN(DEFINED(__stack_bottom) ? ADDR(.heap) : ADDR(.stack), 8);
/* The handler of programs that have none. If start.c defined it as a weak function, the linker wouldn't look for the
   program's own handler in libraries. */
PROVIDE(trap = report_trap);
/* The processor ignores the lowest two bits of the handler's address, so it would enter an unaligned one too early. */
ASSERT((DEFINED(trap) ? trap : 0) % 4 == 0, "trap() needs the attributes aligned(4) and, unless it is naked, interrupt")
