// Lets a device send and receive maintenance messages, and receive snoops, on one of its bus ports:
//
//   tq::DVMPort port_{tqbus_m_, tq::DVMPort::Side::Master, 0, *this};
//   ...
//   port_.discoverDVMNodes();  // at a reset, when the bus is complete
//   port_.sendDVMMessage(message);
#pragma once

#include "bus/dvm/node.h"
#include "bus/snoop_request.h"

namespace tq {

/// A device that has such ports. It tells them apart by their index.
class DVMPortOwner {
 public:
  virtual ~DVMPortOwner() = default;
  /// Return false to refuse the message; its sender is told.
  virtual bool handleDVMMessage(uint32_t port, DVM::Message& message) = 0;
  /// Only master ports get snoops.
  virtual void handleSnoopRequest(uint32_t /*port*/, KWO::SnoopRequest& /*request*/, bool /*debug*/) {}
};

class DVMPort final : private DVMNode {
 public:
  enum class Side { Master, Slave };  // a master's port reaches slaves, and a slave's port masters

  DVMPort(Bus& port, Side side, uint32_t index, DVMPortOwner& owner);
  ~DVMPort() override;

  /// Finds the nodes that the port reaches. Until then, it sends to none.
  void discoverDVMNodes();
  /// Returns false if one of them refuses the message.
  bool sendDVMMessage(DVM::Message& message);
  /// Prints on standard output whether a slave port reaches any node.
  void printDVMReachability();

 private:
  DVM::error_response_t deliver(DVM::Message& message);
  DVM::error_response_t handleDVMMessageFromDownstream(DVMNode&, uint32_t, DVM::Message& message) override {
    return deliver(message);
  }
  DVM::error_response_t handleDVMMessageFromUpstream(DVMNode&, uint32_t, DVM::Message& message) override {
    return deliver(message);
  }

  Bus& port_;
  const Side side_;
  const uint32_t index_;
  DVMPortOwner& owner_;
  std::vector<std::pair<kt::ConnectorBase*, kt::Delegate>> bindings_;  // to the bus port
};

}  // namespace tq
