// Stands between a master and its bus, and serves from fast memory what lies there.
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
  /// The memory that the bus leads to, when it is one piece and may be read and written.
  uint8_t* askPlatform(const tq::TransactionAttributes& attributes, tq::Range slab);

  BusMaster& store_;
  tq::Bus& bus_;
};

}  // namespace FastRAM
