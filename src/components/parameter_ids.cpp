#include <string_view>

#include "components/parameter.h"

namespace kt {

namespace {

struct Id {
  uint32_t number;
  std::string_view name;
};

constexpr Id kIds[] = {
    {0x00, "NSC_CFG_0"},
    {0x01, "NSC_CFG_1"},
    {0x02, "ref_clk_frequency"},
    {0x03, "CFGMEMALIAS"},
    {0x04, "DTGU"},
    {0x05, "DTGUBLKSZ"},
    {0x06, "DTGUMAXBLKS"},
    {0x07, "INITNSVTOR"},
    {0x08, "INITSVTOR"},
    {0x09, "ITGU"},
    {0x0A, "ITGUBLKSZ"},
    {0x0B, "ITGUMAXBLKS"},
    {0x0C, "IWIC"},
    {0x0D, "MVE"},
    {0x0E, "NUMIRQ"},
    {0x0F, "SAU"},
    {0x10, "master_id"},
    {0x11, "DISABLE_GATING"},
    {0x12, "HAS_CRYPTO"},
    {0x13, "HAS_NSS"},
    {0x14, "SCC_ID.AN"},
    {0x15, "config_type"},
    {0x16, "cpu_name"},
    {0x61, "NUM_IDAU_REGION"},
    {0x62, "div"},
    {0x63, "mul"},
    {0x64, "SCC_ID.Variant"},
    {0x65, "SCC_ID.Revision"},
    {0x66, "kestr3_systemcontrol.cpu0wait"},
    {0x67, "kestr3_systemcontrol.cpu1wait"},
    {0x68, "extra_psram_size"},
    {0x69, "QRMPPCEXP_DIS0"},
    {0x6A, "QRMPPCEXP_DIS1"},
    {0x6B, "QRMPPCEXP_DIS2"},
    {0x6C, "QRMPPCEXP_DIS3"},
    {0x6D, "QLTPPCEXP_DIS0"},
    {0x6E, "QLTPPCEXP_DIS1"},
    {0x6F, "QLTPPCEXP_DIS2"},
    {0x70, "QLTPPCEXP_DIS3"},
    {0x71, "GPIO_test_enable"},
    {0x72, "fill1"},
    {0x73, "fill2"},
    {0x74, "warn_on_reads"},
    {0x75, "warn_on_writes"},
    {0x76, "warning"},
    {0x77, "platform_type"},
    {0x78, "BLK_CFG"},
    {0x79, "BLK_MAX"},
    {0x7A, "GATE_RESP"},
    {0x7B, "PORTx_ENABLE"},
    {0x7D, "behaviour_ns_to_s"},
    {0x7E, "behaviour_s_to_ns"},
    {0x7F, "size"},
    {0x80, "enable_atomic_ops"},
    {0x81, "out_file"},
    {0x82, "in_file"},
    {0x83, "unbuffered_output"},
    {0x84, "in_file_escape_sequence"},
    {0x85, "shutdown_on_eot"},
    {0x86, "shutdown_tag"},
    {0x87, "NONSEC_MASK"},
    {0x88, "simhalt"},
    {0x89, "fifo_size"},
    {0x8A, "max_transfer"},
    {0x8B, "generate_clear"},
    {0x8C, "activate_delay"},
    {0x8D, "abort_on_reads"},
    {0x8E, "abort_on_writes"},
    {0x8F, "read_data"},
    {0x90, "FLASH_BLOCK_CFG"},
    {0x91, "SRAM_BLOCK_CFG"},
    {0x92, "FLASH_WATERMARK_SUPPORTED"},
    {0x93, "SRAM_WATERMARK_SUPPORTED"},
    {0x94, "rate_limit-enable"},
    {0x95, "disable-visualisation"},
    {0x96, "window_title"},
    {0x98, "NUMCPU"},
    {0x99, "NUMVMBANK"},
    {0x9A, "VM_BANK_SIZE"},
    {0x9C, "bypass_ctlbase"},
    {0x9D, "frame_security"},
    {0x9E, "NONSECURE"},
    {0x9F, "BLK_SIZE"},
    {0xA0, "GATE_PRESENT"},
    {0xA2, "enabled"},
    {0xB2, "CPU0_HAS_TCM"},
    {0xB3, "cpu0wait"},
    {0xB4, "debugger_master_id"},
    {0xB5, "cpu1wait"},
    {0xB6, "cpu2wait"},
    {0xB7, "cpu3wait"},
    {0xB8, "CPU0_TCM_BANK_NUM"},
    {0xB9, "CPU1_HAS_TCM"},
    {0xBA, "CPU1_TCM_BANK_NUM"},
    {0xBB, "CPU2_HAS_TCM"},
    {0xBC, "CPU2_TCM_BANK_NUM"},
    {0xBD, "CPU3_HAS_TCM"},
    {0xBE, "CPU3_TCM_BANK_NUM"},
    {0xBF, "IRQ_ENABLE_RD"},
    {0xC0, "IRQ_ENABLE_WR"},
    {0xC1, "product_id"},
    {0xC2, "diagnostics"},
    {0xC3, "num_timers"},
    {0xC4, "cntel0acr_implemented"},
};

}  // namespace

uint32_t parameterId(std::string_view name) {
  if (name.empty()) return 0xFFFFFFFF;
  for (const Id& id : kIds) {
    if (id.name == name) return 0x10000000 + id.number;
  }
  // Other ids, such as those of plug-ins, are computed from the name, and differ from all fixed ones.
  uint32_t hash = 2166136261;
  for (const char letter : name) hash = (hash ^ static_cast<uint8_t>(letter)) * 16777619;
  return 0x20000000 | (hash ^ hash >> 29) % (1 << 29);
}

}  // namespace kt
