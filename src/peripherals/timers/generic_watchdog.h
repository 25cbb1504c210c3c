// A watchdog with two stages: the first one warns, the second one requests a reset.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"

/// Software must refresh it before the system counter has advanced by the offset. Refreshing and control have
/// separate pages, so that different programs can have access to them.
class MemoryMappedGenericWatchdog final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kRefreshFrame = 0x1000;  // where its registers start in the table
  enum Status : uint32_t { Enabled = 1 << 0, Warned = 1 << 1, Expired = 1 << 2 };

  void onInit() override;
  void onReset(int level) override;

  tq::RegisterHooks hooks(bool isRefreshFrame);
  static std::vector<kt::Register> registers();
  void reportInvalid(bool isRefreshFrame, bool isRead, uint32_t offset);

  void writeControl(uint32_t value);
  void writeOffset(uint32_t value);
  void writeCompare(uint64_t value);
  void writeCompareHigh(uint32_t value);
  void refresh();
  void clearSignals();
  void checkCompare();
  void counterReached();
  void counterEnabled(bool enabled);
  void counterMoved(uint64_t by);
  void unexpectedEvent();
  const char* enabledText() const { return status_ & Enabled ? "enabled" : "disabled"; }

  bool NONSECURE;
  uint8_t product_id;
  uint32_t diagnostics;

  tq::RegisterBank control_{
      *this,
      {.reads = {.sizes = 1 | 2 | 4 | 8}, .writes = {.sizes = 4 | 8}, .narrowReadsGetLowestBits = true},
      tq::Range{0, kRefreshFrame - 1},
      hooks(false)};
  tq::RegisterBank refresh_{
      *this,
      {.reads = {.sizes = 1 | 2 | 4 | 8}, .writes = tq::kWords, .narrowReadsGetLowestBits = true},
      tq::Range{kRefreshFrame, 2 * kRefreshFrame - 1},
      hooks(true)};
  kt::Signal WS0, WS1;
  kt::CounterInterface cntvalueb;

  bool isSecureOnly_ = true;  // non-secure accesses read zero and have no effect
  uint32_t status_ = 0;
  uint32_t offset_ = 0;
  uint64_t compare_ = 0;
};
