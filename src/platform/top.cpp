#include "platform/top.h"

namespace platform {
namespace {

class Top final : public kt::WroughtComponent {
 public:
  using WroughtComponent::WroughtComponent;

  bool NSC_CFG_0 = false;
  bool NSC_CFG_1 = false;
  uint32_t ref_clk_frequency = 25000000;
};

}  // namespace

const kt::ComponentType& topType() {
  static const kt::ComponentType type{
      .name = "ZEP_KALU2_Ombra_DRX_710",
      .parameters = {{"NSC_CFG_0", &Top::NSC_CFG_0, false,
                      "Whether 0x10000000..0x1FFFFFFF is non-secure-callable"},
                     {"NSC_CFG_1", &Top::NSC_CFG_1, false,
                      "Whether 0x30000000..0x3FFFFFFF is non-secure-callable"},
                     {"ref_clk_frequency",
                      &Top::ref_clk_frequency,
                      25000000,
                      {25000000, 1000000000},
                      "Reference clock frequency in Hz: default 25MHz"}},
      .make = kt::make<Top>};
  return type;
}

}  // namespace platform
