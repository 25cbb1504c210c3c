#include "bus/dvm/device_port.h"

#include <iostream>
#include <set>

namespace tq {

DVMPort::DVMPort(Bus& port, Side side, uint32_t index, DVMPortOwner& owner)
    : DVMNode("Unknown"), port_(port), side_(side), index_(index), owner_(owner) {
  if (side == Side::Slave) {
    bindings_ = {{&port.discoverDownstreamChildDVMNodes, answerDownstreamSearches(port)}};
    return;
  }
  const auto handleSnoops = [this](bool debug) {
    return [=, this](KWO::SnoopRequest* request) { owner_.handleSnoopRequest(index_, *request, debug); };
  };
  bindings_ = {{&port.discoverUpstreamParentDVMNodes, answerUpstreamSearches(port)},
               {&port.kwoSnoopRequest, port.kwoSnoopRequest.addBinding(handleSnoops(false))},
               {&port.debugKWOSnoopRequest, port.debugKWOSnoopRequest.addBinding(handleSnoops(true))}};
}

DVMPort::~DVMPort() {
  for (const auto& [connector, binding] : bindings_) connector->removeBinding(binding);
}

void DVMPort::discoverDVMNodes() {
  side_ == Side::Master ? searchDownstream(port_, index_) : searchUpstream(port_, index_);
}

bool DVMPort::sendDVMMessage(DVM::Message& message) {
  const auto response =
      side_ == Side::Master ? sendDVMMessageDownstream(message) : sendDVMMessageUpstream(message);
  return response == DVM::error_response_t::ok;
}

void DVMPort::printDVMReachability() {
  discoverDVMNodes();
  std::set<uint32_t> reached;
  for (const DVMNodeRecord& record : upstreamNodes()) reached.insert(record.port);
  for (const uint32_t item : reached) {
    std::cout << "tqbusslave_t: ===================  port_index " << index_ << " : item " << item
              << " -> 1\n";
  }
}

DVM::error_response_t DVMPort::deliver(DVM::Message& message) {
  return owner_.handleDVMMessage(index_, message) ? DVM::error_response_t::ok : DVM::error_response_t::error;
}

}  // namespace tq
