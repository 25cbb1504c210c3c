// The registers of a device on the bus. The rows of the component type's register table serve the bus, debug
// accesses and the debugger's view alike. One wire connects them to the device's bus slave:
//
//   {"busslave.device", tq::registers({.writes = tq::kWords})}
//
// If a device needs to know who accesses it, make the bank a member: {"busslave.device", &Uart::registers_}.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

/// Where an access may begin.
enum class Place : uint8_t {
  Aligned,              // at a multiple of its size
  AtWords,              // at a multiple of 4, however narrow it is
  IgnoredBetweenWords,  // anywhere, but registers answer only at multiples of 4
  Anywhere
};

/// The reads or the writes that a device accepts.
struct AccessRules {
  uint32_t sizes = 1 | 2 | 4;  // in bytes, ORed together
  Place place = Place::Aligned;
};
inline constexpr AccessRules kWords{4};
inline constexpr AccessRules kAnyAccess{~0u, Place::Anywhere};
inline constexpr AccessRules kAnyAtWords{~0u, Place::IgnoredBetweenWords};

/// The accesses that a device accepts; others end in a bus error and have no effect. A narrow read returns
/// the bytes that it addresses, a wide one the whole value. A narrow write changes the bytes that it
/// addresses if its place is `Aligned`, and otherwise passes zeros for the upper bytes. A function that takes
/// the value gets zeros for all bytes that aren't written: if it sets a whole register, accept only words. A
/// register ends where the next one starts, or with its word: 8-bit and 16-bit registers can share a word.
struct RegisterRules {
  AccessRules reads = {};
  AccessRules writes = {};
  bool narrowReadsGetLowestBits = false;  // whichever bytes of the word they address
  bool reportsUnknownAddresses = false;
  bool mustBePrivileged = false;
  bool writesMustBeSecure = false;
  uint32_t ignoredWriteSizes = 0;  // these succeed without any effect, even if they break other rules
};

/// An access as the functions below see it.
struct RegisterRequest {
  bool isRead;
  uint64_t address;  // within the bank
  uint32_t size;     // in bytes
  uint64_t data;     // the value to write
  const TransactionAttributes& attributes;
};

/// Functions that a device can add to the rules of a bank. All of them are optional.
struct RegisterHooks {
  /// Called before the rules are checked. Any result but None is final: the access reads 0 and has no effect.
  std::function<Tx_Result(const RegisterRequest&)> before = {};
  std::function<void(const RegisterRequest&)> refused = {};  // called if the access ends in a bus error
  std::function<void(const RegisterRequest&)> unknown = {};  // called if no register has this address
};

class RegisterBank final : public Device {
 public:
  /// Contains the registers of the device's type. If a device has several ports, give the bank of each port a
  /// range of register offsets; on the bus, it starts at 0.
  explicit RegisterBank(kt::WroughtComponent& device, RegisterRules rules = {}, Range offsets = Range::all(),
                        RegisterHooks hooks = {});

  /// The attributes of the access that a register's function serves; the default ones if a debugger looks at
  /// the device.
  const TransactionAttributes& accessAttributes() const { return *attributes_; }
  /// False if a debugger looks at the device itself.
  bool isAccessedOverBus() const { return attributes_ != &kNoAccess; }
  /// The size of the current write in bytes, for registers that are half of a wider one.
  uint32_t accessSize() const { return accessSize_; }

 private:
  void addRegisters(const kt::ComponentType& type, Range offsets);
  template <class Access>
  Tx_Result serve(Transaction<Access> transaction);
  template <class Access>
  Tx_Result refuse(Transaction<Access> transaction, Tx_Result result) const;
  Tx_Result answer(ReadTransaction transaction);
  Tx_Result answerOtherSize(ReadTransaction transaction, const kt::Register* row, uint64_t value) const;
  Tx_Result answer(WriteTransaction transaction);
  template <class Access>
  const AccessRules& rulesFor() const {
    return Access::isRead ? rules_.reads : rules_.writes;
  }
  template <class Access>
  bool accepts(Transaction<Access> transaction) const;
  /// The register that contains the address, or null.
  template <class Access>
  const kt::Register* at(Transaction<Access> transaction) const {
    const uint64_t slot = transaction.address >> slotBits_;
    const bool isBetweenWords =
        transaction.address % 4 && rulesFor<Access>().place == Place::IgnoredBetweenWords;
    const uint16_t index = slot < indices_.size() && !isBetweenWords ? indices_[slot] : 0;
    if (index == 0) reportUnknown(transaction);
    return registers_[index];
  }
  template <class Access>
  static RegisterRequest request(Transaction<Access> transaction) {
    uint64_t data = 0;
    if constexpr (!Access::isRead) data = transaction.writtenData();
    return {Access::isRead, transaction.address, transaction.size(), data, transaction.attributes()};
  }
  template <class Access>
  [[gnu::noinline]] void reportUnknown(Transaction<Access> transaction) const;

  kt::WroughtComponent& device_;
  const RegisterRules rules_;
  // Few registers are spread over many addresses, so each slot has only the index of its register.
  std::vector<const kt::Register*> registers_{nullptr};  // index 0 is for slots without a register
  std::vector<uint16_t> indices_;
  uint32_t slotBits_ = 2;  // log2 of the bytes in a slot: a word, or less if registers are closer together
  const TransactionAttributes* attributes_ = &kNoAccess;
  uint32_t accessSize_ = 4;
  const RegisterHooks hooks_;
  static constexpr TransactionAttributes kNoAccess{};
};

/// The end of a wire: a bank with the registers of the device's type, or with those in a range of offsets.
kt::WireEnd registers(RegisterRules rules = {}, Range offsets = Range::all());

}  // namespace tq
