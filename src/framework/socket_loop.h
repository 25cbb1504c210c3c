// The event loop for sockets: one thread serves any number of them and waits for none, so that no peer can
// hold up another or the simulation. Terminals, debug servers and network back ends each own one.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "framework/file_descriptor.h"

namespace kt {

class SocketLoop;

/// Anything with a non-blocking descriptor that a loop can serve. Derive from it for what isn't a stream.
class LoopSocket {
 public:
  explicit LoopSocket(FileDescriptor socket) : socket_(std::move(socket)) {}
  virtual ~LoopSocket() = default;

  virtual short wanted() const = 0;      // POLLIN, POLLOUT: what to wait for, asked before every wait
  virtual void ready(short events) = 0;  // what poll() found
  virtual bool isSending() const { return false; }  // a loop that stops waits for a peer that goes on reading
  virtual void release() { socket_.reset(); }       // closes the descriptor; the loop then forgets the socket
  virtual void closed() {}  // called last, by the loop itself, never from within a call to it

  int descriptor() const { return socket_.get(); }
  std::string peerAddress() const;  // "127.0.0.1:40312"

 private:
  FileDescriptor socket_;
};

/// A connected stream with buffers of its own. send() and close() can be called on any thread while the loop
/// lives; all else, and every handler, belongs to the loop's thread. A handler that throws costs its
/// connection; onClosed mustn't.
class SocketConnection final : public LoopSocket, public std::enable_shared_from_this<SocketConnection> {
 public:
  SocketConnection(SocketLoop& loop, FileDescriptor socket);

  std::function<void()> onData;     // `input` has grown: take what is complete from it and leave the rest
  std::function<void()> onDrained;  // all output has gone and the socket takes more
  std::function<void()> onEnd;      // the peer has said all, and may wait for answers; else this closes
  std::function<void()> onClosed;   // the connection has ended, from whichever side; called last, on its own

  std::string input;                      // received and not yet taken
  size_t inputLimit = size_t{1} << 20;    // with this much in `input`, the peer is held back
  size_t outputLimit = size_t{64} << 20;  // a peer that leaves more than this unread is disconnected

  void send(std::string bytes);
  /// What send() was given and the socket hasn't taken yet. Any thread may ask.
  size_t unsentBytes() const;
  /// Gives the socket what it takes at once and returns how much that was. After a short count onDrained
  /// follows.
  size_t trySend(std::string_view bytes);
  /// Ends the connection when all output has gone, or the peer has taken none of it for 5 s.
  void close();
  /// Adds to `input` what the peer has sent until now, also beyond the limit.
  void receiveAll();

  short wanted() const override;
  void ready(short events) override;
  bool isSending() const override { return isBlocked() && descriptor() >= 0; }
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
  bool hasEnded_ = false;           // the peer says no more
  mutable std::mutex outputMutex_;  // also keeps the socket open while it is written to
  std::string output_;              // not yet taken by the socket, from `sent_` on
  size_t sent_ = 0;
  bool blocked_ = false;  // the socket has refused bytes
};

/// The loop and its thread. A handler may use everything here; other threads use listen(), add(), post(),
/// catchUp() and stop().
class SocketLoop {
 public:
  using Task = std::function<void()>;
  using Accepted = std::function<void(std::shared_ptr<SocketConnection>)>;
  /// The other end of a new connection, and its socket.
  using AcceptedSocket = std::function<void(uint32_t address, uint16_t port, FileDescriptor socket)>;
  /// IPv4 addresses to listen on, and so who can come.
  enum Reach : uint32_t { ThisHost = 0x7F000001, AnyHost = 0 };

  explicit SocketLoop(const std::string& threadName);  // 15 characters are shown
  ~SocketLoop();                                       // stops, and waits for the thread

  /// Listens on the first free port from `first` to `last` and returns it, or 0 if there is none (see errno).
  /// `accepted` gets each new connection and sets its handlers.
  uint16_t listen(uint16_t first, uint16_t last, uint32_t address, Accepted accepted);
  /// Listens on one port (any free one for 0) of an IPv4 address of this host, or of all for 0. `accepted`
  /// decides what becomes of a new socket.
  uint16_t listen(uint32_t address, uint16_t port, AcceptedSocket accepted);
  /// Whether somebody waits to be accepted, where it listened last. Any thread may ask.
  bool hasCaller() const;
  /// Runs the task on the loop's thread, after those posted before. A stopped loop drops it.
  void post(Task task);
  /// Returns when the loop has served all that its sockets hold by now, and then run the task. Not for its
  /// own thread, nor once it has been stopped.
  void catchUp(const Task& task);
  /// Ends the loop as soon as all output has gone, or no peer has taken any of it for so long. Who still
  /// reads after a minute is left, too. Returns at once.
  void stop(std::chrono::milliseconds patience = std::chrono::seconds(5));

  void add(std::shared_ptr<LoopSocket> socket);
  void after(std::chrono::milliseconds delay, Task task);
  bool isLoopThread() const;

 private:
  using Clock = std::chrono::steady_clock;

  void run();
  void runTasks();
  void forgetClosedSockets();
  void serveSockets();
  void sendTheRest();
  bool isSending() const;
  int waitingTime() const;  // as poll() wants it

  std::vector<std::shared_ptr<LoopSocket>> sockets_;
  std::multimap<Clock::time_point, Task> timers_;
  Clock::time_point heard_;  // all that came until then, and only then run the timers that are due
  std::optional<std::chrono::milliseconds> patience_;  // set by stop()

  std::atomic<int> listener_ = -1;

  std::mutex postedMutex_;
  std::vector<Task> posted_;
  FileDescriptor wakeUp_;
  std::thread thread_;  // last: it uses all the others
};

}  // namespace kt
