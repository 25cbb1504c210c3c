// Fills the holes of an address map: reports accesses that go there, and answers or refuses them.
#pragma once

#include "bus/ports.h"
#include "components/component_type.h"

class WarningMemory final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  tq::Tx_Result read(tq::ReadTransaction transaction);
  tq::Tx_Result write(tq::WriteTransaction transaction);
  tq::Tx_Result debugRead(tq::ReadTransaction transaction);
  tq::Tx_Result debugWrite(tq::WriteTransaction transaction);

  bool warn_on_reads = true;
  bool warn_on_writes = true;
  bool abort_on_reads = false;
  bool abort_on_writes = false;
  int64_t read_data = 0;
  std::string warning;
};
