// Port protocols between the board's devices.
#pragma once

#include <cstdint>

#include "framework/port.h"

/// Through this port, a peripheral requests transfers from a DMA controller, which tells it when they end. To
/// get data, request bursts, even of one element: single requests only count for data that the peripheral
/// sends, or if it decides itself when the transfer ends.
struct QD903_DMAC_DmaPortProtocol : kt::Port {
  // Bits of `request`, which always carries all current requests, and of `response`.
  static constexpr uint32_t kBurst = 1, kSingle = 2, kLastBurst = 4, kLastSingle = 8;
  static constexpr uint32_t kTerminalCount = 1, kClear = 2;

  QD903_DMAC_DmaPortProtocol() {
    request.addDefaultBinding([](uint32_t) {});
    response.addDefaultBinding([](uint32_t) {});
  }
  kt::SlaveConnector<void(uint32_t)> request{this, "request"};
  kt::MasterConnector<void(uint32_t)> response{this, "response"};
};

namespace kt {

/// Connects timers and watchdogs to the counter that they share. The counter only remembers the earliest
/// count that any of them has requested, and calls all of them when it reaches that count. Those that aren't
/// due yet must request their count again.
struct CounterInterface : Port {
  MasterConnector<uint64_t()> getCounterValue{this, "getCounterValue"};
  MasterConnector<void(uint64_t count)> requestSignalUpdate{this, "requestSignalUpdate"};
  SlaveConnector<void()> signalUpdate{this, "signalUpdate"};
  SlaveConnector<void(bool)> setEnabled{this, "setEnabled"};
  MasterConnector<void(uint64_t count)> requestEventUpdate{this, "requestEventUpdate"};
  SlaveConnector<void()> eventUpdate{this, "eventUpdate"};
  /// A restored checkpoint has changed the counter by `by`. Whoever waits for a count must adjust it with
  /// `move`, so that the wait takes as long as before, and request it again.
  SlaveConnector<void(uint64_t by)> countMoved{this, "countMoved"};
  /// Returns the count that is as far ahead now as `count` was before. If it would be beyond the counter's
  /// last count, returns that one, which is never reached.
  uint64_t move(uint64_t count, uint64_t by) {
    const uint64_t now = getCounterValue(), moved = count + by;
    return count > now - by && moved < now ? ~uint64_t{0} : moved;
  }
};

}  // namespace kt
