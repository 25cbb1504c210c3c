// The target's TCP connections. Each ends here; its data are passed on through a connection of the host.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <random>

#include "foundations/file_descriptor.h"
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

/// A segment, apart from its addresses and ports.
struct Segment {
  enum Flag : uint8_t { FIN = 1, SYN = 2, RST = 4, PSH = 8, ACK = 16, URG = 32 };

  uint8_t flags = 0;
  uint32_t sequence = 0;
  uint32_t acknowledgement = 0;
  uint32_t window = 0;  // as written in the segment
  uint16_t urgent = 0;  // with URG: the end of urgent data, counted from the sequence number
  Bytes data = {};
  // From the options of a SYN.
  uint16_t maxSegmentSize = 536;
  uint8_t windowShift = 0;
};

/// Settings of connections, in bytes and milliseconds.
struct TCPOptions {
  size_t receiveBuffer = 32768;  // for data to the target
  size_t sendBuffer = 32768;     // for data from the target
  size_t inFlight = 0;           // unconfirmed data to the target; 0: three segments
  uint16_t maxSegmentSize = 0;   // to the target; 0: what fits into a frame
  uint32_t acknowledgeDelay = 18;
  uint32_t forwardDelay = 8;  // for data without the flag PSH

  /// Reads options such as "tcp.recv_buffer=64k, tcp.dack=off", and ignores unknown ones. The defaults depend
  /// on the bits of Offload.
  static TCPOptions parse(std::string_view text, uint32_t offload = 0);
};

class TCP {
 public:
  TCP(Stack& stack, TCPOptions options) : stack_(stack), options_(options) {}

  void input(Address source, Address destination, Bytes bytes, Bytes quote);
  /// Passes a connection that the host has accepted on to a port of the target.
  void accept(ConnectionKey key, kt::FileDescriptor socket);
  /// Ends a connection, if it exists, without telling the target.
  void abort(const ConnectionKey& key);
  /// Sends what waits for more data, to the target and to the host.
  void flush();

 private:
  class Connection;

  std::shared_ptr<Connection> open(const ConnectionKey& key, Address hostAddress, int bufferSize);
  void output(const ConnectionKey& key, const Segment& segment);
  void refuse(const ConnectionKey& key, const Segment& segment);

  Stack& stack_;
  const TCPOptions options_;
  std::mt19937 random_;  // the same numbers in every run
  std::map<ConnectionKey, std::shared_ptr<Connection>> connections_;
};

}  // namespace UserNetProxy
