// Read-only registers that tell software what the subsystem consists of, and which processor it runs on.
#pragma once

#include "bus/register_bank.h"
#include "components/component_type.h"

class KESTR3_SystemInfo final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  uint32_t configuration0() const;
  uint32_t configuration1() const;

  uint32_t NUMCPU;
  uint32_t NUMVMBANK;
  uint32_t VM_BANK_SIZE;
  bool CPU0_HAS_TCM, CPU1_HAS_TCM, CPU2_HAS_TCM, CPU3_HAS_TCM;
  uint32_t CPU0_TCM_BANK_NUM, CPU1_TCM_BANK_NUM, CPU2_TCM_BANK_NUM, CPU3_TCM_BANK_NUM;
  bool HAS_CRYPTO;
  bool HAS_NSS;
};

class KESTR_CPUIdentity final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  uint32_t identity() const;
  bool isPresent() const { return platform_type > 1; }

  uint32_t platform_type;
  uint32_t debugger_master_id;

  tq::RegisterBank device{*this, {.writes = tq::kWords}};
};
