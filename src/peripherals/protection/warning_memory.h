// Fills the holes of an address map: reports what goes there, and answers or refuses it.
#pragma once

#include "bus/ports.h"
#include "components/component_type.h"

class WarningMemory final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  explicit WarningMemory(const kt::Creation& creation);

 private:
  tq::Tx_Result read(const tq::ReadTransaction& transaction) const;
  tq::Tx_Result write() const { return abort_on_writes ? tq::Tx_Result::SLVERR : tq::Tx_Result::OK; }
  void reportRead(const tq::ReadTransaction& transaction);
  void reportWrite(const tq::WriteTransaction& transaction);

  tq::Device device_;
  bool warn_on_reads = true;
  bool warn_on_writes = true;
  bool abort_on_reads = false;
  bool abort_on_writes = false;
  int64_t read_data = 0;
  std::string warning;
};
