// Knows which addresses are secure: a table of regions that other components read over the bus.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "bus/interconnect/attributed_region.h"
#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

class IDAU final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kRegions = 256;
  static constexpr uint64_t kLastAddress = 0xFFFFFFFF;

  struct Parameters {
    bool ENABLE, NSC, EXEMPT;
    uint32_t BADDR, LADDR;
  };

  void onBuilt() override;
  Tx_Result read(const ReadTransaction& transaction);
  Tx_Result write(const WriteTransaction& transaction);
  AttributedRegion lookUp(uint64_t address) const;
  void define(AttributedRegion region);

  uint32_t NUM_IDAU_REGION = 0;
  std::array<Parameters, kRegions> parameters_{};
  Device device_;
  kt::Value_64 invalidate_region;          // the first address in the upper half, the last one in the lower
  std::vector<AttributedRegion> regions_;  // the first one that contains an address counts
};

}  // namespace tq
