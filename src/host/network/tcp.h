// Connections of the target. Each ends here and goes on as a connection of the host.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "framework/file_descriptor.h"
#include "host/network/packet.h"

namespace UserNetProxy {

class Stack;

/// Both ends of a connection, as the target sees them.
struct ConnectionKey {
  Address target;
  Address remote;
  uint16_t targetPort;
  uint16_t remotePort;
  auto operator<=>(const ConnectionKey&) const = default;
};

/// What a segment carries beside its ends.
struct Segment {
  enum Flag : uint8_t { FIN = 1, SYN = 2, RST = 4, PSH = 8, ACK = 16, URG = 32 };

  uint8_t flags = 0;
  uint32_t sequence = 0;
  uint32_t acknowledgement = 0;
  uint32_t window = 0;  // as it stands in the segment
  uint16_t urgent = 0;  // with URG: where urgent data end, from the sequence number on
  Bytes data = {};
  // From the options of a SYN.
  uint16_t longest = 536;
  uint8_t windowShift = 0;
};

/// Settings of connections, in bytes and milliseconds.
struct TCPOptions {
  size_t receiveBuffer = 32768;  // for what goes to the target
  size_t sendBuffer = 32768;     // for what comes from it
  size_t inFlight = 0;           // to the target; 0: three segments
  uint16_t longestSegment = 0;   // to the target; 0: what fits into a frame
  uint32_t acknowledgeDelay = 18;
  uint32_t forwardDelay = 8;  // for data that the target doesn't push

  /// Reads "tcp.recv_buffer=64k, tcp.dack=off"; what it doesn't know has no effect. The defaults follow from
  /// the bits of Offload.
  static TCPOptions parse(std::string_view text, uint32_t offload = 0);
};

class TCP {
 public:
  TCP(Stack& stack, TCPOptions options) : stack_(stack), options_(options) {}

  void input(Address source, Address destination, Bytes bytes, Bytes quote);
  /// A connection of the host that shall go on to a port of the target.
  void accept(const ConnectionKey& key, kt::FileDescriptor socket);
  /// Ends a connection, if there is such a one, without a word to the target.
  void abort(const ConnectionKey& key);

 private:
  class Connection;

  std::shared_ptr<Connection> open(const ConnectionKey& key, Address hostAddress, int bufferSize);
  void output(const ConnectionKey& key, const Segment& segment);
  void refuse(const ConnectionKey& key, const Segment& segment);

  Stack& stack_;
  const TCPOptions options_;
  std::map<ConnectionKey, std::shared_ptr<Connection>> connections_;
};

}  // namespace UserNetProxy
