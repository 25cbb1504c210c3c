// Routes bus traffic by its address. To build a bus, map ranges through "tqbus_m_range", and connect the port
// that each call returns.
#pragma once

#include <memory>
#include <vector>

#include "bus/bus_node.h"
#include "bus/channel.h"
#include "bus/map_changes.h"
#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

class BusDecoder final : public kt::WroughtComponent, public BusNode {
 public:
  static const kt::ComponentType& type();
  explicit BusDecoder(const kt::Creation& creation);

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request);

 private:
  /// A range of addresses, and the window behind its port to which it is mapped. A smaller window repeats.
  struct BusMapping final : Bus {
    BusMapping(std::string name, Range range, Range window) : range(range), window(window) {
      setName(std::move(name));
    }
    const Range range;
    const Range window;
  };
  using Mappings = std::vector<std::unique_ptr<BusMapping>>;

  kt::Port* mapRange(uint64_t start, uint64_t last, uint64_t remapStart, uint64_t remapLast);
  kt::Port* mapDefault();
  void unmapRange(kt::Port* port);

  std::string details() const override { return "ports = " + std::to_string(mappings_.size()); }
  void discoverOutputs() override;
  void reportMisrouted();
  void bindUpstream(BusMapping& mapping);
  void mapChangedBehind(const BusMapping& mapping, Range changed);
  void tellMasters(Range changed, size_t firstNewer);

  AddressMapControl tqbus_m_range_;
  Bus tqbus_s_;
  MapChanges changes_{tqbus_s_};
  Mappings mappings_;  // if ranges overlap, the last one wins
  std::unique_ptr<BusMapping> default_;
};

}  // namespace tq
