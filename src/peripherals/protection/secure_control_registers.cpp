// The registers of the security configuration, bank by bank.
#include "peripherals/protection/secure_control.h"

using kt::constant;
using kt::reads;
using kt::readsWrites;
using kt::writes;

std::vector<kt::Register> KALU2_SecureCtrl::registers() {
  using Ctrl = KALU2_SecureCtrl;
  // A register that only the filter uses
  auto filter = [](uint32_t Ctrl::*word) {
    return readsWrites(word, [word](Ctrl& ctrl, uint32_t value) {
      ctrl.*word = value;
      ctrl.forgetRoutes();
    });
  };
  // A setting of one peripheral protection controller
  auto word = [](uint32_t PeripheralControl::*word, uint32_t controller) {
    return readsWrites([=](Ctrl& ctrl) { return ctrl.controllers_[controller].*word; },
                       [=](Ctrl& ctrl, uint32_t value) { ctrl.writeController(controller, word, value); });
  };
  auto nonSecure = [&](uint32_t controller) { return word(&PeripheralControl::nonSecure, controller); };
  auto secureUser = [&](uint32_t controller) {
    return word(&PeripheralControl::securePrivileges, controller);
  };
  auto nonSecureUser = [&](uint32_t controller) {
    return word(&PeripheralControl::nonSecurePrivileges, controller);
  };
  // A memory of the board
  auto part = [](BoardMemory Ctrl::*memory, auto read, auto write) {
    return readsWrites([=](Ctrl& ctrl) { return std::invoke(read, ctrl.*memory); },
                       [=](Ctrl& ctrl, uint32_t value) { std::invoke(write, ctrl.*memory, value); });
  };
  using Memory = BoardMemory;
  auto ignored = [](Memory&, uint32_t) {};
  auto controlOf = [=](auto memory) { return part(memory, &Memory::readControl, &Memory::writeControl); };
  auto windowFirstOf = [=](auto memory) {
    return part(memory, &Memory::windowFirst, &Memory::writeWindowFirst);
  };
  auto windowLastOf = [=](auto memory) {
    return part(memory, &Memory::windowLast, &Memory::writeWindowLast);
  };
  auto lastIndexOf = [=](auto memory) { return part(memory, &Memory::lastIndex, ignored); };
  auto blockConfigOf = [=](auto memory) { return part(memory, &Memory::blockConfig, ignored); };
  auto indexOf = [=](auto memory) { return part(memory, &Memory::index, &Memory::writeIndex); };
  auto tableOf = [=](auto memory) { return part(memory, &Memory::readTable, &Memory::writeTable); };
  constexpr auto flash = &Ctrl::codeMemory_, sram = &Ctrl::sram_;
  // A group of interrupts
  auto statusOf = [](InterruptGroup Ctrl::*group) {
    return reads([group](Ctrl& ctrl) { return (ctrl.*group).latched; });
  };
  auto clearOf = [](InterruptGroup Ctrl::*group) {
    return writes([group](Ctrl& ctrl, uint32_t value) { (ctrl.*group).clear(value); });
  };
  auto enableOf = [](InterruptGroup Ctrl::*group) {
    return readsWrites([group](Ctrl& ctrl) { return (ctrl.*group).enabled; },
                       [group](Ctrl& ctrl, uint32_t value) { (ctrl.*group).enable(value); });
  };
  constexpr auto ppc = &Ctrl::ppc_, msc = &Ctrl::msc_, bridge = &Ctrl::bridge_;

  return {
      // ---- The board's bank for secure software. Of each set of four registers, only the first is in use.
      {0x000,
       "CTRL",
       readsWrites(&Ctrl::CTRL, &Ctrl::writeControl),
       "Debug Authentication and Default Slave Control",
       {.atReset = 0x0001000F}},
      {0x00C,
       "CPUWAIT",
       readsWrites(&Ctrl::CPUWAIT, &Ctrl::writeCpuWait),
       "Cpu Wait Control",
       {.atReset = 2}},
      {0x008,
       "SecErrState",
       readsWrites(&Ctrl::SecErrState, &Ctrl::clearErrors),
       "Secure Error (SecureErrorIRQ) status",
       {.atReset = 0}},
      {0x020,
       "QLTSELCTRL0",
       readsWrites(&Ctrl::QLTSELCTRL0, &Ctrl::writeSelection),
       "QLTSELCTRL0",
       {.writable = 0x0003830F, .atReset = 0}},
      {0x024, "QLTSELCTRL1", constant(0), "QLTSELCTRL1"},
      {0x028, "QLTSELCTRL2", constant(0), "QLTSELCTRL2"},
      {0x02C, "QLTSELCTRL3", constant(0), "QLTSELCTRL3"},
      {0x030,
       "QRMSELCTRL0",
       filter(&Ctrl::QRMSELCTRL0),
       "QRMSELCTRL0",
       {.writable = 0x811F0177, .atReset = 0}},
      {0x034, "QRMSELCTRL1", constant(0), "QRMSELCTRL1"},
      {0x038, "QRMSELCTRL2", constant(0), "QRMSELCTRL2"},
      {0x03C, "QRMSELCTRL3", constant(0), "QRMSELCTRL3"},
      {0x040,
       "QLTSAPCTRL0",
       filter(&Ctrl::QLTSAPCTRL0),
       "QLTSAPCTRL0",
       {.writable = 0x0001830F, .atReset = 0}},
      {0x044, "QLTSAPCTRL1", constant(0), "QLTSAPCTRL1"},
      {0x048, "QLTSAPCTRL2", constant(0), "QLTSAPCTRL2"},
      {0x04C, "QLTSAPCTRL3", constant(0), "QLTSAPCTRL3"},
      {0x050,
       "QRMSAPCTRL0",
       filter(&Ctrl::QRMSAPCTRL0),
       "QRMSAPCTRL0",
       {.writable = 0x811F0177, .atReset = 0}},
      {0x054, "QRMSAPCTRL1", constant(0), "QRMSAPCTRL1"},
      {0x058, "QRMSAPCTRL2", constant(0), "QRMSAPCTRL2"},
      {0x05C, "QRMSAPCTRL3", constant(0), "QRMSAPCTRL3"},
      // ---- The board's bank for non-secure software
      {kBoardNonSecure + 0x030,
       "QLTNSAPCTRL0",
       filter(&Ctrl::QLTNSAPCTRL0),
       "QLTNSAPCTRL0",
       {.writable = 0x0001830F, .atReset = 0}},
      {kBoardNonSecure + 0x040,
       "QRMNSAPCTRL0",
       filter(&Ctrl::QRMNSAPCTRL0),
       "QRMNSAPCTRL0",
       {.writable = 0x0001830F, .atReset = 0}},
      // ---- The memories of the board, in its secure bank
      {0x1000, "FLASH_CTRL", controlOf(flash), "Flash Gating Control register"},
      {0x1008, "FLASH_WMK_RBAR", windowFirstOf(flash), "Flash Non-Secure region watermark Base"},
      {0x100C, "FLASH_WMK_RLAR", windowLastOf(flash), "Flash Non-Secure region watermark Limit"},
      {0x1010, "FLASH_BLK_MAX", lastIndexOf(flash), "Flash Maximum value of block based index register"},
      {0x1014, "FLASH_BLK_CFG", blockConfigOf(flash), "Flash Block size Configuration Register"},
      {0x1018, "FLASH_BLK_IDX", indexOf(flash),
       "Flash Block Index value for accessing block basesd look up table"},
      {0x101C, "FLASH_BLK_LUT", tableOf(flash), "Flash Block based gating Look Up Table"},
      {0x3000, "SRAM_CTRL", controlOf(sram), "SRAM Gating Control register"},
      {0x3008, "SRAM_WMK_RBAR", windowFirstOf(sram), "SRAM Non-Secure region watermark Base"},
      {0x300C, "SRAM_WMK_RLAR", windowLastOf(sram), "SRAM Non-Secure region watermark Limit"},
      {0x3010, "SRAM_BLK_MAX", lastIndexOf(sram), "SRAM Maximum value of block based index register"},
      {0x3014, "SRAM_BLK_CFG", blockConfigOf(sram), "SRAM Block size Configuration Register"},
      {0x3018, "SRAM_BLK_IDX", indexOf(sram),
       "SRAM Block Index value for accessing block basesd look up table"},
      {0x301C, "SRAM_BLK_LUT", tableOf(sram), "SRAM Block based gating Look Up Table"},
      // ---- The subsystem's bank for secure software
      {kSubsystemSecure + 0x10,
       "SECRESPCFG",
       readsWrites(&Ctrl::SECRESPCFG, &Ctrl::writeResponse),
       "Security Violation Response Configuration Register",
       {.writable = 1, .atReset = 0}},
      {kSubsystemSecure + 0x14,
       "NSCCFG",
       readsWrites(&Ctrl::NSCCFG, &Ctrl::writeCallable),
       "Non Secure Callable Configuration for IDAU",
       {.writable = 3}},
      {kSubsystemSecure + 0x1C, "SECMPCINTSTATUS", statusOf(&Ctrl::mpc_), "Secure MPC Interrupt Status"},
      {kSubsystemSecure + 0x20, "SECPPCINTSTAT", statusOf(ppc), "Secure PPC Interrupt Status"},
      {kSubsystemSecure + 0x24, "SECPPCINTCLR", clearOf(ppc), "Secure PPC Interrupt Clear"},
      {kSubsystemSecure + 0x28, "SECPPCINTEN", enableOf(ppc), "Secure PPC Interrupt Enable"},
      {kSubsystemSecure + 0x30, "SECMSCINTSTAT", statusOf(msc), "Secure MSC Interrupt Status"},
      {kSubsystemSecure + 0x34, "SECMSCINTCLR", clearOf(msc), "Secure MSC Interrupt Clear"},
      {kSubsystemSecure + 0x38, "SECMSCINTEN", enableOf(msc), "Secure MSC Interrupt Enable"},
      {kSubsystemSecure + 0x40, "BRGINTSTAT", statusOf(bridge), "Bridge Buffer Error Interrupt Status"},
      {kSubsystemSecure + 0x44, "BRGINTCLR", clearOf(bridge), "Bridge Buffer Error Interrupt Clear"},
      {kSubsystemSecure + 0x48, "BRGINTEN", enableOf(bridge), "Bridge Buffer Error Interrupt Enable"},
      {kSubsystemSecure + 0x50, "QLTNSPPC0", constant(0),
       "Non-Secure Access QLT slave Peripheral Protection Control #0"},
      {kSubsystemSecure + 0x60, "QLTNSPPCEXP0", nonSecure(0),
       "Expansion 0 Non-Secure Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x64, "QLTNSPPCEXP1", nonSecure(1),
       "Expansion 1 Non-Secure Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x68, "QLTNSPPCEXP2", nonSecure(2),
       "Expansion 2 Non-Secure Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x6C, "QLTNSPPCEXP3", nonSecure(3),
       "Expansion 3 Non-Secure Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x70, "QRMNSPPC0", nonSecure(4),
       "Non-Secure Access QRM slave Peripheral Protection Control #0"},
      {kSubsystemSecure + 0x74, "QRMNSPPC1", nonSecure(5),
       "Non-Secure Access QRM slave Peripheral Protection Control #1"},
      {kSubsystemSecure + 0x80, "QRMNSPPCEXP0", nonSecure(8),
       "Expansion 0 Non-Secure Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x84, "QRMNSPPCEXP1", nonSecure(9),
       "Expansion 1 Non-Secure Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x88, "QRMNSPPCEXP2", nonSecure(10),
       "Expansion 2 Non-Secure Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x8C, "QRMNSPPCEXP3", nonSecure(11),
       "Expansion 3 Non-Secure Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0x90, "QLTSPPPC0", constant(0),
       "Secure Unprivileged Access QLT slave Peripheral Protection Control #0"},
      {kSubsystemSecure + 0xA0, "QLTSPPPCEXP0", secureUser(0),
       "Expansion 0 Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xA4, "QLTSPPPCEXP1", secureUser(1),
       "Expansion 1 Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xA8, "QLTSPPPCEXP2", secureUser(2),
       "Expansion 2 Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xAC, "QLTSPPPCEXP3", secureUser(3),
       "Expansion 3 Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xB0, "QRMSPPPC0", secureUser(4),
       "Secure Unprivileged Access QRM slave Peripheral Protection Control #0"},
      {kSubsystemSecure + 0xB4, "QRMSPPPC1", secureUser(5),
       "Secure Unprivileged Access QRM slave Peripheral Protection Control #1"},
      {kSubsystemSecure + 0xC0, "QRMSPPPCEXP0", secureUser(8),
       "Expansion 0 Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xC4, "QRMSPPPCEXP1", secureUser(9),
       "Expansion 1 Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xC8, "QRMSPPPCEXP2", secureUser(10),
       "Expansion 2 Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xCC, "QRMSPPPCEXP3", secureUser(11),
       "Expansion 3 Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemSecure + 0xD0,
       "NSMSCEXP",
       readsWrites(&Ctrl::NSMSCEXP, &Ctrl::writeDmaSecurity),
       "Expansion MSC Non-Secure Configuration",
       {.writable = 0xFFFF0000, .atReset = 0}},
      {kSubsystemSecure + 0xFD0, "PID4", constant(0x04), "Peripheral ID 4"},
      {kSubsystemSecure + 0xFE0, "PID0", constant(0x52), "Peripheral ID 0"},
      {kSubsystemSecure + 0xFE4, "PID1", constant(0xB8), "Peripheral ID 1"},
      {kSubsystemSecure + 0xFE8, "PID2", constant(0x2B), "Peripheral ID 2"},
      {kSubsystemSecure + 0xFEC, "PID3", constant(0x00), "Peripheral ID 3"},
      {kSubsystemSecure + 0xFF0, "CID0", constant(0x0D), "Component ID 0"},
      {kSubsystemSecure + 0xFF4, "CID1", constant(0xF0), "Component ID 1"},
      {kSubsystemSecure + 0xFF8, "CID2", constant(0x05), "Component ID 2"},
      {kSubsystemSecure + 0xFFC, "CID3", constant(0xB1), "Component ID 3"},
      // ---- The subsystem's bank for non-secure software
      {kSubsystemNonSecure + 0x90, "QLTNSPPPC0", constant(0),
       "Non-Secure Unprivileged Access QLT slave Peripheral Protection Control #0"},
      {kSubsystemNonSecure + 0xA0, "QLTNSPPPCEXP0", nonSecureUser(0),
       "Expansion 0 Non-Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xA4, "QLTNSPPPCEXP1", nonSecureUser(1),
       "Expansion 1 Non-Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xA8, "QLTNSPPPCEXP2", nonSecureUser(2),
       "Expansion 2 Non-Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xAC, "QLTNSPPPCEXP3", nonSecureUser(3),
       "Expansion 3 Non-Secure Unprivileged Access QLT slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xB0, "QRMNSPPPC0", nonSecureUser(4),
       "Non-Secure Unprivileged Access QRM slave Peripheral Protection Control #0"},
      {kSubsystemNonSecure + 0xB4, "QRMNSPPPC1", nonSecureUser(5),
       "Non-Secure Unprivileged Access QRM slave Peripheral Protection Control #1"},
      {kSubsystemNonSecure + 0xC0, "QRMNSPPPCEXP0", nonSecureUser(8),
       "Expansion 0 Non-Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xC4, "QRMNSPPPCEXP1", nonSecureUser(9),
       "Expansion 1 Non-Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xC8, "QRMNSPPPCEXP2", nonSecureUser(10),
       "Expansion 2 Non-Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xCC, "QRMNSPPPCEXP3", nonSecureUser(11),
       "Expansion 3 Non-Secure Unprivileged Access QRM slave Peripheral Protection Control"},
      {kSubsystemNonSecure + 0xFD0, "PIDR4", constant(0x04), "Peripheral ID 4"},
      {kSubsystemNonSecure + 0xFE0, "PIDR0", constant(0x53), "Peripheral ID 0"},
      {kSubsystemNonSecure + 0xFE4, "PIDR1", constant(0xB8), "Peripheral ID 1"},
      {kSubsystemNonSecure + 0xFE8, "PIDR2", constant(0x0B), "Peripheral ID 2"},
      {kSubsystemNonSecure + 0xFEC, "PIDR3", constant(0x00), "Peripheral ID 3"},
      {kSubsystemNonSecure + 0xFF0, "CIDR0", constant(0x0D), "Component ID 0"},
      {kSubsystemNonSecure + 0xFF4, "CIDR1", constant(0xF0), "Component ID 1"},
      {kSubsystemNonSecure + 0xFF8, "CIDR2", constant(0x05), "Component ID 2"},
      {kSubsystemNonSecure + 0xFFC, "CIDR3", constant(0xB1), "Component ID 3"},
  };
}
