#include "framework/connector.h"

#include <algorithm>
#include <iostream>

#include "framework/port.h"

namespace kt {

namespace {

template <class List>
void list(std::ostream& out, const List& connectors) {
  if (connectors.empty()) {
    out << std::endl;
    return;
  }
  out << ": " << std::endl;
  for (const ConnectorBase* connector : connectors)
    out << "    " << connector->getHierarchicalName() << std::endl;
}

/// Counts the implementations that take a call id, or those that don't.
template <class List>
ptrdiff_t count(const List& behaviours, bool withCallId) {
  return std::ranges::count_if(behaviours, [=](const auto& one) { return one.takesCallId == withCallId; });
}

}  // namespace

ConnectorBase::ConnectorBase(Role role, Port* port, std::string_view name, bool listed)
    : role_(role), port_(port), name_(name) {
  if (port && listed) port->addBehavior(*this);
}

ConnectorBase::~ConnectorBase() {
  for (ConnectorBase* other : to_) (role_ == Role::Peer ? other->to_ : other->from_).remove(this);
  for (ConnectorBase* other : from_) other->to_.remove(this);
  if (role_ != Role::Peer) {
    for (ConnectorBase* dependant : dependants()) dependant->invalidate();
  } else if (group_) {
    std::erase(*group_, this);
    if (!group_->empty()) group_->front()->invalidate();
  }
}

std::string ConnectorBase::getHierarchicalName() const {
  return port_ ? port_->getHierarchicalName() + "." + std::string(name_) : std::string(name_);
}

std::string ConnectorBase::getTypeName() const { return typeName(typeid(*this)); }

bool ConnectorBase::isCompatible(const ConnectorBase& other) const { return typeid(*this) == typeid(other); }

bool ConnectorBase::bind(ConnectorBase& other) {
  if (!isCompatible(other)) return false;
  if (role_ == Role::Peer) {
    invalidate();
    other.invalidate();
    to_.add(&other);
    other.to_.add(this);
    return true;
  }
  to_.add(&other);
  other.from_.add(this);
  ConnectorBase& dependant = role_ == Role::Slave ? *this : other;
  if (!dependant.local_) dependant.invalidate();
  return true;
}

bool ConnectorBase::unbind(ConnectorBase& other) {
  if (!isCompatible(other)) return false;
  // Invalidate first: the old connections are needed to find the whole peer group.
  (role_ == Role::Master ? other : *this).invalidate();
  if (role_ == Role::Peer) other.invalidate();
  to_.remove(&other);
  (role_ == Role::Peer ? other.to_ : other.from_).remove(this);
  return true;
}

bool ConnectorBase::isBoundTo(const ConnectorBase& other) const { return to_.contains(&other); }

void ConnectorBase::unbindAll() {
  while (!to_.empty()) unbind(*to_[to_.size() - 1]);
  while (!from_.empty()) from_[from_.size() - 1]->unbind(*this);
}

bool ConnectorBase::isUnbound() {
  if (!active_) getActiveBehaviourList();
  return active_->empty() && defaults_.empty();
}

bool ConnectorBase::isConnected() {
  if (!active_) getActiveBehaviourList();
  return !active_->empty();
}

void ConnectorBase::setLocal(bool local) {
  invalidate();
  local_ = local;
}

Delegate ConnectorBase::addBinding(Binding binding) {
  invalidate();
  return own_.emplace_back(std::move(binding)).delegate;
}

Delegate ConnectorBase::addDefaultBinding(Binding binding) {
  resetBehaviour();
  return defaults_.emplace_back(std::move(binding)).delegate;
}

void ConnectorBase::remove(BehaviourList& list, const Delegate& implementation) {
  const auto found = std::ranges::find(list, implementation, &Binding::delegate);
  if (found != list.end()) list.erase(found);
}

void ConnectorBase::removeBinding(const Delegate& implementation) {
  remove(own_, implementation);
  invalidate();
}

void ConnectorBase::removeDefaultBinding(const Delegate& implementation) {
  remove(defaults_, implementation);
  resetBehaviour();
}

void ConnectorBase::invalidate() {
  if (auto group = std::move(group_)) {
    for (ConnectorBase* member : *group) {
      member->group_.reset();
      member->active_.reset();
      member->resetBehaviour();
    }
  } else if (active_) {  // otherwise, nothing depends on this connector yet
    active_.reset();
    for (ConnectorBase* dependant : dependants()) {
      if (!dependant->local_) dependant->invalidate();
    }
    resetBehaviour();
  }
}

void ConnectorBase::gatherPeers(const std::shared_ptr<PeerGroup>& group) {
  if (group_ == group) return;
  group_ = group;
  group->push_back(this);
  for (ConnectorBase* peer : to_) peer->gatherPeers(group);
}

std::shared_ptr<const ConnectorBase::BehaviourList> ConnectorBase::getActiveBehaviourList() {
  if (active_) return active_;
  const auto all = std::make_shared<BehaviourList>(own_);
  const auto append = [&](const BehaviourList& more) { all->insert(all->end(), more.begin(), more.end()); };
  active_ = all;
  if (role_ == Role::Peer) {
    gatherPeers(std::make_shared<PeerGroup>());
    for (ConnectorBase* member : *group_) {
      if (member != this) append(member->own_);
      member->active_ = all;
    }
  } else if (!local_) {
    for (ConnectorBase* source : sources()) append(*source->getActiveBehaviourList());
  }
  return active_;
}

std::shared_ptr<const ConnectorBase::BehaviourList> ConnectorBase::behaviours() {
  auto active = getActiveBehaviourList();
  return active->empty() ? std::make_shared<const BehaviourList>(defaults_) : active;
}

Delegate ConnectorBase::chooseTarget(Function forNone, Function forSeveral, Function forNumbered) {
  const auto behaviours = this->behaviours();
  if (std::ranges::any_of(*behaviours, &Binding::takesCallId)) return {this, forNumbered};
  if (behaviours->size() == 1) return behaviours->front().delegate;
  return {this, behaviours->empty() ? forNone : forSeveral};
}

ConnectorBase::BehaviourList ConnectorBase::numberedBehaviours() {
  BehaviourList inOrder = *behaviours();
  std::stable_partition(inOrder.begin(), inOrder.end(), [](auto& binding) { return binding.takesCallId; });
  return inOrder;
}

void ConnectorBase::reportUndefinedBehaviour() {
  std::cerr << "*** Call to undefined behaviour:\n" << std::flush;
  dump(std::cout);
}

void ConnectorBase::dump(std::ostream& out) {
  const char* titles[] = {"MasterConnector: ", "SlaveConnector:  ", "PeerConnector: "};
  out << titles[static_cast<int>(role_)] << getHierarchicalName() << "(" << this << "), ";
  if (role_ == Role::Peer) {
    out << "connected to " << to_.size() << " peers";
    list(out, to_);
    if (group_) {
      out << "  Peer Group @" << group_.get();
      list(out, *group_);
    }
    if (active_) {
      out << "  Active behaviour list: " << active_.get() << " (" << count(*active_, false)
          << " normal behaviours and " << count(*active_, true) << " call id behaviours)";
    } else {
      out << "  NULL active behaviour list";
    }
    out << std::endl
        << "  " << count(own_, false) << " normal local bindings" << std::endl
        << "  " << count(own_, true) << " call id local bindings" << std::endl
        << "  " << count(defaults_, false) << " default bindings" << std::endl;
    return;
  }
  out << (local_ ? "local" : "not local") << ", connected to " << to_.size() << " slaves";
  list(out, to_);
  out << "  connected from " << from_.size() << " masters";
  list(out, from_);
  out << "Active behaviour list @" << active_.get() << ": ";
  if (active_) {
    out << count(*active_, false) << " normal behaviours" << std::endl
        << count(*active_, true) << " call id behaviours" << std::endl;
  } else {
    out << "0 behaviours" << std::endl;
  }
  out << count(own_, false) << " normal precall bindings" << std::endl
      << count(own_, true) << " call id precall bindings" << std::endl;
}

}  // namespace kt
