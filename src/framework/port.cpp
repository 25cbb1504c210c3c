#include "framework/port.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

namespace kt {

namespace {

struct NullPort final : Port {
  bool connectTo(Port&) override { return false; }
};

void callIfBound(PeerConnector<void()>& event) {
  if (!event.isUnbound()) event();
}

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

ConnectorBase* Port::findBehaviour(std::string_view name) const {
  auto found = std::ranges::find(behaviours_, name, &ConnectorBase::getName);
  return found == behaviours_.end() ? nullptr : *found;
}

bool Port::isCompatible(const Port& other) const {
  return std::ranges::all_of(behaviours_, [&other](const ConnectorBase* mine) {
    const ConnectorBase* theirs = other.findBehaviour(mine->getName());
    return theirs && mine->isCompatible(*theirs);
  });
}

bool Port::connectTo(Port& other) {
  if (&other == &null()) return false;
  portConnectionChanging.bind(other.portConnectionChanging);
  portConnectionChanged.bind(other.portConnectionChanged);
  callIfBound(portConnectionChanging);
  for (ConnectorBase* mine : behaviours_) {
    ConnectorBase* theirs = other.findBehaviour(mine->getName());
    if (theirs && !mine->bind(*theirs)) {
      reportMismatch(*mine, *theirs);
      std::exit(1);
    }
  }
  callIfBound(portConnectionChanged);
  return true;
}

void Port::disconnectFrom(Port& other) {
  callIfBound(portConnectionChanging);
  for (ConnectorBase* mine : behaviours_) {
    if (ConnectorBase* theirs = other.findBehaviour(mine->getName())) mine->unbind(*theirs);
  }
  callIfBound(portConnectionChanged);
  portConnectionChanging.unbind(other.portConnectionChanging);
  portConnectionChanged.unbind(other.portConnectionChanged);
}

void Port::unbindAll() {
  callIfBound(portConnectionChanging);
  for (ConnectorBase* mine : behaviours_) mine->unbindAll();
  callIfBound(portConnectionChanged);
  portConnectionChanging.unbindAll();
  portConnectionChanged.unbindAll();
}

void Port::dump(std::ostream& out) {
  out << "<<< Port: " << getHierarchicalName() << std::endl;
  for (ConnectorBase* mine : behaviours_) mine->dump(out);
  portConnectionChanging.dump(out);
  portConnectionChanged.dump(out);
  if (!protocolId_.empty()) out << "ProtocolID : Protocol[" << protocolId_ << "]\n";
  out << ">>> Port: " << getHierarchicalName() << std::endl;
}

}  // namespace kt
