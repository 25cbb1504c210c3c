// A junction in the bus at which another component decides. The owner implements `remap` on the control port;
// the mapper routes the traffic, and tells the masters when earlier answers are no longer valid.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "bus/bus_node.h"
#include "bus/interconnect/mapper_messages.h"
#include "bus/interconnect/remap_request.h"
#include "bus/map_changes.h"
#include "bus/ports.h"
#include "components/component_type.h"
#include "trace/event_source.h"

namespace tq {

class TQBusMapper : public kt::WroughtComponent, public BusNode {
 public:
  // modifier() has one output, "tqbus_m", for owners that only pass, change or refuse accesses. The others
  // have several, "tqbus_m[0]" and so on.
  static const kt::ComponentType& modifier();
  static const kt::ComponentType& modifierx2();
  static const kt::ComponentType& router();
  static const kt::ComponentType& router128();
  /// Has 256 inputs, "tqbus_s[0]" and so on, and 257 outputs. The owner can tell the inputs apart.
  static const kt::ComponentType& crossBar();

 protected:
  TQBusMapper(const kt::Creation& creation, uint32_t inputs, uint32_t outputs);

 private:
  template <uint32_t inputs, uint32_t outputs>
  struct WithPorts;
  template <uint32_t inputs, uint32_t outputs>
  static const kt::ComponentType& typeWith(const char* description);

  /// Traffic from one of the input ports.
  struct Input {
    Input(TQBusMapper& mapper, uint32_t index) : mapper(mapper), index(index) {}
    template <class Access>
    Tx_Result access(DownstreamRequest<Access>& request) {
      return mapper.access(request, index);
    }
    void answerProbe() { mapper.answerProbe(); }

    TQBusMapper& mapper;
    const uint32_t index;
    MapChanges changes{mapper.tqbus_s_[index]};
  };

  template <class Access>
  Tx_Result access(DownstreamRequest<Access>& request, uint32_t input);
  template <class Access>
  Tx_Result passTo(Bus& output, const RemapRequest& question, DownstreamRequest<Access>& request);
  void discoverOutputs() override {
    for (Bus& output : tqbus_m_) {
      if (!output.doReadAccess.isUnbound()) discoverDownstream(output);
    }
  }
  void tellMasters(Range changed);
  void setReset(bool asserted);
  void onReset(int) override { messages_.discoverNeighbours(); }

  const std::unique_ptr<Bus[]> ports_;
  const std::span<Bus> tqbus_s_, tqbus_m_;
  std::vector<Input> inputs_;
  TQBusMapperControl control_;
  MapperMessages messages_;
  kt::Signal reset_;
  /// Never fired here, but listeners expect the source at every mapper.
  kt::EventSource<bool, bool, bool> deadlock_{"ArchMsg.Warning.BusDeadlockDetected",
                                              "A potential bus deadlock has been detected",
                                              {{"SLAVE_RESET", "Downstream bus slave reset"},
                                               {"INTERCONNECT_RESET", "Downstream bus interconnect reset"},
                                               {"INTERMEDIARY_RESET", "Bus mapper intermediary reset"}}};
  kt::EventSource<> activeDuringReset_{
      "ArchMsg.Error.BusActiveDuringReset",
      "Transactions recieved at the bus slave port whilst reset was asserted"};
  bool inReset_ = false;
  bool hasWarned_ = false;  // of an output that leads nowhere
  bool resetSeen_ = false;
  bool trafficSeen_ = false;
};

}  // namespace tq
