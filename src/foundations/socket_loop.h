// The event loop for sockets: one thread serves any number of them and never blocks, so that no peer can hold
// up another or the simulation. Terminals, debug servers and network back ends have one loop each.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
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

#include "foundations/file_descriptor.h"

namespace kt {

class SocketLoop;

/// Anything with a non-blocking descriptor that a loop can serve. Derive from it for anything but streams.
class LoopSocket {
 public:
  explicit LoopSocket(FileDescriptor socket) : socket_(std::move(socket)) {}
  virtual ~LoopSocket() = default;

  virtual short wanted() const = 0;      // POLLIN, POLLOUT: what to wait for, asked before every wait
  virtual void ready(short events) = 0;  // what poll() found
  virtual bool isSending() const { return false; }  // a stopping loop then waits while the peer still reads
  virtual void release() { socket_.reset(); }       // closes the descriptor; the loop then forgets the socket
  virtual void closed() {}  // called last, by the loop itself, never from within a call to it

  int descriptor() const { return socket_.get(); }
  std::string peerAddress() const;  // "127.0.0.1:40312" or "[::1]:40312"

  // For TCP:
  /// The bytes that the socket has taken, but the peer's host hasn't received yet. If a peer reads slowly,
  /// the socket may take nothing for many seconds, while this number still changes.
  size_t bytesOnTheWay() const;
  /// The host sends only some ten packets before the peer confirms them, and a peer that only reads does so
  /// late. Returns true if half of them are on the way. The others should then be kept for the ends of turns.
  bool hasFewPacketsLeft() const;
  /// Like the host's send(), but while few packets are left, the socket holds back what doesn't fill one:
  /// until the peer confirms the others, or until sendAtOnce().
  ssize_t sendSparingly(std::string_view bytes, int flags = 0) const;
  /// Sends what the socket holds back. From now on, it also sends small packets at once.
  void sendAtOnce() const;
  /// Call this at each read. Otherwise, a peer that sends a message in pieces may hold back the next piece
  /// for 40 ms, until this one is confirmed.
  void confirmInput() const;

 private:
  friend class SocketLoop;
  FileDescriptor socket_;
  short watched_ = 0;  // the events that the loop's thread waits for
};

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

/// The loop and its thread. Handlers may use everything here but serve() and catchUp(); other threads use
/// listen(), add(), post(), serve(), catchUp() and stop().
class SocketLoop {
 public:
  using Task = std::function<void()>;
  using Accepted = std::function<void(std::shared_ptr<SocketConnection>)>;
  /// Gets the peer's IPv4 address and port, and the socket of the new connection. Peers that use IPv6 all
  /// have the address `ThisHost`.
  using AcceptedSocket = std::function<void(uint32_t address, uint16_t port, FileDescriptor socket)>;
  /// Addresses to listen on: they decide who can connect. Each includes its counterpart in IPv6.
  enum Reach : uint32_t { ThisHost = 0x7F000001, AnyHost = 0 };

  explicit SocketLoop(const std::string& threadName);  // the host shows 15 characters
  ~SocketLoop();                                       // stops, and waits for the thread

  /// Listens on the first free port from `first` to `last` and returns it, or 0 if there is none (see errno).
  /// `accepted` gets each new connection and sets its handlers.
  uint16_t listen(uint16_t first, uint16_t last, uint32_t address, Accepted accepted);
  /// Listens on one port (0 for any free one) of one of this host's IPv4 addresses, or of a Reach.
  /// `accepted` decides what to do with a new socket.
  uint16_t listen(uint32_t address, uint16_t port, AcceptedSocket accepted);
  /// Whether a client waits on the port that was opened last, or `accepted` is being called for one. Any
  /// thread may call this.
  bool hasWaitingClient() const;
  /// Runs the task on the loop's thread, after those posted before. A stopped loop drops it.
  void post(Task task);
  /// Runs the task, and then serves everything that the sockets have received so far. The calling thread does
  /// this itself, and counts as the loop's meanwhile: it would take much longer to wait for another thread.
  /// Don't call this after stop().
  void serve(const Task& task);
  /// The same, but also serves the sockets before the task.
  void catchUp(const Task& task);
  /// From now on, the loop's thread only calls `announce` when a socket is ready: another one must then call
  /// serve(). Do this before there are sockets.
  void leaveSocketsToOthers(Task announce);
  /// Ends the loop when all output was sent, when no peer has read any of it for as long as `patience`, or
  /// after a minute. Returns at once.
  void stop(std::chrono::milliseconds patience = std::chrono::seconds(5));

  void add(std::shared_ptr<LoopSocket> socket);
  void after(std::chrono::milliseconds delay, Task task);
  bool isLoopThread() const;

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr Clock::time_point kNever = Clock::time_point::max();

  void run();
  void waitAndServe();  // for the loop's own thread
  void runTasks();
  void forgetClosedSockets();
  bool serveSockets(const Task& announce = nullptr);
  void sendRemainingOutput();
  bool isSending() const;
  Clock::time_point nextTimer() const { return timers_.empty() ? kNever : timers_.begin()->first; }
  int waitingTime() const;  // for poll(): in ms, or -1 for no limit

  std::mutex serving_;  // held by the thread that counts as the loop's: the members below belong to it
  std::condition_variable forgotten_;  // tells that closed sockets have left the list
  std::vector<std::shared_ptr<LoopSocket>> sockets_;
  std::multimap<Clock::time_point, Task> timers_;
  Clock::time_point watchedUntil_;  // when the loop's thread wakes up by itself
  /// Later timers wait for the next poll, so that each one runs after everything that came before it was due.
  Clock::time_point lastPoll_;
  std::optional<std::chrono::milliseconds> patience_;  // set by stop()
  Task announce_;
  bool isAnnounced_ = false;                  // until serve(), the loop's thread watches no sockets
  std::atomic<int> listeners_[2] = {-1, -1};  // the descriptors for hasWaitingClient()
  std::atomic<bool> isAccepting_ = false;

  std::mutex postedMutex_;
  std::vector<Task> posted_;
  FileDescriptor wakeUp_;
  std::thread thread_;  // last: it uses all the others
};

}  // namespace kt
