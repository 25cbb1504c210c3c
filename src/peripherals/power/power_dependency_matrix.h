// Keeps power domains on while others depend on them.
#pragma once

#include <array>
#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

/// For each domain, software sets which others need it. While any of these is on, the domain's power is
/// requested.
class PDCM final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onReset(int level) override;
  void setState(uint32_t bit, uint32_t mode);
  void updateRequests();

  uint32_t ppu_version;

  std::array<kt::Signal, 7> requests_;  // of the domains that have a power policy unit

  std::array<uint32_t, 20> neededBy_{};  // a bit for each domain
  uint32_t on_ = 0;                      // also a bit for each domain
};
