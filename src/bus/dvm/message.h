// Maintenance messages, which processors, interconnects and memory management units send one another outside
// the bus traffic. They invalidate translations, branch predictions and instructions that are out of date.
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
/// Whose translations or instructions a message is about.
enum class exception_level_t : uint32_t {
  HypervisorAndGuests = 0,
  Reserved = 1,
  Guest = 2,
  Hypervisor = 3,
  Monitor = 4,
};
enum class security_t : uint32_t { Both = 0, Reserved = 1, Secure = 2, NonSecure = 3 };

/// How a message was received. Of several answers the largest counts, so one error is enough.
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

/// Convert an exception level from and to its code in address words. Returns false if there is no such code.
bool levelFromKWOCode(exception_level_t& level, uint32_t code);
uint32_t levelToKWOCode(exception_level_t level);

class AddressWords;

/// The sender owns the message. Receivers recognise it by its type.
struct Message {
  explicit Message(message_type_t type) : type(type) {}
  virtual ~Message() = default;

  /// The text starts with "ERROR-" if the message is invalid.
  void print(std::ostream& out) const { out << toText(); }
  virtual std::string toText() const = 0;

  /// Convert the message to and from the one or two addresses that carry it on a hardware bus.
  uint64_t encode(uint64_t& second) const;
  void decode(uint64_t first, uint64_t second);

  message_type_t type;
  shareability_t shareability = shareability_t::Inner;

 protected:
  Message(const Message&) = default;
  Message& operator=(const Message&) = default;
  /// Describes where the fields are in the address words, for both directions.
  virtual void pack(AddressWords& words) = 0;
  /// A text such as "-outer", or nothing for the inner domain, which most messages don't mention.
  std::string unlessInner() const;
};

inline std::ostream& operator<<(std::ostream& out, const Message& message) {
  message.print(out);
  return out;
}

/// The message in two address words; null if they contain none.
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
  uint64_t pa_info = 0;  // not part of the address words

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
  bool virtual_index_valid = false;  // encoded, but ignored by `decode`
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

/// Receivers answer it when they have finished everything that was sent before.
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
