// Port protocols between the board's devices.
#pragma once

#include <cstdint>

#include "framework/port.h"

/// A peripheral asks a DMA controller for a transfer, and hears of its end.
struct QD903_DMAC_DmaPortProtocol : kt::Port {
  // What `request` asks for, all that it asks for at the time; and what `response` tells.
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

/// Timers and watchdogs share one counter. It calls all of them as soon as it has reached a count that any of
/// them has asked for. Whoever isn't due by then asks again, for the counter keeps only the earliest.
struct CounterInterface : Port {
  MasterConnector<uint64_t()> getCounterValue{this, "getCounterValue"};
  MasterConnector<void(uint64_t count)> requestSignalUpdate{this, "requestSignalUpdate"};
  SlaveConnector<void()> signalUpdate{this, "signalUpdate"};
  SlaveConnector<void(bool)> setEnabled{this, "setEnabled"};
  MasterConnector<void(uint64_t count)> requestEventUpdate{this, "requestEventUpdate"};
  SlaveConnector<void()> eventUpdate{this, "eventUpdate"};
  /// A checkpoint has put the counter elsewhere. Whoever waits for a count goes on waiting as long as before,
  /// and asks again.
  SlaveConnector<void(uint64_t by)> countMoved{this, "countMoved"};
  /// For that call: the count that is as far ahead as `count` was. What would lie beyond the counter's last
  /// one still never comes.
  uint64_t move(uint64_t count, uint64_t by) {
    const uint64_t now = getCounterValue(), moved = count + by;
    return count > now - by && moved < now ? ~uint64_t{0} : moved;
  }
};

}  // namespace kt
