// The subsystem's system control registers: resets, start-up of the processors, debug authentication.
#pragma once

#include <array>
#include <memory>

#include "bus/masters/transaction_generator.h"
#include "bus/register_bank.h"
#include "components/component_type.h"
#include "framework/ports.h"

class KESTR3_SystemControl final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  static constexpr uint32_t kCpus = 4;
  static constexpr uint32_t kSoftwareRequest = 1 << 5;
  static constexpr uint32_t kMaskable = 0xFF02;  // other requests can't be masked

  void onBuilt() override;
  void onInit() override;
  void onReset(int level) override;

  void setSecureDebug(uint32_t bits) { changeSecureDebug(secureDebug_ | bits); }
  void clearSecureDebug(uint32_t bits) { changeSecureDebug(secureDebug_ & ~bits); }
  void changeSecureDebug(uint32_t bits);
  void updateDebugAuthenticationOutputs();

  void setRequest(uint32_t bit, bool active);
  void evaluateResetRequests();
  void requestSoftwareReset(uint32_t value);

  bool hasCpu(uint32_t cpu) const { return cpu < std::min(NUMCPU, kCpus); }
  void setVectorTable(uint32_t cpu, uint32_t address);
  void resetVectorTables();
  void writeCpuWait(uint32_t value);
  uint32_t readPowerMatrix(uint32_t offset);

  uint32_t NUMCPU;
  uint32_t NUMVMBANK;
  bool cpu0wait, cpu1wait, cpu2wait, cpu3wait;

  tq::TransactionMasterControl busmaster_control;
  std::array<kt::Signal, 4> authentication;  // dbgen, niden, spiden, spniden
  std::array<kt::Value, kCpus> initsvtor;
  std::array<kt::Signal, kCpus> cpuwait_out;
  kt::Signal po_reset, warm_reset;
  std::unique_ptr<tq::TransactionGenerator> powerMatrix_;

  uint32_t secureDebug_ = 0;  // two bits per signal: whether it is on, and whether its input decides instead
  uint32_t authenticationInputs_ = 0;  // a bit for each signal that is set
  uint32_t requests_ = 0;              // a bit for each request, as in the reset syndrome
  bool coldActive_ = false;
  bool coldRequested_ = false;  // until the reset that follows
  bool warmActive_ = false;
  uint32_t syndrome_ = 0;
  uint32_t mask_ = 0;
  uint32_t retained_ = 0;
  std::array<uint32_t, kCpus> vectorTables_{};
  uint32_t cpuWait_ = 0;
  uint32_t power_ = 0;
};
