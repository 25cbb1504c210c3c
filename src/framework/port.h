// A port: the behaviours of one protocol that a component offers to the outside.
#pragma once

#include <memory>
#include <string>
#include <string_view>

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
///
/// If many files include a protocol, its constructor and destructor belong into a source file. Otherwise, the
/// compiler generates the code of its connectors for each of these files.
class Port : public Node {
 public:
  /// An id that isn't a qualified name counts as missing.
  explicit Port(std::string_view protocolId = {}) : protocolId_(protocolId) {}

  const std::string& getName() const override;
  std::string_view getProtocolId() const;
  /// The behaviours, in the order of the protocol: `for (ConnectorBase* behaviour : port.behaviours())`.
  auto behaviours() const { return Behaviours{first_}; }
  ConnectorBase* findBehaviour(std::string_view name) const;

  /// True if the other port has a compatible behaviour for each one of this port.
  bool isCompatible(const Port& other) const;
  /// Connects this port to the other. If they have behaviours of the same name but of different kinds,
  /// reports this and ends the program. Returns false for the null port.
  virtual bool connectTo(Port& other);
  void disconnectFrom(Port& other);
  void unbindAll();
  void dump(std::ostream& out);
  /// Returns a new, unconnected port of the same protocol. It owns its connectors.
  std::unique_ptr<Port> clone() const;

  /// The port that a failed `findPort` returns. It refuses every connection.
  static Port& null();

  /// Called before and after each connection or disconnection of this port, or of a port connected to it.
  PeerConnector<void()>& portConnectionChanging() { return events().changing; }
  PeerConnector<void()>& portConnectionChanged() { return events().changed; }

 private:
  friend class ConnectorBase;
  friend class Component;  // names the port when it publishes it
  void addBehavior(ConnectorBase& connector);

  struct Behaviours {
    struct Iterator {
      ConnectorBase* at;
      ConnectorBase* operator*() const { return at; }
      Iterator& operator++() { return at = at->next_, *this; }
      bool operator==(const Iterator&) const = default;
    };
    ConnectorBase* first;
    Iterator begin() const { return {first}; }
    Iterator end() const { return {nullptr}; }
  };

  /// Few ports are watched: the events only exist if they are used, here or in a connected port.
  struct Events {
    explicit Events(Port* port)
        : changing(port, "portConnectionChanging", false), changed(port, "portConnectionChanged", false) {}
    PeerConnector<void()> changing;
    PeerConnector<void()> changed;
  };
  Events& events();
  void shareEvents(Port& other);
  void callIfBound(PeerConnector<void()> Events::*event);

  const std::string_view protocolId_;
  ConnectorBase* first_ = nullptr;
  ConnectorBase* last_ = nullptr;
  std::unique_ptr<Events> events_;
};

}  // namespace kt
