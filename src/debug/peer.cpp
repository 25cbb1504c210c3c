#include "debug/peer.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "foundations/tasks.h"

namespace kt {

namespace {

constexpr size_t kUsualInput = 64 << 10;  // bytes that are read ahead, unless a message is longer
constexpr int kDeepest = 8;               // messages of a peer that are handled within each other
constexpr int kDeepestOfAll = 16;         // those of all peers; each needs up to 20 kB of the stack
std::atomic<int> depthOfAll = 0;

/// Counts what is being handled, even if that ends with an exception of a plug-in.
class Count {
 public:
  explicit Count(std::atomic<int>& depth) : depth_(depth) { ++depth_; }
  ~Count() { --depth_; }

 private:
  std::atomic<int>& depth_;
};

}  // namespace

Peer::Peer(SocketLoop& loop, std::shared_ptr<SocketConnection> connection, const void* owner)
    : connection_(std::move(connection)), loop_(loop), owner_(owner) {}

// --- On the loop's thread ---

void Peer::start() {
  const auto self = shared_from_this();
  post([this] { joined(); });
  connection_->makesCalls = true;
  connection_->onData = [self] { self->read(); };
  connection_->onDrained = [self] { self->post([self] { self->serve(); }); };
  connection_->onEnd = [self] { self->end(State::Ended); };
  connection_->onClosed = [self] {
    self->isConnected_ = false;
    self->end(State::Disconnected);
  };
}

void Peer::read() {
  // The calls that are being handled may need answers that the peer sends behind its next calls.
  const bool isHeldBack = !isBusy() && backlog_.isFull();
  connection_->inputLimit = isHeldBack ? 0 : std::max(takeMessages(connection_->input), kUsualInput);
}

void Peer::end(State state) {
  takeMessages(connection_->input);  // the last ones of a peer that wasn't read from
  post([this, state] {
    state_ = state;
    serve();
  });
}

void Peer::receive(Kind kind, size_t size, std::function<void()> handle) {
  backlog_.add(size);
  post([this, message = Received{kind, size, std::move(handle)}]() mutable {
    messages_.push_back(std::move(message));
    serve();
  });
}

void Peer::post(std::function<void()> task) {
  TaskQueue& tasks = TaskQueue::instance();
  if (tasks.runsAtOnce()) {
    task();
    tasks.wake();  // the simulation thread may be waiting for this message
  } else {
    tasks.post([self = shared_from_this(), task = std::move(task)] { task(); }, owner_);
  }
}

// --- On the simulation thread ---

void Peer::serve() {
  const Count all(depthOfAll);  // here, because left() can send events, too
  for (auto next = nextMessage(); next != messages_.end(); next = nextMessage()) {
    const Received message = std::move(*next);
    messages_.erase(next);
    const Count own(depth_);
    if ((backlog_.remove(message.size) || isBusy()) && isConnected_)
      loop_.post([self = shared_from_this()] { self->read(); });
    message.handle();
  }
  if (state_ == State::Open) return;
  endQuestions();
  if (state_ == State::Disconnected && messages_.empty()) {
    state_ = State::Left;
    left();
  }
  disconnectWhenServed();
}

std::deque<Peer::Received>::iterator Peer::nextMessage() {
  if (!isBusy() && !isReadingTooSlowly()) return messages_.begin();
  return std::ranges::find(messages_, Kind::Answer, &Received::kind);
}

bool Peer::isBusy() const { return depth_ >= kDeepest; }

bool Peer::canBeWaitedFor() const { return canAnswer() && !isBusy() && depthOfAll < kDeepestOfAll; }

bool Peer::isReadingTooSlowly() const { return isConnected_ && connection_->unsentBytes() > unreadLimit_; }

void Peer::send(std::string bytes) {
  connection_->send(std::move(bytes));
  disconnectWhenServed();
}

void Peer::disconnectWhenServed() {
  if (state_ == State::Ended && messages_.empty() && depth_ == 0 && hasAllAnswers() &&
      connection_->unsentBytes() == 0)
    disconnect();
}

void Peer::waitUntilRead() {
  if (!isReadingTooSlowly() || std::exchange(isWaitedFor_, true)) return;
  TaskQueue& tasks = TaskQueue::instance();
  // Nothing reports that a part was read. Waiting for everything would stop the simulation for seconds.
  while (isReadingTooSlowly() && !tasks.isStopping())  // or the simulation couldn't stop
    tasks.serveUntil([this] { return !isReadingTooSlowly(); },
                     std::chrono::steady_clock::now() + std::chrono::milliseconds(1));
  isWaitedFor_ = false;
  serve();  // before the next event, or a peer that reads them too slowly would never be served
}

}  // namespace kt
