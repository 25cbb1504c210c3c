// Sits between a master and its bus, and serves accesses to fast memory itself.
#pragma once

#include "bus/channel.h"
#include "bus/fastmem/fast_ram_store.h"
#include "bus/ports.h"

namespace FastRAM {

class FastPort final : public tq::Bus {
 public:
  FastPort(BusMaster& store, tq::Bus& bus);

 private:
  template <class Access>
  tq::Tx_Result access(tq::DownstreamRequest<Access>& request);
  /// The platform's memory for a slab; null unless it is contiguous and can be read and written.
  uint8_t* askPlatform(const tq::TransactionAttributes& attributes, tq::Range slab);

  BusMaster& store_;
  tq::Bus& bus_;
};

}  // namespace FastRAM
