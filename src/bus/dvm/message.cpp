#include "bus/dvm/message.h"

#include <initializer_list>

#include "foundations/text.h"

namespace DVM {

namespace {

constexpr const char* kUnknown = "<unknown>";

std::string number(const char* title, uint32_t value) { return kt::formatText("-%s:%u", title, value); }
std::string address(const char* title, uint64_t value) {
  return kt::formatText("-%s:0x%016llx", title, static_cast<unsigned long long>(value));
}

}  // namespace

const char* nameOf(message_type_t type) {
  static constexpr const char* names[] = {"tlbinv", "bpinv", "phyicinv", "virticinv",
                                          "sync",   nullptr, "hint"};
  return type == message_type_t::Simulator ? "simulator" : kt::nameIn(names, type, kUnknown);
}
const char* nameOf(shareability_t shareability) {
  static constexpr const char* names[] = {"inner", "outer"};
  return kt::nameIn(names, shareability, kUnknown);
}
const char* nameOf(exception_level_t level) {
  static constexpr const char* names[] = {"hyp+guest", "reserved", "guest", "hyp", "monitor"};
  return kt::nameIn(names, level, kUnknown);
}
const char* nameOf(security_t security) {
  static constexpr const char* names[] = {"s+ns", "reserved", "s", "ns"};
  return kt::nameIn(names, security, kUnknown);
}
const char* nameOf(error_response_t response) {
  static constexpr const char* names[] = {"ok", nullptr, "error"};
  return kt::nameIn(names, response, kUnknown);
}

bool levelFromKWOCode(exception_level_t& level, uint32_t code) {
  if (code > 3) return false;
  level = code == 1 ? exception_level_t::Monitor : static_cast<exception_level_t>(code);
  return true;
}

uint32_t levelToKWOCode(exception_level_t level) {
  return level == exception_level_t::Monitor ? 1 : static_cast<uint32_t>(level);
}

/// The two address words of a message, which are either read or written.
class AddressWords {
 public:
  /// Some bits of a value, from bit `from` up, and their place in the words.
  struct Bits {
    uint64_t AddressWords::*word;
    int at;
    int width;
    int from = 0;
  };

  uint64_t first = 0;
  uint64_t second = 0;
  const bool areRead;

  template <class T>
  void field(T& value, std::initializer_list<Bits> places) {
    uint64_t bits = areRead ? 0 : static_cast<uint64_t>(value);
    for (const Bits& place : places) {
      const uint64_t mask = ~uint64_t{0} >> (64 - place.width);
      uint64_t& word = this->*place.word;
      if (areRead) {
        bits |= (word >> place.at & mask) << place.from;
      } else {
        word |= (bits >> place.from & mask) << place.at;
      }
    }
    if (areRead) value = static_cast<T>(bits);
  }
  /// A value that is present only if its flag, a bit of the first word, is set.
  template <class T>
  void optional(bool& isThere, int flag, T& value, std::initializer_list<Bits> places) {
    field(isThere, {{&AddressWords::first, flag, 1}});
    if (isThere) field(value, places);
  }
};

namespace {

constexpr auto kFirst = &AddressWords::first;
constexpr auto kSecond = &AddressWords::second;
constexpr AddressWords::Bits kSecurity{kFirst, 8, 2};
constexpr AddressWords::Bits kLevel{kFirst, 10, 2};
constexpr AddressWords::Bits kType{kFirst, 12, 3};
constexpr AddressWords::Bits kAlignedAddress{kSecond, 4, 60, 4};

}  // namespace

uint64_t Message::encode(uint64_t& second) const {
  AddressWords words{.areRead = false};
  message_type_t code = type;
  words.field(code, {kType});
  const_cast<Message*>(this)->pack(words);  // which changes the message only if it reads the words
  second = words.second;
  return words.first;
}

void Message::decode(uint64_t first, uint64_t second) {
  AddressWords words{first, second, true};
  pack(words);
}

std::string Message::unlessInner() const {
  return shareability == shareability_t::Inner ? "" : std::string("-") + nameOf(shareability);
}

std::unique_ptr<Message> decodeMessage(uint64_t first, uint64_t second) {
  std::unique_ptr<Message> message;
  switch (static_cast<message_type_t>(first >> kType.at & 7)) {
    case message_type_t::TLBInvalidate:
      message = std::make_unique<TLBInvalidate>();
      break;
    case message_type_t::BranchPredictorInvalidate:
      message = std::make_unique<BranchPredictorInvalidate>();
      break;
    case message_type_t::PhysicalInstructionCacheInvalidate:
      message = std::make_unique<PhysicalInstructionCacheInvalidate>();
      break;
    case message_type_t::VirtualInstructionCacheInvalidate:
      message = std::make_unique<VirtualInstructionCacheInvalidate>();
      break;
    case message_type_t::Sync:
      message = std::make_unique<Sync>();
      break;
    case message_type_t::Hint:
      message = std::make_unique<Hint>();
      break;
    default:
      return nullptr;
  }
  message->decode(first, second);
  return message;
}

// ---- Translations

TLBInvalidate TLBInvalidate::ofAllPhysicalAddresses() {
  TLBInvalidate message;
  message.shareability = shareability_t::Outer;
  message.pa_info = kByPhysicalAddress;
  return message;
}

TLBInvalidate TLBInvalidate::ofPhysicalAddresses(uint64_t address, uint32_t sizeCode, bool leaf) {
  TLBInvalidate message = ofAllPhysicalAddresses();
  message.address = address;
  message.leaf = leaf;
  message.pa_info |= kRange | uint64_t{sizeCode & 0xF} << kSizeShift;
  return message;
}

TLBInvalidate::pa_invalidation_t TLBInvalidate::getPAInvalidation() const {
  if (!(pa_info & kByPhysicalAddress)) return {};
  if (!(pa_info & kRange)) return {.kind = 2};
  return {.kind = 1, .leaf = leaf, .size = static_cast<uint32_t>(pa_info >> kSizeShift & 0xF)};
}

void TLBInvalidate::pack(AddressWords& words) {
  uint32_t level = levelToKWOCode(exception_level);
  uint32_t stage = stage2_only ? 2 : stage1_only ? 1 : 0;
  words.field(level, {kLevel});
  words.field(security, {kSecurity});
  words.field(stage, {{kFirst, 2, 2}});
  words.field(leaf, {{kFirst, 4, 1}});
  words.optional(asid_valid, 5, asid, {{kFirst, 16, 8}, {kFirst, 32, 8, 8}});
  words.optional(vmid_valid, 6, vmid, {{kFirst, 24, 8}});
  words.optional(address_valid, 0, address,
                 {{kSecond, 4, 36, 4},
                  {kSecond, 3, 1, 40},
                  {kSecond, 40, 4, 41},
                  {kFirst, 40, 4, 45},
                  {kSecond, 44, 4, 49},
                  {kFirst, 44, 4, 53}});
  if (!words.areRead) return;
  levelFromKWOCode(exception_level, level);
  stage2_only = stage == 2;
  stage1_only = stage == 1;
}

bool TLBInvalidate::isValid() const {
  const bool hasAddress = address_valid || (pa_info & kRange);
  switch (exception_level) {
    case exception_level_t::HypervisorAndGuests:
      return security == security_t::Both && (pa_info & kByPhysicalAddress);
    case exception_level_t::Guest:
      if (security == security_t::Secure) return stage2_only ? hasAddress : !(pa_info & kIllegal);
      if (security != security_t::NonSecure) return false;
      if ((stage2_only && !hasAddress) || (pa_info & kIllegal)) return false;
      return vmid_valid || !(asid_valid || stage2_only || stage1_only || address_valid);
    case exception_level_t::Hypervisor:
      return (security == security_t::Secure || security == security_t::NonSecure) && !vmid_valid;
    case exception_level_t::Monitor:
      return security == security_t::Secure;
    default:
      return false;
  }
}

std::string TLBInvalidate::toText() const {
  std::string text = isValid() ? "" : "ERROR-";
  text += std::string("tlbinv-") + nameOf(exception_level) + "-" + nameOf(security);
  if (vmid_valid) text += number("vmid", vmid);
  if (asid_valid) text += number("asid", asid);
  if (address_valid) text += DVM::address(stage2_only ? "ipa" : "va", address);
  if (pa_info & kByPhysicalAddress) text += DVM::address("pa", address);
  if (stage1_only) text += "-stage1";
  if (leaf) text += "-leaf";
  return text + "-" + nameOf(shareability);
}

// ---- Predictions and instructions

void BranchPredictorInvalidate::pack(AddressWords& words) {
  words.optional(address_valid, 0, address, {kAlignedAddress});
}

std::string BranchPredictorInvalidate::toText() const {
  return "bpinv" + (address_valid ? DVM::address("va", address) : "") + unlessInner();
}

void PhysicalInstructionCacheInvalidate::pack(AddressWords& words) {
  words.field(security, {kSecurity});
  if (words.areRead) {
    virtual_index_valid = false;
    words.optional(address_valid, 0, address, {{kSecond, 0, 64}});
    return;
  }
  words.optional(address_valid, 0, address, {kAlignedAddress});
  if (!virtual_index_valid) return;
  uint32_t isThere = 3;
  words.field(isThere, {{kFirst, 5, 2}});
  words.field(virtual_index, {{kFirst, 16, 16, 12}});
}

bool PhysicalInstructionCacheInvalidate::isValid() const {
  return (security == security_t::Secure || security == security_t::NonSecure) &&
         (address_valid || !virtual_index_valid);
}

std::string PhysicalInstructionCacheInvalidate::toText() const {
  std::string text = isValid() ? "" : "ERROR-";
  text += std::string("phyicinv-") + nameOf(security);
  if (address_valid) text += DVM::address("pa", address);
  if (address_valid && virtual_index_valid) text += DVM::address("vaindex", virtual_index);
  return text + unlessInner();
}

void VirtualInstructionCacheInvalidate::pack(AddressWords& words) {
  words.field(exception_level, {kLevel});  // without conversion: here, code 1 isn't the monitor
  words.field(security, {kSecurity});
  words.optional(vmid_valid, 6, vmid, {{kFirst, 24, 8}});
  words.optional(asid_valid, 5, asid, {{kFirst, 16, 8}});
  words.optional(address_valid, 0, address, {kAlignedAddress});
}

bool VirtualInstructionCacheInvalidate::isValid() const {
  switch (exception_level) {
    case exception_level_t::HypervisorAndGuests:
      return (security == security_t::Both || security == security_t::NonSecure) && !vmid_valid &&
             !asid_valid && !address_valid;
    case exception_level_t::Guest:
      if (security == security_t::Secure) return !vmid_valid && asid_valid && address_valid;
      return security == security_t::NonSecure && vmid_valid && asid_valid == address_valid;
    case exception_level_t::Hypervisor:
      return security == security_t::NonSecure && !vmid_valid && address_valid;
    case exception_level_t::Monitor:
      return security != security_t::Reserved;
    default:
      return false;
  }
}

std::string VirtualInstructionCacheInvalidate::toText() const {
  std::string text = isValid() ? "" : "ERROR-";
  text += std::string("virticinv-") + nameOf(exception_level) + "-" + nameOf(security);
  if (vmid_valid) text += number("vmid", vmid);
  if (asid_valid) text += number("asid", asid);
  if (address_valid) text += DVM::address("va", address);
  return text + unlessInner();
}

// ---- Order

void Sync::pack(AddressWords& words) {
  bool isSync = true;
  words.field(isSync, {{kFirst, 15, 1}});
}

std::string Sync::toText() const { return "sync" + unlessInner(); }

std::string Hint::toText() const { return "hint" + unlessInner(); }

}  // namespace DVM
