// What C++ needs beyond C: constructors that run before main(), the tables of exceptions, and functions that
// C code can call.

#include <unwind.h>

#include "board.h"

static const struct Start { const uint64_t time = time_now(); } start;

static volatile bool interrupted;
__attribute__((interrupt, aligned(4))) void trap() {
  report_exceptions();
  SOFTWARE_INTERRUPT = 0;
  interrupted = true;
}

static int functions;

int main() {
  const auto count = [](_Unwind_Context*, void*) {
    ++functions;
    return _URC_NO_REASON;
  };
  _Unwind_Backtrace(count, nullptr);
  SET_CSR(mie, SOFTWARE_INTERRUPT_BIT);
  SET_CSR(mstatus, INTERRUPTS_ON);
  SOFTWARE_INTERRUPT = 1;
  SLEEP_UNTIL(interrupted);
  return start.time && functions ? 0 : 1;
}
