#include "host/network/tcp_connection.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "host/network/stack.h"

namespace UserNetProxy {

namespace {

constexpr uint64_t kFirstRetransmission = 3000, kProbeInterval = 100, kLingerTime = 120'000;  // milliseconds
constexpr int kMostRetransmissions = 6;
constexpr uint16_t kMaxSegmentSize = 1460, kMinSegmentSize = 64;

int windowShiftFor(size_t buffer) {
  int shift = 0;
  while (buffer >> shift > 0xFFFF) ++shift;
  return shift;
}

/// Sets whether closing the socket resets the host's connection.
void setReset(int socket, bool isOn) {
  const linger setting{.l_onoff = isOn, .l_linger = 0};
  setsockopt(socket, SOL_SOCKET, SO_LINGER, &setting, sizeof setting);
}

}  // namespace

TCP::Connection::Connection(TCP& tcp, const ConnectionKey& key, kt::FileDescriptor socket, bool isConnected)
    : LoopSocket(std::move(socket)),
      tcp_(tcp),
      key_(key),
      isConnected_(isConnected),
      sequence_(tcp.random_()),
      timer_(tcp.stack_.createTimer([this] {
        const auto self = shared_from_this();
        serveTimers();
      })) {
  deadlines_.fill(kNever);
  const int on = 1;
  setsockopt(descriptor(), SOL_SOCKET, SO_OOBINLINE, &on, sizeof on);  // urgent data stay in their place
  sendAtOnce();
  setReset(descriptor(), true);
}

// ---- The target's segments

void TCP::Connection::input(const Segment& segment, Bytes quote) {
  quote_.assign(quote.begin(), quote.end());
  if (segment.flags & Segment::RST) {
    if (acceptsReset(segment)) end();
    return;
  }
  if ((segment.flags & Segment::SYN) && !hasSynced_) {
    hasSynced_ = true;
    firstSequence_ = segment.sequence;
    nextSequence_ = windowEnd_ = segment.sequence + 1;
    maxSegmentSize_ = options().maxSegmentSize
                          ? options().maxSegmentSize
                          : std::clamp(segment.maxSegmentSize, kMinSegmentSize, kMaxSegmentSize);
    windowShift_ = segment.windowShift;
    mustAcknowledge_ = true;
  } else if (segment.flags & Segment::SYN) {
    mustAcknowledge_ = true;  // tells a target that has restarted that this is an old connection
    if (isConnected_ && !isEstablished_) sendSyn();
  }
  if (!hasSynced_) return;
  if (segment.flags & Segment::ACK) takeAcknowledgement(segment);
  if (isEstablished_) takeData(segment);
  sendToTarget();
  afterChange();
}

bool TCP::Connection::acceptsReset(const Segment& segment) const {
  if (!hasSynced_) return (segment.flags & Segment::ACK) && segment.acknowledgement == sequence_ + 1;
  const auto last = static_cast<uint32_t>(nextSequence_ + windowSize());
  return segment.sequence - firstSequence_ <= last - firstSequence_;
}

void TCP::Connection::takeAcknowledgement(const Segment& segment) {
  size_t count = segment.acknowledgement - sequence_;
  if (!isEstablished_) {
    if (count != 1) return;
    isEstablished_ = true;
    ++sequence_;
    count = 0;
    retransmissions_ = 0;
    stop(Retransmission);
  }
  if (count > mostSent_) return;
  if (count > 0) {
    const size_t bytes = std::min(count, toTarget_.size());
    if (count > bytes) endAcknowledged_ = true;
    toTarget_.erase(0, bytes);
    urgentToTarget_ -= std::min(urgentToTarget_, bytes);
    sequence_ += static_cast<uint32_t>(count);
    sent_ -= std::min(sent_, count);
    mostSent_ -= count;
    retransmissions_ = 0;
    stop(Retransmission);
    if (mostSent_ > 0) start(Retransmission, kFirstRetransmission);
  }
  window_ = uint32_t{segment.window} << (segment.flags & Segment::SYN ? 0 : windowShift_);
  if (window_ > 0) {
    stop(Probe);
  } else {
    retransmissions_ = 0;  // a target without room is still alive
  }
}

void TCP::Connection::takeData(const Segment& segment) {
  const bool isEnd = segment.flags & Segment::FIN;
  const uint32_t first = segment.sequence + (segment.flags & Segment::SYN ? 1 : 0);
  const uint32_t known = nextSequence_ - first;  // how many bytes have come before; huge after a gap
  if (segment.data.empty() && !isEnd) {
    if (known != 0) mustAcknowledge_ = true;
    return;
  }
  if (known > segment.data.size() || (known == segment.data.size() && !isEnd) || targetEnded_) {
    mustAcknowledge_ = true;
    return;
  }
  const Bytes fresh = segment.data.subspan(known);
  const Bytes taken = fresh.first(std::min(fresh.size(), windowSize()));
  if (segment.flags & Segment::URG) {
    const uint32_t unsent = nextSequence_ - static_cast<uint32_t>(toHost_.size());
    const uint32_t urgent = first + segment.urgent - unsent;
    if (urgent <= toHost_.size() + taken.size()) urgentToHost_ = urgent;
  }
  toHost_.append(taken.begin(), taken.end());
  nextSequence_ += static_cast<uint32_t>(taken.size());
  if (isEnd && taken.size() == fresh.size()) {
    targetEnded_ = true;
    ++nextSequence_;
  }

  // Confirms every second segment at once, even a short one: many targets don't send a third one before.
  if (targetEnded_ || taken.size() < fresh.size() || options().acknowledgeDelay == 0 ||
      isRunning(Acknowledgement)) {
    mustAcknowledge_ = true;
  } else {
    start(Acknowledgement, options().acknowledgeDelay);
  }
  if (targetEnded_ || (segment.flags & Segment::PSH) || windowSize() < kMaxSegmentSize) {
    sendToHost();
  } else if (!isRunning(Forwarding) && !hostBlocks_) {
    start(Forwarding, options().forwardDelay);
  }
}

// ---- Segments for the target

void TCP::Connection::connectToTarget() {
  sendSyn();
  afterChange();
}

void TCP::Connection::sendSyn() {
  sendSegment(0, 0, Segment::SYN);
  stop(Retransmission);
  start(Retransmission, kFirstRetransmission << retransmissions_);
}

size_t TCP::Connection::mostInFlight() const {
  if (retransmissions_ > 0) return std::min<size_t>(window_, maxSegmentSize_);
  const size_t inFlight = options().inFlight ? options().inFlight : size_t{3} * maxSegmentSize_;
  return std::min<size_t>(window_, std::max<size_t>(inFlight, maxSegmentSize_));
}

void TCP::Connection::sendToTarget() {
  if (!isEstablished_ || hasEnded_) return;
  const size_t size = toTarget_.size();
  const size_t limit = std::min(size, mostInFlight());
  // Targets ignore an end for which their window has no room.
  const bool endsHere = mustEnd() && limit == size && size < window_;
  while (sent_ < limit + endsHere) {
    const size_t length = std::min<size_t>(maxSegmentSize_, limit - std::min(sent_, limit));
    const bool isLast = sent_ + length == size;
    const bool isEnd = isLast && endsHere;
    sendSegment(sent_, length, (isLast ? Segment::PSH : 0) | (isEnd ? Segment::FIN : 0));
    sent_ += length + isEnd;
    if (!isRunning(Retransmission)) start(Retransmission, kFirstRetransmission << retransmissions_);
  }
  mostSent_ = std::max(mostSent_, sent_);
  if (mustAcknowledge_) sendSegment(mostSent_, 0, 0);
  if (window_ == 0 && (size > 0 || mustEnd()) && !isRunning(Probe)) start(Probe, kProbeInterval);
}

void TCP::Connection::sendSegment(size_t offset, size_t size, uint8_t flags) {
  const int shift = windowShiftFor(options().sendBuffer);
  const size_t window = flags & Segment::SYN ? std::min<size_t>(windowSize(), 0xFFFF) : windowSize() >> shift;
  if (hasSynced_) flags |= Segment::ACK;
  const size_t urgent = size > 0 && offset < urgentToTarget_ ? urgentToTarget_ - offset : 0;
  if (urgent) flags |= Segment::URG;
  // Confirms the end only when the host has everything. A target that then disappears has lost nothing.
  const bool withoutEnd = targetEnded_ && !endForwarded_;
  tcp_.output(key_, {.flags = flags,
                     .sequence = static_cast<uint32_t>(sequence_ + offset),
                     .acknowledgement = nextSequence_ - withoutEnd,
                     .window = static_cast<uint32_t>(window),
                     .urgent = static_cast<uint16_t>(std::min<size_t>(urgent, 0xFFFF)),
                     .data = Bytes(reinterpret_cast<const uint8_t*>(toTarget_.data()), toTarget_.size())
                                 .subspan(std::min(offset, toTarget_.size()), size),
                     .maxSegmentSize = kMaxSegmentSize,
                     .windowShift = static_cast<uint8_t>(shift)});
  mustAcknowledge_ = false;
  stop(Acknowledgement);
  windowEnd_ = static_cast<uint32_t>(nextSequence_ + windowSize());
}

// ---- The host

short TCP::Connection::wanted() const {
  if (!isConnected_) return POLLOUT;
  const bool reads =
      isEstablished_ && !hostEnded_ && !tcp_.stack_.isPaused() && toTarget_.size() < options().receiveBuffer;
  return static_cast<short>((reads ? POLLIN : 0) | (hostBlocks_ ? POLLOUT : 0));
}

void TCP::Connection::ready(short events) {
  if (!isConnected_) {
    int error = 0;
    socklen_t size = sizeof error;
    getsockopt(descriptor(), SOL_SOCKET, SO_ERROR, &error, &size);
    if (error) return connectFailed(error);
    isConnected_ = true;
    sendSyn();
  } else {
    if (events & POLLOUT) sendToHost();
    if (events & (POLLIN | POLLHUP | POLLERR)) receiveFromHost(events & (POLLHUP | POLLERR));
    sendToTarget();
  }
  afterChange();
}

void TCP::Connection::connectFailed(int error) {
  if (error == ETIMEDOUT) return end();  // the target tries again
  if (error != EHOSTUNREACH && error != ENETUNREACH) return refuse();
  tcp_.stack_.ipv4.sendProblem(IPv4::Problem::HostUnreachable, quote_);
  end();
}

/// With `everything`, reads all data even if there is no room for them: the peer has gone, and poll() would
/// report the socket again and again.
void TCP::Connection::receiveFromHost(bool everything) {
  if (descriptor() < 0) return;
  if (everything && hostEnded_) return refuse();
  char block[65536];
  do {
    const size_t room = options().receiveBuffer - std::min(options().receiveBuffer, toTarget_.size());
    const size_t size = everything ? sizeof block : std::min(sizeof block, room);
    const bool isUrgent = sockatmark(descriptor()) == 1;  // the next byte; reads stop before urgent data
    confirmInput();
    const ssize_t count = recv(descriptor(), block, size, 0);
    if (count < 0 && kt::isTemporary(errno)) return;
    if (count < 0) return refuse();
    if (count == 0) hostEnded_ = true;
    if (isUrgent && count > 0) urgentToTarget_ = toTarget_.size() + 1;
    toTarget_.append(block, count);
  } while (everything && !hostEnded_);
}

bool TCP::Connection::isSending() const {
  return !toHost_.empty() || (!endForwarded_ && bytesOnTheWay() > 0);  // a reset would lose these
}

void TCP::Connection::sendToHost() {
  if (!isConnected_ || descriptor() < 0) return;
  stop(Forwarding);
  const bool isUrgent = urgentToHost_ > 0;
  const size_t size = isUrgent ? std::min(urgentToHost_, toHost_.size()) : toHost_.size();
  ssize_t count = size ? sendSparingly({toHost_.data(), size}, isUrgent ? MSG_OOB : 0) : 0;
  if (count < 0 && !kt::isTemporary(errno)) return refuse();
  count = std::max<ssize_t>(count, 0);
  toHost_.erase(0, count);
  urgentToHost_ -= std::min<size_t>(urgentToHost_, count);
  hostBlocks_ = !toHost_.empty();
  if (windowEnd_ - nextSequence_ < kMaxSegmentSize) mustAcknowledge_ = true;  // the target can send again
  if (toHost_.empty() && targetEnded_ && !endForwarded_) {
    shutdown(descriptor(), SHUT_WR);
    setReset(descriptor(), false);
    endForwarded_ = true;
    mustAcknowledge_ = true;
  }
}

// ---- Timers, and the end

void TCP::Connection::start(Timer timer, uint64_t delay) { deadlines_[timer] = tcp_.stack_.now() + delay; }

bool TCP::Connection::isDue(Timer timer) {
  if (deadlines_[timer] > tcp_.stack_.now()) return false;
  stop(timer);
  return true;
}

void TCP::Connection::serveTimers() {
  if (isDue(Linger)) return end();
  if (isDue(Acknowledgement)) mustAcknowledge_ = true;
  if (isDue(Forwarding)) sendToHost();
  if (isDue(Probe) && window_ == 0 && (!toTarget_.empty() || mustEnd())) {
    const bool isEnd = toTarget_.empty();
    sendSegment(0, isEnd ? 0 : 1, isEnd ? Segment::FIN : 0);
    mostSent_ = std::max<size_t>(mostSent_, 1);
  }
  if (isDue(Retransmission)) {
    if (retransmissions_ == kMostRetransmissions) return end();
    ++retransmissions_;
    sent_ = 0;
    if (!isEstablished_) sendSyn();
  }
  sendToTarget();
  afterChange();
}

void TCP::Connection::flush() {
  for (const Timer timer : {Acknowledgement, Forwarding})
    if (isRunning(timer)) start(timer, 0);
  serveTimers();
  sendAtOnce();
}

void TCP::Connection::afterChange() {
  if (hasEnded_) return;
  if (hostEnded_ && endForwarded_) release();
  if (isOver() && !isRunning(Linger)) {
    start(Linger, kLingerTime);
    toHost_.shrink_to_fit();
    toTarget_.shrink_to_fit();
  }
  tcp_.stack_.setTimer(*timer_, *std::ranges::min_element(deadlines_));
}

/// Resets the target's side, because the host's side has failed.
void TCP::Connection::refuse() {
  const uint32_t sequence = isConnected_ ? sequence_ + (isEstablished_ ? uint32_t(mostSent_) : 1) : 0;
  tcp_.output(key_,
              {.flags = Segment::RST | Segment::ACK, .sequence = sequence, .acknowledgement = nextSequence_});
  end();
}

void TCP::Connection::end() {
  hasEnded_ = true;
  timer_->cancel();
  release();
  const auto found = tcp_.connections_.find(key_);
  if (found != tcp_.connections_.end() && found->second.get() == this) tcp_.connections_.erase(found);
}

}  // namespace UserNetProxy
