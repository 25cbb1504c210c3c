// A device's registers: one row serves the bus, the debugger and the reset.
//
//   .registers = {{0x00, "CONTROL", &Uart::control_, "Control", {.writable = 0x7F, .atReset = 0x01}},
//                 {0x04, "STATE", kt::reads(&Uart::state), "What it is doing"},
//                 {0x08, "DATA", kt::readsWrites(&Uart::receive, &Uart::transmit), "Data, both ways"}}
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <type_traits>

#include "components/member.h"

namespace eslapi {
enum KUMOReturn_t : uint32_t;
}

namespace kt {

class WroughtComponent;

/// How a register is read and written: by a variable, or by functions; see member.h.
struct RegisterAccess {
  using Read = std::function<uint64_t(WroughtComponent&)>;
  /// Must change only the bits in the mask. Debuggers get the status that it returns.
  using Write = std::function<eslapi::KUMOReturn_t(WroughtComponent&, uint64_t value, uint64_t mask)>;

  RegisterAccess() = default;
  template <Variable V>
  RegisterAccess(V variable)
      : read([variable](WroughtComponent& component) {
          return static_cast<uint64_t>(memberOf(component, variable));
        }),
        write([variable](WroughtComponent& component, uint64_t value, uint64_t mask) {
          auto& field = memberOf(component, variable);
          field = static_cast<ValueOf<V>>((static_cast<uint64_t>(field) & ~mask) | (value & mask));
          return eslapi::KUMOReturn_t{};
        }),
        store(write) {}

  Read read;    // empty: reads 0
  Write write;  // empty: ignores writes
  Write store;  // sets the variable without the effects of a write; empty: there is none
};

/// Read-only: a variable, or a function.
template <Member M>
RegisterAccess reads(M member) {
  RegisterAccess access;
  if constexpr (Variable<M>) {
    access = member;
    access.write = nullptr;
  } else {
    access.read = [member](WroughtComponent& component) {
      return static_cast<uint64_t>(memberOf(component, member));
    };
  }
  return access;
}

/// Write-only: a variable, or a function. A function that can refuse a value returns a status.
template <Member M>
RegisterAccess writes(M member) {
  RegisterAccess access;
  if constexpr (Variable<M>) {
    access = member;
    access.read = nullptr;
  } else {
    access.write = [member](WroughtComponent& component, uint64_t value, uint64_t mask) {
      value &= mask;
      if constexpr (std::is_void_v<typename InfoOf<M>::Result>) {
        memberOf(component, member, value);
        return eslapi::KUMOReturn_t{};
      } else {
        return memberOf(component, member, value);
      }
    };
  }
  return access;
}

/// Different ways to read and to write: `readsWrites(&Uart::readData, &Uart::writeData)`.
template <Member Reader, Member Writer>
RegisterAccess readsWrites(Reader reader, Writer writer) {
  RegisterAccess access = reads(reader);
  access.write = writes(writer).write;
  return access;
}

inline RegisterAccess constant(uint64_t value) {
  RegisterAccess access;
  access.read = [value](WroughtComponent&) { return value; };
  return access;
}

/// Optional details of a row, given by name: `{.bits = 8, .atReset = 1}`.
struct RegisterDetails {
  uint32_t bits = 32;                // programs reach only the lowest 32: for more, add a second row
  uint64_t writable = ~uint64_t{0};  // a variable keeps its other bits, a function gets them as 0
  std::optional<uint64_t> atReset = {};
  bool debuggersMayWrite = true;
  const char* group = "Default";
};

/// A row {offset, name, access, description [, details]}.
struct Register : RegisterDetails {
  Register(uint32_t offset, std::string name, RegisterAccess access, std::string description = {},
           RegisterDetails details = {})
      : RegisterDetails(details),
        offset(offset),
        name(std::move(name)),
        access(std::move(access)),
        description(std::move(description)) {
    if (atReset && !this->access.store) {
      throw std::runtime_error("the register \"" + this->name +
                               "\" has a reset value, but no variable to put it in");
    }
  }

  uint64_t read(WroughtComponent& component) const { return access.read ? access.read(component) : 0; }
  /// `reached` has the bits that the access can change.
  eslapi::KUMOReturn_t write(WroughtComponent& component, uint64_t value,
                             uint64_t reached = ~uint64_t{0}) const {
    return access.write ? access.write(component, value, writable & reached) : eslapi::KUMOReturn_t{};
  }

  uint32_t offset;
  std::string name;
  RegisterAccess access;
  std::string description;
};

}  // namespace kt
