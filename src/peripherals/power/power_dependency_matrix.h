// Keeps the power domains on that others depend on.
#pragma once

#include <array>
#include <cstdint>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

/// Software sets, for each domain, which other ones need it. While one of them is on, the domain's power is
/// requested.
class PDCM final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  void onBuilt() override;
  void onReset(int level) override;
  void updateRequests();

  uint32_t ppu_version;

  tq::RegisterBank registers_{*this, {.readSizes = 4, .writeSizes = 4}};

  std::array<uint32_t, 20> neededBy_{};  // a bit for each domain
  uint32_t on_ = 0;                      // likewise
};
