// What C++ needs beyond C: constructors that run before main(), and the tables of exceptions.

#include <unwind.h>

#include "board.h"

static const struct Start { const uint64_t time = time_now(); } start;

static int functions;

int main() {
  const auto count = [](_Unwind_Context*, void*) {
    ++functions;
    return _URC_NO_REASON;
  };
  _Unwind_Backtrace(count, nullptr);
  return start.time && functions ? 0 : 1;
}
