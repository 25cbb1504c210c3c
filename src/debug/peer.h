// One connection of the servers for scripts (Sorel) and debuggers (KUMO). The peer calls functions of the
// simulation, gets events from it, and may have to answer these. Each protocol derives its own class.
#pragma once

#include <atomic>
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "foundations/backlog.h"
#include "foundations/socket_connection.h"

namespace kt {

/// The socket loop's thread splits the input into messages, and the simulation thread handles them. The same
/// rules apply to every peer:
///
/// - All its messages are handled in their order, even if it disconnects right after sending them.
/// - If one of its calls has to wait, the next ones are handled meanwhile. Only a few are handled within each
///   other, then the rest waits, too. Answers never wait.
/// - If it sends more than the simulation can handle, it isn't read from, unless calls may be waiting for its
///   answers.
/// - If it reads too slowly, its calls have to wait, and the simulation waits before it sends more events.
/// - If it stops sending, it still gets the answers to all its calls.
class Peer : public std::enable_shared_from_this<Peer> {
 public:
  /// The owner withdraws this peer's tasks from the queue of the simulation thread before it is destroyed.
  Peer(SocketLoop& loop, std::shared_ptr<SocketConnection> connection, const void* owner);
  virtual ~Peer() = default;

  /// Call this once, on the loop's thread. The connection then keeps this object alive.
  void start();
  /// Ends the connection when all output was sent.
  void disconnect() {
    if (isConnected_) connection_->close();
  }
  bool isConnected() const { return isConnected_; }

 protected:
  // Used by the loop's thread:

  /// Removes all complete messages from the input and calls receive() for each. Returns the length that the
  /// input must reach before it makes sense to call this again.
  virtual size_t takeMessages(std::string& input) = 0;
  enum class Kind { Call, Answer };
  /// Lets the simulation thread handle a message. `size` is its length in bytes.
  void receive(Kind kind, size_t size, std::function<void()> handle);

  // Used by the simulation thread:

  /// Called before the first message is handled.
  virtual void joined() {}
  /// Called when the peer has disconnected and none of its messages waits any more. Calls that are still
  /// being handled may be waiting for this.
  virtual void left() = 0;
  /// Called when the peer can't answer any more. Whoever waits for an answer must continue.
  virtual void endQuestions() {}
  /// Whether the calls that were handled are also answered.
  virtual bool hasAllAnswers() const { return true; }

  void send(std::string bytes);
  bool isReadingTooSlowly() const;
  /// Waits while the peer reads too slowly, and serves others meanwhile. Call this after sending an event.
  void waitUntilRead();
  /// False if the peer has stopped sending.
  bool canAnswer() const { return state_ == State::Open; }
  /// Whether an event may wait for the peer's answer. It may not if the peer has stopped sending, or if its
  /// next calls have to wait, because the answer may depend on them. It also may not if so many calls of all
  /// peers already wait within each other that the stack could overflow.
  bool canBeWaitedFor() const;

  const std::shared_ptr<SocketConnection> connection_;
  size_t unreadLimit_ = 10 << 20;  // bytes; a peer that leaves more unread reads too slowly
  /// Errors of the peer that are printed. A hostile one could fill the disk with our log.
  static constexpr int kMaxComplaints = 20;
  int complaints_ = 0;

 private:
  enum class State {
    Open,
    Ended,         // it has stopped sending, but may still read answers
    Disconnected,  // but some of its messages may still have to be handled
    Left,
  };
  struct Received {
    Kind kind;
    size_t size;
    std::function<void()> handle;
  };

  void read();
  void end(State state);
  void post(std::function<void()> task);
  void serve();
  std::deque<Received>::iterator nextMessage();
  void disconnectWhenServed();
  bool isBusy() const;  // whether the next calls have to wait

  SocketLoop& loop_;  // must not be used after the connection has ended
  const void* const owner_;
  Backlog backlog_{256 << 10};
  std::atomic<bool> isConnected_ = true;
  std::atomic<int> depth_ = 0;  // how many messages are being handled, each within the previous one

  // Used by the simulation thread:
  State state_ = State::Open;
  std::deque<Received> messages_;  // those that wait
  bool isWaitedFor_ = false;       // until it has read enough
};

}  // namespace kt
