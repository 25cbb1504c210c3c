#include "host/network/tcp.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>

#include "foundations/numbers.h"
#include "foundations/text.h"
#include "host/network/stack.h"
#include "host/network/tcp_connection.h"

namespace UserNetProxy {

namespace {

constexpr size_t kHeader = 20;
constexpr uint16_t kNameServerPort = 53;
constexpr int kMostUnanswered = 500;  // each needs a file descriptor, and hosts often allow 1024

void readOptions(Bytes bytes, Segment& segment) {
  enum { End = 0, Nothing = 1, MaxSegmentSize = 2, WindowShift = 3 };
  Cursor options(bytes);
  while (!options.rest().empty()) {
    const uint8_t kind = options.u8();
    if (kind == End) return;
    if (kind == Nothing) continue;
    const uint8_t length = options.u8();
    Cursor value(options.take(std::max<size_t>(length, 2) - 2));
    if (kind == MaxSegmentSize) segment.maxSegmentSize = value.u16();
    if (kind == WindowShift) segment.windowShift = std::min<uint8_t>(value.u8(), 14);
  }
}

/// Reads a size such as "64k". Only accepts positive 32-bit numbers. Ignores anything else after the digits.
std::optional<size_t> parseSize(std::string_view text) {
  const std::string digits(text);
  const size_t unit = text.empty() ? text.npos : std::string_view("kmg").find(digits.back() | 0x20);
  const long long number = std::strtoll(digits.c_str(), nullptr, 10);
  const int shift = unit == text.npos ? 0 : 10 * (static_cast<int>(unit) + 1);
  if (number <= 0 || number > 0xFFFFFFFF >> shift) return {};
  return static_cast<size_t>(number) << shift;
}

}  // namespace

TCPOptions TCPOptions::parse(std::string_view text, uint32_t offload) {
  constexpr size_t kLargeBuffer = 262144;
  TCPOptions options;
  if (offload & LargeSends) options.sendBuffer = kLargeBuffer;
  if (offload & LargeReceives) {
    options.receiveBuffer = options.inFlight = kLargeBuffer;
    options.maxSegmentSize = 65464;
  }
  for (const std::string_view entry : kt::split(text, ',')) {
    const size_t separator = entry.find_first_of("=:");
    if (separator == entry.npos) continue;
    const std::string_view key = kt::trim(entry.substr(0, separator));
    const std::string_view value = kt::trim(entry.substr(separator + 1));
    const auto is = [key](const char* name) { return kt::equalsIgnoreCase(key, name); };
    const std::optional<size_t> size = parseSize(value);
    const auto buffer = [&size] { return std::clamp<size_t>(*size, 256, size_t{512} << 20); };
    if (is("tcp.recv_buffer") && size) options.receiveBuffer = buffer();
    if (is("tcp.send_buffer") && size) options.sendBuffer = buffer();
    if (is("tcp.recv_limit") && size) options.inFlight = *size;
    const std::optional<uint64_t> delay = kt::parseNumber(value);
    const bool isDelay = delay && *delay > 0 && *delay <= 0x7FFFFFFF;
    if (is("tcp.forward_wait") && isDelay) options.forwardDelay = static_cast<uint32_t>(*delay);
    if (is("tcp.dack")) {
      bool isWrong = false;
      const bool isOn = kt::stringToBool(value, &isWrong);
      if (isDelay) {
        options.acknowledgeDelay = static_cast<uint32_t>(*delay);
      } else if (!isWrong) {
        options.acknowledgeDelay = isOn ? TCPOptions().acknowledgeDelay : 0;
      }
    }
  }
  return options;
}

void TCP::input(Address source, Address destination, Bytes bytes, Bytes quote) {
  stack_.dump("tcpin", bytes);
  const Place place = stack_.ipv4.classify(destination);
  if (place == Place::Everyone) return;
  Cursor cursor(bytes);
  ConnectionKey key{.target = source, .remote = destination};
  key.targetPort = cursor.u16();
  key.remotePort = cursor.u16();
  Segment segment{.sequence = cursor.u32(), .acknowledgement = cursor.u32()};
  const size_t header = 4 * (cursor.u8() >> 4);
  segment.flags = cursor.u8();
  segment.window = cursor.u16();
  cursor.u16();
  segment.urgent = cursor.u16();
  if (header < kHeader || header > bytes.size()) return;
  if (IPv4::checksum(source, destination, Protocol::TCP, bytes) != 0) return;
  try {
    readOptions(bytes.subspan(kHeader, header - kHeader), segment);
  } catch (const DecodingFailure&) {  // the segment is still good
  }
  segment.data = bytes.subspan(header);

  const auto found = connections_.find(key);
  std::shared_ptr<Connection> connection = found == connections_.end() ? nullptr : found->second;
  constexpr uint8_t kOpening = Segment::SYN | Segment::ACK | Segment::RST;
  if ((segment.flags & kOpening) == Segment::SYN && (!connection || connection->isOver())) {
    const bool asksNameServer = place != Place::Remote && key.remotePort == kNameServerPort;
    const Address host = place == Place::Remote ? destination
                         : asksNameServer       ? stack_.ipv4.nameServer(destination)
                                                : 0;
    if (host) connection = open(key, host, static_cast<int>(segment.window << segment.windowShift));
  }
  if (connection) return connection->input(segment, quote);
  if (!(segment.flags & Segment::RST)) refuse(key, segment);
}

std::shared_ptr<TCP::Connection> TCP::open(const ConnectionKey& key, Address host, int bufferSize) {
  kt::FileDescriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  // If the target reads nothing, the host shouldn't buffer much more data than the target itself could. But
  // with less than 16 KB, the host often waits for 40 ms between two packets.
  const int size = std::max(bufferSize, 16384);
  for (const int buffer : {SO_RCVBUF, SO_SNDBUF})
    setsockopt(socket.get(), SOL_SOCKET, buffer, &size, sizeof size);
  const sockaddr_in address{
      .sin_family = AF_INET, .sin_port = htons(key.remotePort), .sin_addr = {htonl(host)}, .sin_zero = {}};
  const bool isUnderWay =
      connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 ||
      errno == EINPROGRESS;
  const int error = isUnderWay ? 0 : errno;
  auto connection = std::make_shared<Connection>(*this, key, std::move(socket), false);
  connections_[key] = connection;
  if (isUnderWay) {
    stack_.loop.add(connection);
  } else {
    stack_.loop.post([connection, error] { connection->connectFailed(error); });
  }
  return connection;
}

void TCP::accept(ConnectionKey key, kt::FileDescriptor socket) {
  // They never time out while the board is stopped, and debuggers must still be able to connect then.
  const auto isUnanswered = [](const auto& entry) { return !entry.second->isEstablished(); };
  if (std::ranges::count_if(connections_, isUnanswered) >= kMostUnanswered) return;
  while (connections_.contains(key)) ++key.remotePort;  // all peers that use IPv6 share an address
  const bool isRemote = stack_.ipv4.classify(key.remote) == Place::Remote;
  stack_.ethernet.introduce(isRemote ? stack_.ipv4.subnet().gateway() : key.remote, key.target);
  auto connection = std::make_shared<Connection>(*this, key, std::move(socket), true);
  connections_[key] = connection;
  stack_.loop.add(connection);
  connection->connectToTarget();
}

void TCP::abort(const ConnectionKey& key) {
  const auto found = connections_.find(key);
  if (found != connections_.end()) std::shared_ptr(found->second)->end();
}

void TCP::flush() {
  std::vector<std::shared_ptr<Connection>> open;
  for (const auto& [key, connection] : connections_)
    if (!connection->isOver()) open.push_back(connection);
  for (const auto& connection : open) connection->flush();
}

void TCP::output(const ConnectionKey& key, const Segment& segment) {
  PacketBuffer bytes;
  const bool hasOptions = segment.flags & Segment::SYN;
  bytes.u16(key.remotePort).u16(key.targetPort).u32(segment.sequence).u32(segment.acknowledgement);
  bytes.u8(hasOptions ? 0x70 : 0x50).u8(segment.flags).u16(static_cast<uint16_t>(segment.window));
  bytes.u16(0).u16(segment.urgent);
  // Each option follows its kind and its length. The last byte fills the word.
  if (hasOptions) bytes.u16(0x0204).u16(segment.maxSegmentSize).u16(0x0303).u8(segment.windowShift).u8(0);
  bytes.append(segment.data);
  bytes.setU16(16, IPv4::checksum(key.remote, key.target, Protocol::TCP, bytes));
  stack_.dump("tcpout", bytes);
  stack_.ipv4.output(key.remote, key.target, Protocol::TCP, bytes);
}

/// Refuses a segment that belongs to no connection.
void TCP::refuse(const ConnectionKey& key, const Segment& segment) {
  Segment reset{.flags = Segment::RST};
  if (segment.flags & Segment::ACK) reset.sequence = segment.acknowledgement;
  if (segment.flags & Segment::SYN) {
    reset.flags |= Segment::ACK;
    reset.acknowledgement = segment.sequence + 1;
  }
  output(key, reset);
}

}  // namespace UserNetProxy
