// Calls between components: a behaviour is one callable operation, and a connector is one end of it.
#pragma once

#include <bit>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundations/short_list.h"

namespace kt {

class Port;

class ConnectorBase;

/// Identifies a call: the connector that was called, and how often it has been called so far.
struct CallId {
  const ConnectorBase* connector;
  uint64_t sequence;
};

/// A function and the object that it is called with.
struct Delegate {
  void* object = nullptr;
  void (*function)() = nullptr;
  bool operator==(const Delegate&) const = default;
};

/// The untyped half of a connector: its implementations, and the graph of connectors that it is bound to. A
/// call runs every implementation that the graph reaches, in binding order, and returns the last result. For
/// the simulation thread only.
class ConnectorBase {
  friend class Port;

 public:
  /// Who implements the behaviour: the port that a connection goes to (Slave), the one it comes from
  /// (Master), or either of them (Peer).
  enum class Role : uint8_t { Master, Slave, Peer };

  ConnectorBase(const ConnectorBase&) = delete;
  ConnectorBase& operator=(const ConnectorBase&) = delete;
  virtual ~ConnectorBase();

  /// A connector of the same kind, without any connection.
  virtual std::unique_ptr<ConnectorBase> clone(Port* port = nullptr,
                                               std::string_view name = "(unused connector)") const = 0;

  std::string_view getName() const { return name_; }
  std::string getHierarchicalName() const;
  std::string getTypeName() const;
  Role role() const { return role_; }

  /// Connectors are compatible if they have the same role and signature.
  bool isCompatible(const ConnectorBase& other) const;
  bool bind(ConnectorBase& other);
  bool unbind(ConnectorBase& other);
  bool isBoundTo(const ConnectorBase& other) const;
  void unbindAll();

  /// True if a call would reach no implementation. Check this before you call an optional behaviour.
  bool isUnbound();
  /// True if it would reach an implementation that isn't one of its port's defaults.
  bool isConnected();
  /// A local connector runs only its own implementations, whatever it is bound to. Peers are never local.
  void setLocal(bool local);

  /// Removes what `addBinding` has added. An implementation must not remove itself while it runs.
  void removeBinding(const Delegate& implementation);
  void removeDefaultBinding(const Delegate& implementation);
  void dump(std::ostream& out);

 protected:
  using Function = void (*)();
  struct Binding {
    Delegate delegate;
    std::shared_ptr<void> owner = nullptr;  // keeps a function alive that has memory of its own
    bool takesCallId = false;
  };
  using BehaviourList = std::vector<Binding>;

  /// `listed` is true for a behaviour of the port's protocol, and false for one of the port's own events.
  ConnectorBase(Role role, Port* port, std::string_view name, bool listed);

  Delegate addBinding(Binding binding);
  Delegate addDefaultBinding(Binding binding);
  /// What a call runs: the implementations that it reaches, or the defaults if there are none. Never null.
  std::shared_ptr<const BehaviourList> behaviours();
  /// The same for a call with an id: the implementations that take the id come first.
  BehaviourList numberedBehaviours();
  /// Returns what the next calls run: the implementation if there is only one, or else the function for none,
  /// for several, or for those that take a call id.
  Delegate chooseTarget(Function forNone, Function forSeveral, Function forNumbered);
  void reportUndefinedBehaviour();
  /// Returns the id for a new call.
  CallId nextCall() { return {this, ++calls_}; }

 private:
  /// All peers that reach one another. They share one list of implementations until one of them changes.
  using PeerGroup = std::vector<ConnectorBase*>;

  virtual void resetBehaviour() = 0;  // the next call has to look for its implementations again
  static void remove(BehaviourList& list, const Delegate& implementation);
  std::shared_ptr<const BehaviourList> getActiveBehaviourList();
  void gatherPeers(const std::shared_ptr<PeerGroup>& group);
  const ShortList<ConnectorBase>& sources() const { return role_ == Role::Master ? from_ : to_; }
  const ShortList<ConnectorBase>& dependants() const { return role_ == Role::Master ? to_ : from_; }
  void invalidate();

  const Role role_;
  bool local_ = false;
  Port* const port_;
  const std::string_view name_;    // a string literal
  ConnectorBase* next_ = nullptr;  // in the port's list of behaviours
  ShortList<ConnectorBase> to_;    // connected targets; for a peer, all connected peers
  ShortList<ConnectorBase> from_;  // connected sources
  BehaviourList own_;
  BehaviourList defaults_;
  std::shared_ptr<const BehaviourList> active_;  // null after a change, until it is needed
  std::shared_ptr<PeerGroup> group_;
  uint64_t calls_ = 0;  // only counted while an implementation takes the id
};

template <class Signature>
class Connector;

/// A connector for one call signature. With one implementation, a call costs one indirect call.
template <class R, class... A>
class Connector<R(A...)> : public ConnectorBase {
 public:
  R operator()(A... arguments) {
    return reinterpret_cast<Call>(target_.function)(target_.object, std::forward<A>(arguments)...);
  }

  /// Adds an implementation of the behaviour. The result identifies it for `removeBinding`.
  template <class F>
  Delegate addBinding(F function) {
    return ConnectorBase::addBinding(bindingOf(std::move(function)));
  }
  template <class T, class Method>
  Delegate addBinding(T* object, Method method) {
    return addBinding(
        [object, method](A... arguments) -> R { return (object->*method)(std::forward<A>(arguments)...); });
  }
  /// The same for a function that takes a `const CallId&` before the arguments. These run before all others.
  template <class F>
  Delegate addCallIdBinding(F function) {
    auto owner = std::make_shared<F>(std::move(function));
    NumberedCall call = [](void* object, const CallId& id, A... arguments) -> R {
      return (*static_cast<F*>(object))(id, std::forward<A>(arguments)...);
    };
    return ConnectorBase::addBinding({{owner.get(), reinterpret_cast<Function>(call)}, owner, true});
  }
  /// Adds an implementation that only runs if there is no other.
  template <class F>
  Delegate addDefaultBinding(F function) {
    return ConnectorBase::addDefaultBinding(bindingOf(std::move(function)));
  }

 protected:
  Connector(Role role, Port* port, std::string_view name, bool listed)
      : ConnectorBase(role, port, name, listed) {
    resetBehaviour();
  }

 private:
  using Call = R (*)(void*, A...);
  using NumberedCall = R (*)(void*, const CallId&, A...);

  /// Most functions are lambdas that capture nothing, or just a pointer. These need no memory of their own.
  template <class F>
  static Binding bindingOf(F function) {
    constexpr bool isMutable = !std::is_invocable_v<const F&, A...>;
    if constexpr (std::is_empty_v<F> && std::is_default_constructible_v<F>) {
      Call call = [](void*, A... arguments) -> R { return F()(std::forward<A>(arguments)...); };
      return {{nullptr, reinterpret_cast<Function>(call)}};
    } else if constexpr (!isMutable && std::is_trivially_copyable_v<F> && sizeof(F) == sizeof(void*)) {
      Call call = [](void* captured, A... arguments) -> R {
        return std::bit_cast<F>(captured)(std::forward<A>(arguments)...);
      };
      return {{std::bit_cast<void*>(function), reinterpret_cast<Function>(call)}};
    } else {
      auto owner = std::make_shared<F>(std::move(function));
      Call call = [](void* object, A... arguments) -> R {
        return (*static_cast<F*>(object))(std::forward<A>(arguments)...);
      };
      return {{owner.get(), reinterpret_cast<Function>(call)}, owner};
    }
  }

  void resetBehaviour() final { target_ = {this, reinterpret_cast<Function>(&Connector::callFirstTime)}; }

  static R callFirstTime(void* object, A... arguments) {
    auto& self = *static_cast<Connector*>(object);
    self.target_ =
        self.chooseTarget(reinterpret_cast<Function>(&callNobody), reinterpret_cast<Function>(&callAll),
                          reinterpret_cast<Function>(&callNumbered));
    return self(std::forward<A>(arguments)...);
  }

  static R callAll(void* object, A... arguments) {
    // An implementation may bind or connect meanwhile; this call still runs the list that it started with.
    auto behaviours = static_cast<Connector*>(object)->behaviours();
    for (size_t i = 0; i + 1 < behaviours->size(); ++i) {
      const Delegate& next = (*behaviours)[i].delegate;
      reinterpret_cast<Call>(next.function)(next.object, arguments...);
    }
    const Delegate& last = behaviours->back().delegate;
    return reinterpret_cast<Call>(last.function)(last.object, std::forward<A>(arguments)...);
  }

  static R callNumbered(void* object, A... arguments) {
    auto& self = *static_cast<Connector*>(object);
    const CallId id = self.nextCall();
    const BehaviourList inOrder = self.numberedBehaviours();
    const auto call = [&id](const Binding& binding, A... arguments) -> R {
      const auto& [target, function] = binding.delegate;
      return binding.takesCallId
                 ? reinterpret_cast<NumberedCall>(function)(target, id, std::forward<A>(arguments)...)
                 : reinterpret_cast<Call>(function)(target, std::forward<A>(arguments)...);
    };
    for (size_t i = 0; i + 1 < inOrder.size(); ++i) call(inOrder[i], arguments...);
    return call(inOrder.back(), std::forward<A>(arguments)...);
  }

  static R callNobody(void* object, A...) {
    static_cast<Connector*>(object)->reportUndefinedBehaviour();
    return R();
  }

  Delegate target_;
};

template <class Signature, ConnectorBase::Role role>
class RoleConnector : public Connector<Signature> {
 public:
  /// A behaviour of a port's protocol. The name must be a literal.
  RoleConnector(Port* port, std::string_view name, bool listed = true)
      : Connector<Signature>(role, port, name, listed) {}
  RoleConnector() : RoleConnector(nullptr, "(unused connector)") {}

  std::unique_ptr<ConnectorBase> clone(Port* port, std::string_view name) const override {
    // std::make_unique would give compilers another pointer type for each signature.
    return std::unique_ptr<ConnectorBase>(new RoleConnector(port, name));
  }
};

template <class Signature>
using MasterConnector = RoleConnector<Signature, ConnectorBase::Role::Master>;
template <class Signature>
using SlaveConnector = RoleConnector<Signature, ConnectorBase::Role::Slave>;
template <class Signature>
using PeerConnector = RoleConnector<Signature, ConnectorBase::Role::Peer>;

}  // namespace kt
