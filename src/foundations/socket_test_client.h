// A blocking client to test servers on this host. Every wait ends after a minute.
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <string>
#include <string_view>

#include "foundations/file_descriptor.h"

namespace kt {

/// The address by which other machines reach this host; 0 if it has no network.
inline uint32_t hostAddress() {
  constexpr uint32_t kElsewhere = 0xCB007101;  // 203.0.113.1, which is reserved for examples
  const FileDescriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 1, .sin_addr = {htonl(kElsewhere)}, .sin_zero = {}};
  socklen_t size = sizeof address;
  if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address), size)) return 0;  // this sends nothing
  getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size);
  return ntohl(address.sin_addr.s_addr);
}

class SocketTestClient {
 public:
  explicit SocketTestClient(uint16_t port, int family = AF_INET)
      : socket_(socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const timeval patience{60, 0};
    setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    const sockaddr_in ipv4{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    const sockaddr_in6 ipv6{AF_INET6, htons(port), 0, in6addr_loopback, 0};
    const void* const address = family == AF_INET ? static_cast<const void*>(&ipv4) : &ipv6;
    const socklen_t size = family == AF_INET ? sizeof ipv4 : sizeof ipv6;
    connected_ = connect(socket_.get(), static_cast<const sockaddr*>(address), size) == 0;
  }

  bool isConnected() const { return connected_; }
  int descriptor() const { return socket_.get(); }
  bool send(std::string_view bytes) {
    // A process that is stopped and continued has sent only a part.
    while (!bytes.empty()) {
      const ssize_t sent =
          TEMP_FAILURE_RETRY(::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL));
      if (sent < 0) return false;
      bytes.remove_prefix(sent);
    }
    return true;
  }

  /// Receives exactly `count` bytes, or fewer if the connection ends or nothing more arrives.
  std::string receive(size_t count) {
    std::string bytes(count, '\0');
    size_t got = 0;
    for (ssize_t n = 1; got < count && n > 0; got += n > 0 ? n : 0) {
      // A process that is stopped and continued gets EINTR from sockets with a time limit.
      n = TEMP_FAILURE_RETRY(recv(socket_.get(), bytes.data() + got, count - got, 0));
    }
    bytes.resize(got);
    return bytes;
  }

  /// Receives everything up to the end of the connection.
  std::string receiveAll() {
    std::string all;
    for (std::string part; !(part = receive(65536)).empty();) all += part;
    return all;
  }

 private:
  FileDescriptor socket_;
  bool connected_ = false;
};

}  // namespace kt
