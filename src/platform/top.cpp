#include "platform/top.h"

#include "bus/interconnect/attribution_unit.h"
#include "platform/board.h"
#include "platform/processor_model.h"
#include "time/clock_divider.h"
#include "time/master_clock.h"

namespace {

using kt::unlessGiven;

/// How the address space is divided between the secure and the non-secure world. The platform's parameters
/// can make two regions callable from the non-secure world.
std::vector<kt::Setting> attributionRegions(kt::Setting enableRegion1, kt::Setting enableRegion3) {
  struct Region {
    uint32_t first;
    uint32_t last;
    bool enabled;  // an enabled region is non-secure
    bool callable = false;
    bool exempt = false;
  };
  constexpr Region regions[] = {
      {0x00000000, 0x0FFFFFFF, true},
      {0x10000000, 0x1FFFFFFF, false, true},
      {0x20000000, 0x2FFFFFFF, true},
      {0x30000000, 0x3FFFFFFF, false, true},
      {0x40000000, 0x4FFFFFFF, true},
      {0x50000000, 0x5FFFFFFF, false},
      {0x60000000, 0x6FFFFFFF, true},
      {0x70000000, 0x7FFFFFFF, false},
      {0x80000000, 0x8FFFFFFF, true},
      {0x90000000, 0x9FFFFFFF, false},
      {0xA0000000, 0xAFFFFFFF, true},
      {0xB0000000, 0xBFFFFFFF, false},
      {0xC0000000, 0xCFFFFFFF, true},
      {0xD0000000, 0xDFFFFFFF, false},
      {0xE0000000, 0xE00FFFFF, true, false, true},
      {0xE0100000, 0xEFFFFFFF, true},
      {0xF0000000, 0xF00FFFFF, true, false, true},
      {0xF0100000, 0xFFFFFFFF, false},
  };
  std::vector<kt::Setting> settings{unlessGiven("NUM_IDAU_REGION", std::size(regions), {}, ""),
                                    std::move(enableRegion1), std::move(enableRegion3)};
  for (size_t i = 0; i < std::size(regions); ++i) {
    const Region& region = regions[i];
    const std::string name = "IDAU_REGION" + std::to_string(i);
    if (!region.callable) settings.emplace_back(name + ".ENABLE", region.enabled);
    settings.emplace_back(name + ".NSC", region.callable);
    if (region.exempt) settings.emplace_back(name + ".EXEMPT", true);
    settings.emplace_back(name + ".BADDR", region.first);
    settings.emplace_back(name + ".LADDR", region.last);
  }
  return settings;
}

}  // namespace

const kt::ComponentType& Platform::type() {
  static const kt::ComponentType type{
      .name = "ZEP_KALU2_Ombra_DRX_710",
      .kind = "",
      .version = "1.0",
      .parameters = {{"NSC_CFG_0", &Platform::NSC_CFG_0, false,
                      "Whether 0x10000000..0x1FFFFFFF is non-secure-callable"},
                     {"NSC_CFG_1", &Platform::NSC_CFG_1, false,
                      "Whether 0x30000000..0x3FFFFFFF is non-secure-callable"},
                     {"ref_clk_frequency",
                      &Platform::ref_clk_frequency,
                      25000000,
                      {25000000, 1000000000},
                      "Reference clock frequency in Hz: default 25MHz"}},
      .children =
          {{"cpu0",
            processorModel("ZURN_Pexim-K7"),
            {{"master_id", 0},
             {"IWIC", false},
             {"CFGMEMALIAS", 16},
             {"ITGU", true},
             {"ITGUBLKSZ", 7},
             {"ITGUMAXBLKS", 6},
             {"DTGU", true},
             {"DTGUBLKSZ", 7},
             {"DTGUMAXBLKS", 6},
             unlessGiven("NUMIRQ", 96, {{1, 480}}, "Number of user interrupts"),
             unlessGiven("SAU", kt::Hex{8}, {{0, 8}}, "Number of SAU regions (0 => no SAU)"),
             unlessGiven("INITSVTOR", kt::Hex{0x10000000}, {{0, 0xFFFFFF80}},
                         "Secure vector-table offset at reset"),
             unlessGiven("INITNSVTOR", kt::Hex{0, 8}, {{0, 0xFFFFFF80}},
                         "Non-Secure vector-table offset at reset"),
             unlessGiven(
                 "MVE", 2, {{0, 3}},
                 "Set whether the model has MVE support. If FPU = 0: 0=MVE not included, 1=Integer subset of MVE included. If FPU = 1: 0=MVE not included, 1=Integer subset of MVE included, 2=Integer and half and single precision floating point MVE included")}},
           {"zep_kalu2_board",
            Board::type(),
            {{"cpu_name", "Pexim-K7"},
             {"SCC_ID.AN", 494},
             {"NSC_CFG_0", &Platform::NSC_CFG_0},
             {"NSC_CFG_1", &Platform::NSC_CFG_1},
             {"config_type", 1},
             unlessGiven("HAS_NSS", false, {},
                         "Norlith Kavrel based Debug infrastructure Included. 0:No, 1: Yes"),
             unlessGiven("HAS_CRYPTO", false, {}, "Vaultra Included. 0:No, 1: Yes"),
             unlessGiven("DISABLE_GATING", false, {}, "Disable Memory gating logic")}},
           {"idau", tq::IDAU::type(),
            attributionRegions({"IDAU_REGION1.ENABLE", &Platform::NSC_CFG_0},
                               {"IDAU_REGION3.ENABLE", &Platform::NSC_CFG_1})},
           {"masterclock", kt::MasterClock::type()},
           {"clk25Mhz", kt::ClockDivider::type(), {{"mul", &Platform::ref_clk_frequency}, {"div", 1}}},
           {"clk25khz", kt::ClockDivider::type(), {{"mul", 25000}, {"div", 1}}}},
      .wires = {{"masterclock.clk_out", "clk25Mhz.clk_in"},
                {"masterclock.clk_out", "clk25khz.clk_in"},
                {"masterclock.clk_out", "zep_kalu2_board.master_clock"},
                {"cpu0.ticks", "zep_kalu2_board.ticks"},
                {"cpu0.qltp_m", "zep_kalu2_board.qltp_s"},
                {"cpu0.lockup", "zep_kalu2_board.lockup[0]"},
                {"cpu0.sysresetreq", "zep_kalu2_board.sysresetreq[0]"},
                {"clk25Mhz.clk_out", "cpu0.clk_in"},
                {"clk25khz.clk_out", "cpu0.stclk"},
                {"zep_kalu2_board.IRQ0[*]", "cpu0.irq[*]"},
                {"zep_kalu2_board.NMI", "cpu0.nmi"},
                {"zep_kalu2_board.dbgen_out", "cpu0.dbgen"},
                {"zep_kalu2_board.niden_out", "cpu0.niden"},
                {"zep_kalu2_board.spiden_out", "cpu0.spiden"},
                {"zep_kalu2_board.spniden_out", "cpu0.spniden"},
                {"zep_kalu2_board.cpuwait_out[0]", "cpu0.cpuwait"},
                {"zep_kalu2_board.initsvtor[0]", "cpu0.initsvtor"},
                {"zep_kalu2_board.po_reset_pulsed[0]", "cpu0.poreset"},
                {"zep_kalu2_board.warm_reset_pulsed", "cpu0.sysreset"},
                {"zep_kalu2_board.cpu_prequest", "cpu0.prequest"},
                {"cpu0.idau", "idau.tqbus_s"},
                {"idau.invalidate_region", "cpu0.idau_invalidate_region"},
                {"zep_kalu2_board.idau", "idau.tqbus_s"},
                {"idau.invalidate_region", "zep_kalu2_board.idau_invalidate_region"},
                {"cpu0.tqbus_m", "zep_kalu2_board.tqbus"}},
      .make = kt::make<Platform>};
  return type;
}
