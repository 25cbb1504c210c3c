// A component's ports, and the wires between them, its children's ports and its own functions.
//
//   .ports = {{"irq", &Uart::irq_}, kt::ownPort<tq::Bus>("tqbus")},
//   .wires = {{"tqbus", "busslave.tqbus_s"},
//             {"dma_request[*]", &Uart::dmaRequested},
//             {"reset_in", [](Uart& uart, kt::Signal::State state) { uart.setReset(state); }}}
#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "components/member.h"
#include "framework/port.h"

namespace kt {

class WroughtComponent;

/// A row {name, member} for a port or an array of ports, {name, count, lambda} for an array that the lambda
/// picks one by one, perhaps from children, or `ownPort<Protocol>(name [, count])` for a port that only
/// passes calls on and needs no member.
struct PortRow {
  using Publish = std::function<void(WroughtComponent&, const std::string& name)>;

  template <Variable V>
  PortRow(std::string name, V member)
      : PortRow(std::move(name), Publish([member](auto& component, const std::string& name) {
                  auto& ports = memberOf(component, member);
                  if constexpr (std::derived_from<ValueOf<V>, Port>) {
                    component.publishPeerPort(name, ports);
                  } else {
                    uint32_t index = 0;
                    for (Port& port : ports) component.publishPeerPort(name, index++, port);
                  }
                })) {}
  template <Member M>
  PortRow(std::string name, uint32_t count, M element)
      : PortRow(std::move(name), Publish([element, count](auto& component, const std::string& name) {
                  for (uint32_t i = 0; i < count; ++i)
                    component.publishPeerPort(name, i, memberOf(component, element, i));
                })) {}
  PortRow(std::string name, Publish publish) : name(std::move(name)), publish(std::move(publish)) {}

  std::string name;
  Publish publish;
};

/// A port that only passes calls on, to children or to others; with a count, an array of such ports.
template <class P>
PortRow ownPort(std::string name, uint32_t count = 0) {
  return {std::move(name), PortRow::Publish([count](auto& component, const std::string& name) {
            if (!count) component.publishPeerPort(name, component.keep(std::make_unique<P>()));
            for (uint32_t i = 0; i < count; ++i)
              component.publishPeerPort(name, i, component.keep(std::make_unique<P>()));
          })};
}

/// One end of a wire: a port, or a function that implements a port's behaviour of the same signature.
///
/// A port is a path, "port" or "child.port", or a member. "irq[*]" stands for all elements of an array,
/// "irq[4..7]" for some, "dma{0..3}" for names that end in a number; a function may then take the index as
/// its first argument. If several behaviours have the signature, the path must name one: "port.behaviour".
struct WireEnd {
  /// Returns false unless exactly one behaviour fits. Without a name, any behaviour of the port may fit.
  using Bind = std::function<bool(WroughtComponent&, Port&, std::string_view behaviour,
                                  std::optional<uint32_t> index)>;

  WireEnd(const char* path) : path(path) {}
  WireEnd(std::string path) : path(std::move(path)) {}
  template <Variable V>
  WireEnd(V port)
      : port([port](WroughtComponent& component) -> Port& { return memberOf(component, port); }) {}
  template <Member M>
  requires(!Variable<M>) WireEnd(M function)
      : bind([function](WroughtComponent& component, Port& port, std::string_view behaviour,
                        std::optional<uint32_t> index) {
          using Signature = typename InfoOf<M>::Signature;
          auto& self = static_cast<typename InfoOf<M>::Owner&>(component);
          return (index &&
                  bindIndexed(self, function, port, behaviour, *index, std::type_identity<Signature>())) ||
                 bindTo(self, function, port, behaviour, std::type_identity<Signature>());
        }) {}

  std::string path;
  std::function<Port&(WroughtComponent&)> port;
  Bind bind;

 private:
  template <class C, class M, class R, class... A>
  static bool bindTo(C& self, M function, Port& port, std::string_view behaviour,
                     std::type_identity<R(A...)>) {
    return bindFitting<R(A...)>(port, behaviour, [&self, function](A... arguments) -> R {
      return std::invoke(function, self, std::forward<A>(arguments)...);
    });
  }
  template <class C, class M, class R, class... A>
  static bool bindIndexed(C& self, M function, Port& port, std::string_view behaviour, uint32_t index,
                          std::type_identity<R(uint32_t, A...)>) {
    return bindFitting<R(A...)>(port, behaviour, [&self, function, index](A... arguments) -> R {
      return std::invoke(function, self, index, std::forward<A>(arguments)...);
    });
  }
  template <class Signature>
  static bool bindIndexed(auto&, auto, Port&, std::string_view, uint32_t, std::type_identity<Signature>) {
    return false;
  }

  template <class Signature, class F>
  static bool bindFitting(Port& port, std::string_view behaviour, F function) {
    Connector<Signature>* fitting = nullptr;
    for (ConnectorBase* candidate : port.behaviours()) {
      auto* connector = dynamic_cast<Connector<Signature>*>(candidate);
      if (!connector || (!behaviour.empty() && connector->getName() != behaviour)) continue;
      if (fitting) return false;  // it is unclear which one is meant
      fitting = connector;
    }
    if (fitting) fitting->addBinding(std::move(function));
    return fitting != nullptr;
  }
};

/// A row {source, target}: the source port is connected to the target port.
struct Wire {
  WireEnd from;
  WireEnd to;
};

/// Makes the connections of a row. Throws a std::runtime_error that names what is wrong with it.
void connect(WroughtComponent& component, const Wire& wire);
/// Connects two ports of the component or below it. They must have a behaviour in common.
void connect(WroughtComponent& component, Port& source, Port& target);

}  // namespace kt
