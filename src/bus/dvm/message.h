// Maintenance messages: what processors, interconnects and memory management units tell one another beside
// the traffic of the bus, so that nobody goes on with a translation, a prediction or an instruction that is
// no longer true.
//
//   DVM::BranchPredictorInvalidate message;
//   port.sendDVMMessage(message);
#pragma once

#include <cstdint>
#include <memory>
#include <ostream>
#include <string>
#include <type_traits>

namespace DVM {

enum class message_type_t : uint32_t {
  TLBInvalidate = 0,
  BranchPredictorInvalidate = 1,
  PhysicalInstructionCacheInvalidate = 2,
  VirtualInstructionCacheInvalidate = 3,
  Sync = 4,
  Hint = 6,
  Simulator = 10000,
};
enum class shareability_t : uint32_t { Inner = 0, Outer = 1 };
/// Whose translations or instructions are meant.
enum class exception_level_t : uint32_t {
  HypervisorAndGuests = 0,
  Reserved = 1,
  Guest = 2,
  Hypervisor = 3,
  Monitor = 4,
};
enum class security_t : uint32_t { Both = 0, Reserved = 1, Secure = 2, NonSecure = 3 };

/// How a message was received. Of several answers the largest counts, so one error is an error.
enum class error_response_t : int32_t { ok = 0, error = 2 };

const char* nameOf(message_type_t type);
const char* nameOf(shareability_t shareability);
const char* nameOf(exception_level_t level);
const char* nameOf(security_t security);
const char* nameOf(error_response_t response);

template <class Enum>
requires std::is_enum_v<Enum> std::ostream& operator<<(std::ostream& out, Enum value) {
  return out << nameOf(value);
}

/// The exception level as the address words code it. False for a code that isn't one.
bool levelFromKWOCode(exception_level_t& level, uint32_t code);
uint32_t levelToKWOCode(exception_level_t level);

class AddressWords;

/// Whoever sends a message keeps it. Receivers tell by its type what it is.
struct Message {
  explicit Message(message_type_t type) : type(type) {}
  virtual ~Message() = default;

  /// The text says "ERROR-" first when the message makes no sense.
  void print(std::ostream& out) const { out << toText(); }
  virtual std::string toText() const = 0;

  /// The message as the one or two addresses by which it travels on a bus of hardware.
  uint64_t encode(uint64_t& second) const;
  void decode(uint64_t first, uint64_t second);

  message_type_t type;
  shareability_t shareability = shareability_t::Inner;

 protected:
  Message(const Message&) = default;
  Message& operator=(const Message&) = default;
  /// Tells the words where the fields are: once, for both directions.
  virtual void pack(AddressWords& words) = 0;
  /// "-outer" and the like, which most messages only say when they aren't for the inner domain.
  std::string unlessInner() const;
};

inline std::ostream& operator<<(std::ostream& out, const Message& message) {
  message.print(out);
  return out;
}

/// The message in two address words; null when they hold none.
std::unique_ptr<Message> decodeMessage(uint64_t first, uint64_t second);

struct TLBInvalidate final : Message {
  // Bits of `pa_info`.
  static constexpr uint64_t kRange = 1;
  static constexpr uint64_t kByPhysicalAddress = 2;
  static constexpr uint64_t kIllegal = uint64_t{1} << 63;
  static constexpr int kSizeShift = 44;

  struct pa_invalidation_t {
    uint32_t kind = 0;  // 0: not by physical address, 1: a range, 2: everything
    bool leaf = false;
    uint32_t size = 0;
  };

  TLBInvalidate() : Message(message_type_t::TLBInvalidate) {}
  static TLBInvalidate ofAllPhysicalAddresses();
  static TLBInvalidate ofPhysicalAddresses(uint64_t address, uint32_t sizeCode, bool leaf);

  bool isValid() const;
  pa_invalidation_t getPAInvalidation() const;
  std::string toText() const override;

  exception_level_t exception_level = exception_level_t::HypervisorAndGuests;
  security_t security = security_t::Both;
  bool vmid_valid = false;
  bool asid_valid = false;
  bool leaf = false;
  bool stage2_only = false;  // the address is an intermediate one
  bool stage1_only = false;
  bool address_valid = false;
  uint32_t asid = 0;
  uint32_t vmid = 0;
  uint64_t address = 0;
  uint64_t pa_info = 0;  // doesn't travel in address words

 private:
  void pack(AddressWords& words) override;
};

struct BranchPredictorInvalidate final : Message {
  BranchPredictorInvalidate() : Message(message_type_t::BranchPredictorInvalidate) {}
  std::string toText() const override;

  bool address_valid = false;
  uint64_t address = 0;

 private:
  void pack(AddressWords& words) override;
};

struct PhysicalInstructionCacheInvalidate final : Message {
  PhysicalInstructionCacheInvalidate() : Message(message_type_t::PhysicalInstructionCacheInvalidate) {}
  bool isValid() const;
  std::string toText() const override;

  security_t security = security_t::Both;
  bool address_valid = false;
  bool virtual_index_valid = false;  // is sent, but never found in address words
  uint64_t address = 0;
  uint64_t virtual_index = 0;

 private:
  void pack(AddressWords& words) override;
};

struct VirtualInstructionCacheInvalidate final : Message {
  VirtualInstructionCacheInvalidate() : Message(message_type_t::VirtualInstructionCacheInvalidate) {}
  bool isValid() const;
  std::string toText() const override;

  exception_level_t exception_level = exception_level_t::HypervisorAndGuests;
  security_t security = security_t::Both;
  bool vmid_valid = false;
  bool asid_valid = false;
  bool address_valid = false;
  uint32_t vmid = 0;
  uint32_t asid = 0;
  uint64_t address = 0;

 private:
  void pack(AddressWords& words) override;
};

/// Answered when everything sent before has been done.
struct Sync final : Message {
  Sync() : Message(message_type_t::Sync) {}
  std::string toText() const override;

 private:
  void pack(AddressWords& words) override;
};

struct Hint final : Message {
  Hint() : Message(message_type_t::Hint) {}
  std::string toText() const override;

 private:
  void pack(AddressWords&) override {}
};

}  // namespace DVM
