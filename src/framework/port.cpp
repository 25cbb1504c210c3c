#include "framework/port.h"

#include <cstdlib>
#include <iostream>
#include <vector>

#include "foundations/text.h"

namespace kt {

namespace {

struct NullPort final : Port {
  bool connectTo(Port&) override { return false; }
};

void reportMismatch(ConnectorBase& from, ConnectorBase& to) {
  auto describe = [](const char* title, const ConnectorBase& connector) {
    std::cout << title << '"' << connector.getHierarchicalName() << "\" (" << connector.getTypeName() << ")"
              << std::endl;
  };
  std::cout << "Connecting '" << from.getName() << "' from " << from.getHierarchicalName() << " to "
            << to.getHierarchicalName() << " : FAILED" << std::endl
            << std::endl
            << "*** ERROR: incompatible '" << from.getName() << "' behavior in port protocols." << std::endl
            << "  Cannot connect the following two behaviors:" << std::endl;
  describe("    Source: ", from);
  describe("    Target: ", to);
  std::cout << std::endl << "----- detailed dumps of failing connectors -----" << std::endl;
  from.dump(std::cout);
  to.dump(std::cout);
  std::cout << "----- end detailed dumps of failing connectors -----" << std::endl << std::endl;
}

}  // namespace

Port& Port::null() {
  static NullPort port;
  return port;
}

const std::string& Port::getName() const {
  static const std::string unpublished = "(unpublished port)";
  const std::string& name = Node::getName();
  return name.empty() ? unpublished : name;
}

std::string_view Port::getProtocolId() const {
  return isQualifiedName(protocolId_) ? protocolId_ : std::string_view();
}

std::unique_ptr<Port> Port::clone() const {
  struct Clone final : Port {
    using Port::Port;
    std::vector<std::unique_ptr<ConnectorBase>> owned;
  };
  auto copy = std::make_unique<Clone>(protocolId_);
  for (const ConnectorBase* mine : behaviours()) {
    copy->owned.push_back(mine->clone(copy.get(), mine->getName()));
  }
  return copy;
}

void Port::addBehavior(ConnectorBase& connector) {
  (last_ ? last_->next_ : first_) = &connector;
  last_ = &connector;
}

ConnectorBase* Port::findBehaviour(std::string_view name) const {
  for (ConnectorBase* mine : behaviours()) {
    if (mine->getName() == name) return mine;
  }
  return nullptr;
}

bool Port::isCompatible(const Port& other) const {
  for (const ConnectorBase* mine : behaviours()) {
    const ConnectorBase* theirs = other.findBehaviour(mine->getName());
    if (!theirs || !mine->isCompatible(*theirs)) return false;
  }
  return true;
}

Port::Events& Port::events() {
  if (events_) return *events_;
  events_ = std::make_unique<Events>(this);
  for (const ConnectorBase* mine : behaviours()) {
    for (const auto* ends : {&mine->to_, &mine->from_}) {
      for (ConnectorBase* other : *ends) {
        if (other->port_) shareEvents(*other->port_);
      }
    }
  }
  return *events_;
}

void Port::shareEvents(Port& other) {
  Events& theirs = other.events();  // this may have called shareEvents() itself
  if (events().changing.isBoundTo(theirs.changing)) return;
  events_->changing.bind(theirs.changing);
  events_->changed.bind(theirs.changed);
}

bool Port::connectTo(Port& other) {
  if (&other == &null()) return false;
  if (events_ || other.events_) shareEvents(other);
  callIfBound(&Events::changing);
  for (ConnectorBase* mine : behaviours()) {
    ConnectorBase* theirs = other.findBehaviour(mine->getName());
    if (theirs && !mine->bind(*theirs)) {
      reportMismatch(*mine, *theirs);
      std::exit(1);
    }
  }
  callIfBound(&Events::changed);
  return true;
}

void Port::callIfBound(PeerConnector<void()> Events::*event) {
  if (events_ && !(*events_.*event).isUnbound()) (*events_.*event)();
}

void Port::disconnectFrom(Port& other) {
  callIfBound(&Events::changing);
  for (ConnectorBase* mine : behaviours()) {
    if (ConnectorBase* theirs = other.findBehaviour(mine->getName())) mine->unbind(*theirs);
  }
  callIfBound(&Events::changed);
  if (!events_ || !other.events_) return;
  events_->changing.unbind(other.events_->changing);
  events_->changed.unbind(other.events_->changed);
}

void Port::unbindAll() {
  callIfBound(&Events::changing);
  for (ConnectorBase* mine : behaviours()) mine->unbindAll();
  callIfBound(&Events::changed);
  if (!events_) return;
  events_->changing.unbindAll();
  events_->changed.unbindAll();
}

void Port::dump(std::ostream& out) {
  out << "<<< Port: " << getHierarchicalName() << std::endl;
  for (ConnectorBase* mine : behaviours()) mine->dump(out);
  portConnectionChanging().dump(out);
  portConnectionChanged().dump(out);
  if (const std::string_view id = getProtocolId(); !id.empty())
    out << "ProtocolID : Protocol[" << id << "]\n";
  out << ">>> Port: " << getHierarchicalName() << std::endl;
}

}  // namespace kt
