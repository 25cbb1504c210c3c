// The streams that a socket loop serves: connections of the servers for terminals, scripts and debuggers.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "foundations/socket_loop.h"

namespace kt {

/// A connected stream with buffers of its own. send() and close() can be called on any thread while the loop
/// exists; everything else, and every handler, belongs to the loop's thread. If a handler throws, its
/// connection is closed; onClosed mustn't throw.
class SocketConnection final : public LoopSocket, public std::enable_shared_from_this<SocketConnection> {
 public:
  SocketConnection(SocketLoop& loop, FileDescriptor socket);

  std::function<void()> onData;     // `input` has grown: remove complete messages and leave the rest
  std::function<void()> onDrained;  // all output was sent, and the socket takes more
  std::function<void()> onEnd;      // the peer sends no more, but may still read; by default, close()
  std::function<void()> onClosed;   // the connection has ended, from either side; always called last

  std::string input;                      // received, and not removed yet
  size_t inputLimit = size_t{1} << 20;    // with this much in `input`, the peer is held back
  size_t outputLimit = size_t{64} << 20;  // a peer that leaves more than this unread is disconnected
  bool sendsSparingly = false;            // for peers that take turns with the simulation
  /// The peer may still send something at the end. It would then lose the output that its host hasn't taken
  /// yet, so a stopping loop waits for this, too. Other peers get it later, whenever they read.
  bool makesCalls = false;

  void send(std::string bytes);
  /// How much of the output the socket hasn't taken yet. Any thread may call this.
  size_t unsentBytes() const;
  /// Sends as much as the socket takes at once, and returns how much that was. If it wasn't everything,
  /// onDrained is called later.
  size_t trySend(std::string_view bytes);
  /// Ends the connection when all output was sent, or when the peer has read none of it for 5 s.
  void close();
  /// Adds everything that the peer has sent so far to `input`: not just up to `inputLimit`, but up to 16 MiB.
  void receiveAll();

  short wanted() const override;
  void ready(short events) override;
  bool isSending() const override;
  void release() override;
  void closed() override;

 private:
  void releaseUnlessRead(size_t unsent);
  bool receive();
  size_t write(std::string_view bytes);
  void flush();
  bool isBlocked() const;

  SocketLoop& loop_;
  std::atomic<bool> closing_ = false;
  bool hasEnded_ = false;           // the peer sends no more
  mutable std::mutex outputMutex_;  // also keeps the socket open while it is written to
  std::string output_;              // from `sent_` on, the socket hasn't taken it yet
  size_t sent_ = 0;
  bool blocked_ = false;  // the socket has refused bytes
};

}  // namespace kt
