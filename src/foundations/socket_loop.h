// The event loop for sockets: one thread serves any number of them and never blocks, so that no peer can hold
// up another or the simulation. Terminals, debug servers and network back ends have one loop each.
#pragma once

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

class SocketConnection;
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
  bool isAnnounced_ = false;  // until serve(), the loop's thread watches no sockets

  std::mutex postedMutex_;
  std::vector<Task> posted_;
  FileDescriptor wakeUp_;
  std::thread thread_;  // last: it uses all the others
};

}  // namespace kt
