// Up to eight timers that use the system counter, with register pages for each and one that controls access.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"
#include "peripherals/timers/diagnostics.h"

/// Each timer is a "frame". It raises its interrupt when the counter reaches its compare value.
class MemoryMappedGenericTimer final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kFrames = 8;
  static constexpr uint32_t kPage = 0x1000;

  /// A frame has two pages: one with all its registers, and one with those that its own access register
  /// grants to unprivileged software.
  struct View {
    uint32_t frame;
    bool isRestricted;
  };
  struct FrameRegister;
  static const FrameRegister kFrameRegisters[];

  struct Frame {
    bool isActive() const { return enabled && !masked; }
    uint64_t due() const { return reloads ? nextCompare : compare; }

    uint32_t access = 0;            // what the control page permits
    uint32_t restrictedAccess = 0;  // what the second page shows
    uint64_t compare = 0;
    bool isSet = false;  // software has written a compare value
    bool enabled = false;
    bool masked = false;
    bool reached = false;
    bool interrupts = false;   // the level of its interrupt line
    uint64_t nextCompare = 0;  // the compare value in auto-increment mode
    uint32_t reload = 0;
    bool reloads = false;
  };

  void onInit() override;
  void onReset(int level) override;

  static std::vector<kt::Register> registers();
  /// The registers of a page: the control page, or a view of a frame.
  tq::RegisterBank& makeControlBank();
  tq::RegisterBank& makeBank(View view);
  static constexpr uint32_t pageOf(View view) { return 1 + view.frame + (view.isRestricted ? kFrames : 0); }

  uint64_t readRegister(View view, const FrameRegister& row);
  void writeRegister(View view, const FrameRegister& row, uint64_t value);
  bool isShown(View view, uint32_t offset, bool isRead) const;
  bool permits(uint32_t frame, uint32_t bit) const {
    return bypass_ctlbase || frames_[frame].access >> bit & 1;
  }
  void reportInvalid(uint32_t frame, uint32_t offset, bool isRead);

  bool isNonSecure() const { return banks_[0]->accessAttributes().isNonSecure(); }
  uint32_t readFrequency() const { return isNonSecure() ? 0 : frequency_; }
  void writeFrequency(uint32_t value);
  uint32_t readNonSecureAccess() const { return isNonSecure() ? 0 : nonSecureAccess_; }
  void writeNonSecureAccess(uint32_t value);
  uint32_t readAccess(uint32_t frame) const;

  void setCompare(uint32_t frame, uint64_t value);
  void compareChanged(uint32_t frame, uint64_t value);
  void writeTimerControl(uint32_t frame, uint32_t value);
  void writeReloadControl(uint32_t frame, uint32_t value);
  void setInterrupt(uint32_t frame, bool on);
  void counterReached();
  void counterEnabled(bool enabled);
  void counterMoved(uint64_t by);
  void unexpectedEvent();
  void applyFrameSecurity();

  Diagnostics diagnostics_{*this};
  uint32_t num_timers;
  std::string frame_security;
  uint32_t cntel0acr_implemented;
  bool bypass_ctlbase;

  std::array<std::unique_ptr<tq::RegisterBank>, 1 + 2 * kFrames> banks_;  // one for each page
  std::array<kt::Signal, kFrames> cntpsirq;
  kt::CounterInterface cntvalueb;

  uint32_t frequency_ = 0;
  uint32_t presentFrames_ = 0;    // four bits for each frame
  uint32_t nonSecureAccess_ = 0;  // a bit for each frame
  uint32_t configurable_ = 0;
  uint32_t alwaysNonSecure_ = 0;
  std::array<Frame, kFrames> frames_;
};
