// The packets between debuggers and this program: numbers, texts and records, in the layout of the debugger's
// protocol version.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

#include "components/view/records.h"

namespace kumo {

constexpr uint32_t kFirstVersion = 0x20000;   // 2.0, until a debugger announces another one
constexpr uint32_t kTaggedVersion = 0x70001;  // the first whose packets can carry a sequence number

/// The first word of a packet.
enum PacketKind : uint32_t {
  CallPacket = 0,      // and the answer to it
  CallbackPacket = 1,  // from this program to the debugger
  AnswerPacket = 2,    // to a callback
  TaggedPacket = 3,    // a sequence number follows, and then the real kind
  AttachPacket = 7,
};

/// The callbacks that aren't in eslapi::KUMOCallbackId.
enum ExtraCallback : uint32_t {
  ProfileResourceAccess = 150,
  ProfileRegisterHazard = 151,
  SimulationError = 166,
  SimulationMessage = 167,
  SimulationShutdown = 168,
  SimulationKilled = 169,
};

/// The longest name, including the terminating zero. Older debuggers have a lower limit.
constexpr size_t nameBound(uint32_t version) { return version < eslapi::kVersion7 ? 64 : 1024; }

/// A debugger has sent less than it announced, or asks for too much.
struct BadPacket : std::runtime_error {
  using runtime_error::runtime_error;
};

/// Writes or reads a record by its list of fields. PacketWriter and PacketReader offer the same operations.
template <class Packet, class Record>
void exchange(Packet& packet, Record& record) {
  eslapi::forEachField(record, [&](const auto& field, auto& value) {
    if (packet.version() >= field.since && (!field.present || field.present(record)))
      exchange(packet, field.wire, value);
  });
}

template <class Packet, class Value>
void exchange(Packet& packet, eslapi::Wire wire, Value& value) {
  using T = std::remove_const_t<Value>;
  using eslapi::Wire;
  const uint32_t version = packet.version();
  if constexpr (eslapi::RecordType<T>) {
    exchange(packet, value);
  } else if constexpr (std::is_same_v<T, eslapi::KUMORegSymbols_t>) {
    packet.texts(value);
  } else if constexpr (requires { value.view(); }) {
    if (wire == Wire::Condition) return packet.block(value, version < eslapi::kVersion6 ? 256 : T::size());
    const bool isName = wire == Wire::Name || wire == Wire::UnendedName ||
                        (wire == Wire::OpenThenName && version >= eslapi::kVersion6);
    packet.text(value, isName ? nameBound(version) : T::size(), wire != Wire::UnendedName);
  } else if constexpr (requires { value.size(); }) {
    for (auto& element : value) exchange(packet, Wire::Plain, element);
  } else {
    if (wire == Wire::AfterFiller && (version == 0x20000 || version == 0x30000)) packet.filler(32);
    if (wire == Wire::Address) return packet.template number<uint64_t>(value, version == 0x20000 ? 4 : 8);
    const bool isByte = wire == Wire::Byte || (wire == Wire::ByteThenNumber && version <= 0x30000);
    packet.template number<T>(value, isByte ? 1 : sizeof(T));
  }
}

class PacketWriter {
 public:
  explicit PacketWriter(uint32_t version) : version_(version) {}
  uint32_t version() const { return version_; }

  /// Writes a record, or a number with the size of its type.
  template <class T>
  PacketWriter& put(const T& value) {
    exchange(*this, eslapi::Wire::Plain, value);
    return *this;
  }
  /// Writes an address, a counter or a handle. These only have 4 bytes for the oldest debuggers.
  PacketWriter& address(uint64_t value) {
    exchange(*this, eslapi::Wire::Address, value);
    return *this;
  }
  /// Writes at most `bound` bytes, including the terminating zero. Without `ended`, a text that fills the
  /// bound has no zero.
  PacketWriter& text(std::string_view text, size_t bound = std::string::npos, bool ended = true);
  /// Writes the length and then the text.
  PacketWriter& countedText(std::string_view text) {
    text = text.substr(0, text.find('\0'));
    return put(static_cast<uint32_t>(text.size() + 1)).text(text);
  }
  PacketWriter& bytes(std::string_view bytes) {
    bytes_ += bytes;
    return *this;
  }

  const std::string& all() const { return bytes_; }

  // For exchange():
  template <class T>
  void number(T value, size_t width) {
    auto rest = static_cast<uint64_t>(value);
    for (; width > 0; --width, rest >>= 8) bytes_ += static_cast<char>(rest);
  }
  template <size_t Size>
  void block(const eslapi::FixedText<Size>& text, size_t size) {
    bytes_.append(text.c_str(), size);
  }
  void texts(const eslapi::KUMORegSymbols_t& symbols);
  void filler(size_t size) { bytes_.append(size, '\xFF'); }

 private:
  const uint32_t version_;
  std::string bytes_;
};

/// The packet as it is sent, with its length in front.
inline std::string frame(const std::string& packet) {
  return PacketWriter(kFirstVersion).put(static_cast<uint32_t>(packet.size())).bytes(packet).all();
}

/// Throws BadPacket if a packet ends too early.
class PacketReader {
 public:
  PacketReader(std::string_view bytes, uint32_t version) : version_(version), rest_(bytes) {}
  uint32_t version() const { return version_; }

  template <class T = uint32_t>
  T get() {
    T value{};
    exchange(*this, eslapi::Wire::Plain, value);
    return value;
  }
  uint64_t address() {
    uint64_t value = 0;
    exchange(*this, eslapi::Wire::Address, value);
    return value;
  }
  /// Reads up to a terminating zero, which may be missing after `bound` bytes.
  std::string_view text(size_t bound);
  std::string_view countedText();
  std::string_view bytes(size_t size);
  std::string_view rest() const { return rest_; }

  // For exchange():
  template <class T, class Value>
  void number(Value& value, size_t width) {
    uint64_t bits = 0;
    const std::string_view read = bytes(width);
    for (size_t i = width; i-- > 0;) bits = bits << 8 | static_cast<uint8_t>(read[i]);
    value = static_cast<Value>(bits);
  }
  template <size_t Size>
  void text(eslapi::FixedText<Size>& value, size_t bound, bool /*ended*/) {
    value = text(std::min(bound, Size));
  }
  template <size_t Size>
  void block(eslapi::FixedText<Size>& value, size_t size) {
    value = bytes(size);
  }
  void filler(size_t size) { bytes(size); }

 private:
  const uint32_t version_;
  std::string_view rest_;
};

}  // namespace kumo
