// What a bus mapper does with snoops and maintenance messages. The component that creates the mapper decides
// with parameters, which users don't see:
//
//   .children = {{"mapper", TQBusMapper::modifier(), {{"handling_of_upstream_snoop_requests", "handle"}}}}
//
//   "forward"    passes them on; the default
//   "terminate"  drops them
//   "handle"     gives them to the controller, which may pass them on
#pragma once

#include <span>

#include "bus/dvm/node.h"
#include "framework/component.h"
#include "framework/params.h"

namespace tq {

/// Of the mapper's inputs, only the first forwards messages and snoops. The controller can send to all of
/// them.
class MapperMessages final : private DVMNode {
 public:
  MapperMessages(kt::Component& mapper, const kt::Params& params, TQBusMapperControl& control,
                 std::span<Bus> inputs, std::span<Bus> outputs);

  /// Finds the neighbours in the network of maintenance messages. Ends the program if the controller has to
  /// handle messages but doesn't implement that.
  void discoverNeighbours();

 private:
  // The values of the parameters, in the order of their texts.
  enum Mode : uint32_t { Unknown = 0, Forward = 1, Terminate = 2, Handle = 3 };
  struct Modes {
    uint32_t fromUpstream, fromDownstream, snoops, mapChanges;
  };
  static Modes readModes(kt::Component& mapper, const kt::Params& params);

  void serveController();
  void inject(uint32_t input, KWO::SnoopRequest* request, bool debug);
  void print(std::ostream& out, const std::string& prefix);
  void expectHandlers();

  DVM::error_response_t handleDVMMessageFromDownstream(DVMNode& sender, uint32_t arc,
                                                       DVM::Message& message) override;
  DVM::error_response_t handleDVMMessageFromUpstream(DVMNode& sender, uint32_t arc,
                                                     DVM::Message& message) override;

  TQBusMapperControl& control_;
  const std::span<Bus> inputs_, outputs_;
  const Modes modes_;
  bool hasSearched_ = false;
};

}  // namespace tq
