// Routes bus traffic by its address. Whoever builds the bus maps ranges through "tqbus_m_range" and connects
// the port that each call answers.
#pragma once

#include <memory>
#include <vector>

#include "bus/channel.h"
#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

class BusDecoder final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  explicit BusDecoder(const kt::Creation& creation);

 private:
  /// A range of addresses and the window that it is seen as behind its port. A smaller window repeats.
  struct BusMapping final : Bus {
    BusMapping(std::string name, uint64_t start, uint64_t end, uint64_t remap, uint64_t windowSize)
        : start(start), end(end), remap(remap), windowSize(windowSize) {
      setName(std::move(name));
    }
    const uint64_t start;
    const uint64_t end;  // exclusive: the last byte of the address space is never part of a range
    const uint64_t remap;
    const uint64_t windowSize;
  };
  using Mappings = std::vector<std::unique_ptr<BusMapping>>;

  kt::Port* mapRange(uint64_t start, uint64_t last, uint64_t remapStart, uint64_t remapLast);
  kt::Port* mapDefault();
  void unmapRange(kt::Port* port);

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request);
  void bindUpstream(BusMapping& mapping);
  void mapChangedBehind(const BusMapping& mapping, Range changed);
  void tellMasters(uint64_t first, uint64_t end, size_t newer);

  AddressMapControl tqbus_m_range_;
  Bus tqbus_s_;
  Mappings mappings_;  // the newest one last: where ranges overlap, it wins
  std::unique_ptr<BusMapping> default_;
};

}  // namespace tq
