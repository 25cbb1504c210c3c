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

/// Timers and watchdogs share one counter: they ask it to tell them when it has reached a count.
struct CounterInterface : Port {
  MasterConnector<uint64_t()> getCounterValue{this, "getCounterValue"};
  MasterConnector<void(uint64_t count)> requestSignalUpdate{this, "requestSignalUpdate"};
  SlaveConnector<void()> signalUpdate{this, "signalUpdate"};
  SlaveConnector<void(bool)> setEnabled{this, "setEnabled"};
  MasterConnector<void(uint64_t count)> requestEventUpdate{this, "requestEventUpdate"};
  SlaveConnector<void()> eventUpdate{this, "eventUpdate"};
};

/// Asks the counter for one call at a time. The counter forgets none, so a program that refreshes its
/// watchdog all the time would leave a trail of them. What is due later is asked for when the earlier call
/// has come.
class AwaitedCount {
 public:
  explicit AwaitedCount(CounterInterface& counter) : counter_(counter) {}

  void request(uint64_t at) {
    const uint64_t now = next_ ? counter_.getCounterValue() : 0;
    if (now < next_ && next_ <= at) return;
    if (now < at) next_ = at;
    counter_.requestSignalUpdate(at);  // which may call back at once
  }
  /// Every call begins with it.
  void called(uint64_t now) {
    if (next_ <= now) next_ = 0;
  }

 private:
  CounterInterface& counter_;
  uint64_t next_ = 0;  // 0: none
};

}  // namespace kt
