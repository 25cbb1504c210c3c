// The calls that debuggers can make: a table row for each, and templates for the forms that most share.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "components/view/interface.h"
#include "debug/kumo/packet.h"

namespace kumo {

class Channel;
class TargetServer;

/// A call that is being answered. `out` already contains the header of the answer.
struct Call {
  TargetServer& server;
  eslapi::KUMO& target;
  Channel& channel;
  PacketReader in;
  PacketWriter out;
  bool isAnswered = true;
};

/// The object whose operation is called, or null if the target has no such interface.
inline eslapi::KUMO* subjectOf(Call& call, eslapi::KUMO*) { return &call.target; }

using Answer = void (*)(Call&);

struct CallRow {
  uint32_t id;
  const char* name;
  Answer answer = nullptr;  // null if the call isn't supported
};

// Defined in calls.cpp, simulation_calls.cpp, disassembler_calls.cpp and profiling_calls.cpp.
std::span<const CallRow> targetCalls();
std::span<const CallRow> simulationCalls();
std::span<const CallRow> disassemblerCalls();
std::span<const CallRow> profilingCalls();

/// Reads a call from a packet, after the packet's kind, and sends the answer.
void answerCall(TargetServer& server, Channel& channel, std::optional<uint32_t> sequence, PacketReader in);

/// The name of a call, or of a callback.
const char* packetName(PacketKind kind, uint32_t id);

// ---- Forms

/// The most memory that a debugger can use with one call.
constexpr uint64_t kLargestBlock = 64 << 20;

/// The size of `count` items, or nothing if it exceeds kLargestBlock.
inline std::optional<size_t> blockSize(uint64_t count, uint64_t size) {
  if (size != 0 && count > kLargestBlock / size) return {};
  return count * size;
}

/// Creates records for the target to fill. Refuses the call if they would take too much memory.
template <class Record>
std::vector<Record> makeRecords(uint32_t count) {
  if (!blockSize(count, sizeof(Record))) throw BadPacket("too many records");
  return std::vector<Record>(count);
}

/// Reads `count` records from the packet.
template <class Record>
std::vector<Record> readRecords(Call& call, uint32_t count) {
  auto records = makeRecords<Record>(count);
  for (Record& record : records) record = call.in.get<Record>();
  return records;
}

template <class Value>
void putResult(PacketWriter& packet, const Value& value) {
  if constexpr (std::is_same_v<Value, uint64_t>) {
    packet.address(value);
  } else {
    packet.put(value);
  }
}

/// One argument of an operation. Inputs are read from the call, outputs are written into the answer.
template <class T>
struct Argument {  // a number
  void read(PacketReader& in) { value = in.get<T>(); }
  T pass() { return value; }
  void write(PacketWriter&) {}
  T value{};
};
template <class Record>
struct Argument<const Record&> : Argument<Record> {};
template <>
struct Argument<const char*> {
  void read(PacketReader& in) { value = in.countedText(); }
  const char* pass() { return value.c_str(); }
  void write(PacketWriter&) {}
  std::string value;
};
template <class T>
struct Argument<T*> {
  void read(PacketReader&) {}
  T* pass() { return &value; }
  void write(PacketWriter& out) { putResult(out, value); }
  T value{};
};
template <>
struct Argument<uint64_t&> : Argument<uint64_t*> {
  uint64_t& pass() { return value; }
};

template <auto operation, class Interface, class Result, class... Types>
void answerPlainly(Call& call, Result (Interface::*)(Types...)) {
  std::tuple<Argument<Types>...> arguments;
  std::apply(
      [&](auto&... argument) {
        (argument.read(call.in), ...);
        Interface* const subject = subjectOf(call, static_cast<Interface*>(nullptr));
        Result result{};
        if constexpr (std::is_same_v<Result, eslapi::KUMOReturn_t>)
          result = eslapi::KUMO_STATUS_CmdNotSupported;
        if (subject) result = (subject->*operation)(argument.pass()...);
        (argument.write(call.out), ...);
        putResult(call.out, result);
      },
      arguments);
}
/// Reads the inputs of an operation from the call, and writes its outputs and then its result.
template <auto operation>
void plain(Call& call) {
  answerPlainly<operation>(call, operation);
}

/// Writes the records that the target has filled, and then the status.
template <class Record>
void putRecords(Call& call, const std::vector<Record>& records, uint32_t filled,
                eslapi::KUMOReturn_t status) {
  filled = static_cast<uint32_t>(std::min<size_t>(filled, records.size()));
  call.out.put(filled);
  for (uint32_t i = 0; i < filled; ++i) putResult(call.out, records[i]);
  call.out.put(status);
}

enum StatusPlace { StatusLast, StatusBehindCount, StatusFirst };

/// Reads a list page by page and writes it. A short list takes little memory, however many items are desired.
template <class Record, StatusPlace place = StatusLast, class ReadPage>
void putList(Call& call, uint32_t desired, ReadPage readPage) {
  PacketWriter list(call.out.version());
  uint32_t total = 0, count = 0, actual = 0;
  eslapi::KUMOReturn_t status = eslapi::KUMO_STATUS_OK;
  std::vector<Record> records;
  do {
    count = std::min(desired - total, total == 0 ? 8u : 100u);  // most lists are short, and records are large
    records.assign(std::max(count, 1u), Record{});
    actual = 0;
    const auto pageStatus = readPage(total, count, &actual, records.data());
    if (total == 0) status = pageStatus;  // some views fail beyond the end
    if (pageStatus != eslapi::KUMO_STATUS_OK) actual = 0;
    actual = std::min(actual, count);
    for (uint32_t i = 0; i < actual; ++i) putResult(list, records[i]);
    total += actual;
  } while (actual == count && total < desired);
  if (place == StatusFirst) call.out.put(status);
  call.out.put(total);
  if (place == StatusBehindCount) call.out.put(status);
  call.out.bytes(list.all());
  if (place == StatusLast) call.out.put(status);
}

template <auto operation, StatusPlace place, class... Types>
void answerWithList(Call& call, eslapi::KUMOReturn_t (eslapi::KUMO::*)(Types...)) {
  using Record = std::remove_pointer_t<std::tuple_element_t<sizeof...(Types) - 1, std::tuple<Types...>>>;
  std::array<uint32_t, sizeof...(Types) - 3> leading{};  // the last one is the start of the list
  for (uint32_t& number : leading) number = call.in.get();
  const uint32_t desired = call.in.get();
  putList<Record, place>(call, desired, [&](uint32_t start, auto... page) {
    auto arguments = leading;
    arguments.back() += start;
    return std::apply([&](auto... argument) { return (call.target.*operation)(argument..., page...); },
                      arguments);
  });
}
/// For operations that return a list in pages.
template <auto operation, StatusPlace place = StatusLast>
void list(Call& call) {
  answerWithList<operation, place>(call, operation);
}

}  // namespace kumo
