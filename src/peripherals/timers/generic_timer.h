// Up to eight timers on the system counter, each with pages of its own, and a page that says who may use
// them.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"

/// A frame raises its interrupt when the counter reaches its compare value. Its second page shows the same
/// registers as far as the frame's own access register lets unprivileged software see them.
class MemoryMappedGenericTimer final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kFrames = 8;
  static constexpr uint32_t kPage = 0x1000;

  /// The pages in the register table: control, then each frame's own, then each frame's restricted one.
  enum class Page { Control, Full, Restricted };
  static constexpr uint32_t pageOffset(Page page, uint32_t frame) {
    return kPage * (page == Page::Control ? 0 : 1 + frame + (page == Page::Restricted ? kFrames : 0));
  }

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
    bool interrupts = false;
    uint64_t nextCompare = 0;  // when it sets itself anew
    uint32_t reload = 0;
    bool reloads = false;
  };

  void onBuilt() override;
  void onInit() override;
  void onReset(int level) override;

  static std::vector<kt::Register> registers();
  static void addFrameRegisters(std::vector<kt::Register>& rows, Page page, uint32_t frame);
  tq::RegisterBank& bank(Page page, uint32_t frame) { return *banks_[pageOffset(page, frame) / kPage]; }
  bool isNonSecure(const tq::RegisterBank& bank) const { return bank.accessAttributes().isNonSecure(); }
  bool isOpen(Page page, uint32_t frame, uint32_t offset, bool isRead);
  bool permits(uint32_t frame, uint32_t bit) const {
    return bypass_ctlbase || frames_[frame].access >> bit & 1;
  }

  void writeNonSecureAccess(uint32_t value) { nonSecureAccess_ = (value & configurable_) | alwaysNonSecure_; }
  void setCompare(uint32_t frame, uint64_t value);
  void writeTimerControl(uint32_t frame, uint32_t value);
  void writeReloadControl(uint32_t frame, uint32_t value);
  void setInterrupt(uint32_t frame, bool on);
  void counterReached();
  void secureFrames();

  uint32_t num_timers;
  std::string frame_security;
  uint32_t cntel0acr_implemented;
  bool bypass_ctlbase;

  std::array<std::unique_ptr<tq::RegisterBank>, 1 + 2 * kFrames> banks_;
  std::array<kt::Signal, kFrames> cntpsirq;
  kt::CounterInterface cntvalueb;

  uint32_t frequency_ = 0;
  uint32_t nonSecureAccess_ = 0;  // a bit for each frame
  uint32_t configurable_ = 0;
  uint32_t alwaysNonSecure_ = 0;
  std::array<Frame, kFrames> frames_;
};
