// The kit's timers, with one counter and with two.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "peripherals/timers/counter_module.h"

class TALAX_Timer final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override { counter_ = dynamic_cast<CounterModule*>(findChild("counter")); }
  void onReset(int level) override;
  uint32_t readControl() const;
  void writeControl(uint32_t value);
  uint32_t value() { return counter_->value(); }
  uint32_t load() const { return counter_->load(); }
  void setLoad(uint32_t value) { counter_->setLoad(value); }
  uint32_t status() const { return counter_->rawInterrupt(); }
  void clearInterrupt(uint32_t value);

  CounterModule* counter_ = nullptr;
};

class TALAX_DualTimer final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override;

  CounterModule* counters_[2] = {};
};
