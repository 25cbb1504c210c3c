// The base of every component that sits in the path of the bus and decides what passes: protection
// controllers, filters, labellers.
#pragma once

#include <string>

#include "bus/interconnect/remap_request.h"
#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

/// The names of the ports that the traffic takes, and of the mapper between them, as listings show them.
struct GateNames {
  std::string in = "tqbus_s";
  std::string out = "tqbus_m";
  std::string mapper = "bus_mapper";
};

/// A gate's type is `describe({.name = ..., .make = kt::make<Squasher>})`, and its code is in `remap`.
class Gate : public kt::WroughtComponent {
 protected:
  explicit Gate(const kt::Creation& creation);

  /// Adds the ports, the mapper and the wires of a gate to the type, before its own.
  static kt::ComponentType describe(kt::ComponentType type, const GateNames& names = {});

  /// Whether the access may pass: kPass, kReadAsZero or kBusError. A kPass is valid for all accesses to the
  /// page with the same attributes, until `forgetRoutes` is called.
  virtual uint32_t remap(RemapRequest& request) = 0;
  /// Call this whenever `remap` might return something different. The very next access then asks it again.
  void forgetRoutes(Range addresses = Range::all());

  TQBusMapperControl mapper_;

 private:
  Bus in_;
};

}  // namespace tq
