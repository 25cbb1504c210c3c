// Labels each access with the security of its address, which the attribution unit reports.
#pragma once

#include <memory>

#include "bus/interconnect/attributed_region.h"
#include "bus/interconnect/gate.h"
#include "bus/masters/transaction_generator.h"

class LabellerIdauSecurity final : public tq::Gate,
                                   private tq::BusMasterObserver,
                                   private tq::RemapTransactionIntermediary {
 public:
  static const kt::ComponentType& type();
  explicit LabellerIdauSecurity(const kt::Creation& creation) : Gate(creation) {}

 private:
  void onInit() override;

  uint32_t remap(tq::RemapRequest& request) override;
  AttributedRegion regionOf(uint64_t address);

  // For pages that belong to several regions: splits accesses at the end of each region.
  tq::Tx_Result read(uint64_t address, tq::DataTransferRecord& record, tq::Downstream& downstream) override;
  tq::Tx_Result write(uint64_t address, tq::DataTransferRecord& record, tq::Downstream& downstream) override;
  template <class Send>
  tq::Tx_Result inPieces(uint64_t address, tq::DataTransferRecord& record,
                         tq::TransactionAttributes attributes, Send send);

  /// The attribution unit has changed a range: first address in the upper 32 bits, last one in the lower 32.
  void invalidateRegion(uint64_t range);
  void invalidateRange(tq::Range addresses) override;

  tq::TransactionMasterControl idauMaster_;
  tq::TransactionMasterControl remapMaster_;
  std::unique_ptr<tq::TransactionGenerator> idau_;
  std::unique_ptr<tq::RandomContextTransactionGenerator> remapTarget_;
  KnownRegions regions_{[this](uint64_t address, AttributedRegion& region) {
    return idau_->readBurst(address, &region, 3, 4);
  }};
};
