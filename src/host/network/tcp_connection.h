// One connection between the target and the host.
#pragma once

#include <array>
#include <string>

#include "foundations/socket_loop.h"
#include "host/network/tcp.h"
#include "time/scheduler.h"

namespace UserNetProxy {

/// Speaks TCP to the target, and passes the data on through a socket of the host. If one side doesn't read,
/// the other side has to wait. The host's connection is reset unless the target has ended it, also when the
/// board is reset or the run ends: otherwise, the peer could think that it has received everything.
class TCP::Connection final : public kt::LoopSocket, public std::enable_shared_from_this<Connection> {
 public:
  Connection(TCP& tcp, const ConnectionKey& key, kt::FileDescriptor socket, bool isConnected);

  /// Handles a segment of the target, which opens or continues the connection.
  void input(const Segment& segment, Bytes quote);
  /// Asks the target to open the connection.
  void connectToTarget();
  /// Whether the target has answered.
  bool isEstablished() const { return isEstablished_; }
  /// Whether both sides have ended the connection.
  bool isOver() const { return endForwarded_ && endAcknowledged_; }
  /// Call this when the host couldn't connect. `error` is the reason.
  void connectFailed(int error);
  /// Ends the connection without telling the target.
  void end();
  void flush();

  short wanted() const override;
  void ready(short events) override;
  /// Whether data that were confirmed to the target are still on their way to the peer.
  bool isSending() const override;

 private:
  enum Timer { Retransmission, Acknowledgement, Forwarding, Probe, Linger, Timers };
  static constexpr uint64_t kNever = ~uint64_t{0};

  // From the target to the host
  bool acceptsReset(const Segment& segment) const;
  void takeData(const Segment& segment);
  void sendToHost();
  size_t windowSize() const { return options().sendBuffer - toHost_.size(); }

  // From the host to the target
  void receiveFromHost(bool everything);
  void takeAcknowledgement(const Segment& segment);
  /// Sends our first sequence number, to open the connection or to accept it.
  void sendSyn();
  void sendToTarget();
  void sendSegment(size_t offset, size_t size, uint8_t flags);
  size_t mostInFlight() const;
  /// Whether the target doesn't know yet that the host has ended the connection.
  bool mustEnd() const { return hostEnded_ && !endAcknowledged_; }

  void start(Timer timer, uint64_t delay);
  void stop(Timer timer) { deadlines_[timer] = kNever; }
  bool isRunning(Timer timer) const { return deadlines_[timer] != kNever; }
  /// Whether the timer has expired. If so, stops it.
  bool isDue(Timer timer);
  void serveTimers();
  /// Call this after every change. Releases a socket that is no longer needed, and schedules the next timer.
  void afterChange();

  void refuse();
  const TCPOptions& options() const { return tcp_.options_; }

  TCP& tcp_;
  const ConnectionKey key_;
  std::vector<uint8_t> quote_;  // the start of the target's last packet
  bool isConnected_;            // the host's side
  bool isEstablished_ = false;  // the target's side

  std::string toHost_;
  size_t urgentToHost_ = 0;     // how many bytes at its start are urgent
  bool hasSynced_ = false;      // the target's first sequence number is known
  uint32_t firstSequence_ = 0;  // of the target
  uint32_t nextSequence_ = 0;   // the one that we expect next
  uint32_t windowEnd_ = 0;      // how far the target may send, as we have told it
  bool mustAcknowledge_ = false;
  bool targetEnded_ = false;
  bool endForwarded_ = false;
  bool hostBlocks_ = false;  // the socket has refused data

  std::string toTarget_;           // what the target hasn't confirmed
  size_t urgentToTarget_ = 0;      // how many bytes at its start are urgent
  uint32_t sequence_;              // of its first byte
  size_t sent_ = 0;                // how much of it; the end of the stream counts as one more byte
  size_t mostSent_ = 0;            // the same, but a retransmission doesn't reset it
  uint32_t window_ = 0;            // how much the target accepts
  uint8_t windowShift_ = 0;        // of the target's windows
  uint16_t maxSegmentSize_ = 536;  // the most data in a segment to the target
  bool hostEnded_ = false;
  bool endAcknowledged_ = false;

  std::array<uint64_t, Timers> deadlines_;
  const std::unique_ptr<kt::v1_scheduler::Timer> timer_;  // for the first of them
  int retransmissions_ = 0;
  bool hasEnded_ = false;
};

}  // namespace UserNetProxy
