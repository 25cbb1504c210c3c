// A port: the behaviours of one protocol that a component offers to the outside.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "framework/connector.h"
#include "framework/node.h"

namespace kt {

/// Base of every protocol. A protocol is a struct whose members are its connectors:
///
///   struct Signal : kt::Port {
///     Signal() : Port("ZURN::kt.Signal") {}
///     kt::PeerConnector<void(State)> setValue{this, "setValue"};
///   };
///
/// Connecting two ports binds the behaviours that have the same name on both sides.
class Port : public Node {
 public:
  explicit Port(std::string_view protocolId = {}) : Node("(unpublished port)"), protocolId_(protocolId) {}

  std::string_view getProtocolId() const { return protocolId_; }
  std::span<ConnectorBase* const> behaviours() const { return behaviours_; }
  ConnectorBase* findBehaviour(std::string_view name) const;

  /// True when every behaviour of this port has a fitting one in the other.
  bool isCompatible(const Port& other) const;
  /// Connects from this port to the other. A behaviour of the same name but of another kind ends the program
  /// with a report; the null port refuses with false.
  virtual bool connectTo(Port& other);
  void disconnectFrom(Port& other);
  void unbindAll();
  void dump(std::ostream& out);

  /// What a failed `findPort` answers: every connection is refused.
  static Port& null();

 private:
  friend class ConnectorBase;
  friend class Component;  // names the port when it publishes it
  void addBehavior(ConnectorBase& connector) { behaviours_.push_back(&connector); }

  const std::string_view protocolId_;
  std::vector<ConnectorBase*> behaviours_;

 public:
  /// Called around every connection and disconnection of this port.
  PeerConnector<void()> portConnectionChanging{this, "portConnectionChanging", false};
  PeerConnector<void()> portConnectionChanged{this, "portConnectionChanged", false};
};

}  // namespace kt
