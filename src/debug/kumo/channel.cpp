#include "debug/kumo/channel.h"

#include <algorithm>

#include "debug/kumo/calls.h"
#include "debug/kumo/diagnostics.h"
#include "debug/kumo/target_server.h"
#include "framework/numbers.h"
#include "framework/tasks.h"

namespace kumo {

namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kLongestFrame = 64 << 20;
constexpr size_t kUsualInput = 64 << 10;
constexpr std::chrono::seconds kPatience{30};  // until a frame must be complete
constexpr int kMaxComplaints = 20;             // or a hostile debugger could fill the disk with our log

std::chrono::milliseconds answerTime() {
  static const uint64_t time = kt::environmentNumber("SERVER_KUMO_TIMEOUT", 5000);
  return std::chrono::milliseconds(std::min<uint64_t>(time, 86'400'000));
}

/// For traces. Missing words are 0.
std::array<uint32_t, 4> firstWords(std::string_view packet) {
  std::array<uint32_t, 4> words{};
  PacketReader reader(packet, kFirstVersion);
  for (size_t i = 0; i < std::min(words.size(), packet.size() / sizeof(uint32_t)); ++i)
    words[i] = reader.get();
  return words;
}

}  // namespace

// ---- On the loop's thread

void Channel::start() {
  connection_->onData = [self = shared_from_this()] { self->receive(); };
  connection_->onEnd = [self = shared_from_this()] {  // the debugger may still read answers
    kt::TaskQueue::instance().post([self] { self->disconnect(); }, &self->owner_);
  };
  connection_->onClosed = [self = shared_from_this()] {
    self->takeFrames();  // the last packets of a debugger that had to wait
    trace(Topic::Connections, 2, "Client Disconnected, channel id = %u", self->id);
    kt::TaskQueue::instance().post(
        [self] {
          self->isOpen_ = false;
          self->owner_.closed(*self);
        },
        &self->owner_);
  };
}

void Channel::receive() {
  const size_t received = connection_->input.size();
  const auto wanted = takeFrames();
  const size_t left = connection_->input.size();
  connection_->inputLimit = wanted ? std::max(*wanted, kUsualInput) : 0;
  if (!wanted || left < received) frameStart_.reset();
  if (!wanted || left == 0 || frameStart_) return;
  frameStart_ = Clock::now();
  watchFrame();
}

/// Posts all complete packets. Returns the size that the next frame needs, or nothing if it has to wait.
std::optional<size_t> Channel::takeFrames() {
  constexpr size_t kHead = sizeof(uint32_t);
  std::string& input = connection_->input;
  std::optional<size_t> size;
  size_t start = 0;
  while (true) {
    const std::string_view rest = std::string_view(input).substr(start);
    size = rest.size() < kHead ? kHead : kHead + PacketReader(rest, kFirstVersion).get();
    if (*size > kLongestFrame) {
      complain(1, "error during receive, channel id %u announces %zu bytes", id, *size);
      connection_->close();
      size.reset();
    }
    if (!size || rest.size() < *size) break;
    if (connection_->descriptor() >= 0 && backlog_.isFull()) {
      size.reset();
      break;
    }
    backlog_.add(*size);
    kt::TaskQueue::instance().post(
        [self = shared_from_this(), packet = std::string(rest.substr(kHead, *size - kHead))] {
          self->handle(packet);
        },
        &owner_);
    start += *size;
  }
  input.erase(0, start);
  return size;
}

void Channel::watchFrame() {
  if (isWatched_) return;
  isWatched_ = true;
  const auto left = *frameStart_ + kPatience - Clock::now();
  loop_.after(std::chrono::ceil<std::chrono::milliseconds>(left), [weak = weak_from_this()] {
    const auto self = weak.lock();
    if (!self) return;
    self->isWatched_ = false;
    if (!self->frameStart_) return;
    if (Clock::now() - *self->frameStart_ < kPatience) return self->watchFrame();
    complain(1, "recv on connection failed, channel id %u hasn't completed its frame", self->id);
    self->connection_->close();
  });
}

// ---- On the simulation thread

void Channel::handle(std::string_view packet) {
  if (backlog_.remove(sizeof(uint32_t) + packet.size()))
    loop_.post([self = shared_from_this()] { self->receive(); });
  if (!isOpen_) return;
  isSilent_ = false;
  trace(Topic::Connections, 2, "Received data on Channel ID = %u", id);
  owner_.received(*this, packet);
}

uint32_t Channel::version() const {
  return announcedVersion ? announcedVersion : server ? server->latestVersion : kFirstVersion;
}

void Channel::send(const std::string& packet) {
  if (!isOpen_) return;
  trace(Topic::Connections, 2, "Sending data size %zu on channel %u", packet.size(), id);
  connection_->send(frame(packet));
}

void Channel::disconnect() {
  if (!std::exchange(isOpen_, false)) return;
  trace(Topic::Connections, 2, "Disconnecting channel id = %u", id);
  connection_->close();
}

void Channel::sendCallback(uint32_t callback, const std::string& arguments) {
  PacketWriter packet(version());
  if (announcedVersion >= kTaggedVersion) packet.put(TaggedPacket).put(sequence_);
  packet.put(CallbackPacket).put(callback).bytes(arguments);
  const auto words = firstWords(packet.all());
  trace(Topic::Packets, 1, "sending %d %d %d %d %s", words[0], words[1], words[2], words[3],
        packetName(CallbackPacket, callback));
  send(packet.all());
}

std::optional<std::string> Channel::ask(uint32_t callback, const std::string& arguments) {
  sendCallback(callback, arguments);
  const auto question = questions_.insert(questions_.end(), {callback, sequence_++});
  if (!isSilent_) {
    const bool isOver = kt::TaskQueue::instance().serveUntil([&] { return question->answer || !isOpen_; },
                                                             Clock::now() + answerTime());
    isSilent_ = !isOver && !kt::TaskQueue::instance().isEnding();
    if (isSilent_)
      complain(0, "cond timeout: channel id %u hasn't answered %s", id, packetName(CallbackPacket, callback));
  }
  std::optional<std::string> answer = std::move(question->answer);
  questions_.erase(question);
  return answer;
}

void Channel::takeAnswer(std::optional<uint32_t> sequence, PacketReader& packet) {
  const uint32_t callback = packet.get();
  const auto words = firstWords(packet.rest());
  if (sequence)
    trace(Topic::Packets, 1, "response x[0]:%d x[1]:%d x[2]:%d x[3]:%d %s x[4]:%d / seq:%d", TaggedPacket,
          *sequence, AnswerPacket, callback, packetName(AnswerPacket, callback), words[0], sequence_ - 1);
  const auto question = std::find_if(questions_.rbegin(), questions_.rend(), [&](const Question& asked) {
    return !asked.answer && (sequence ? asked.sequence == *sequence : asked.callback == callback);
  });
  if (question != questions_.rend()) {
    question->answer = packet.rest();
  } else if (sequence && !questions_.empty()) {
    complain(1, "KUMOServer error:  Discard out-of-sequence response message %u %u", *sequence,
             questions_.back().sequence);
  } else {
    mention(stdout, "KUMOCallSender: Received unexpected response; discarding");
  }
}

void Channel::mention(std::FILE* where, const char* fault) {
  if (++complaints_ <= kMaxComplaints) std::fprintf(where, "%s\n", fault);
}

}  // namespace kumo
