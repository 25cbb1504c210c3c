#include "debug/kumo/channel.h"

#include <algorithm>

#include "debug/kumo/calls.h"
#include "debug/kumo/diagnostics.h"
#include "debug/kumo/target_server.h"
#include "foundations/numbers.h"
#include "foundations/tasks.h"

namespace kumo {

namespace {

constexpr size_t kHead = sizeof(uint32_t);  // the length in front of each packet
constexpr size_t kLongestFrame = 64 << 20;
constexpr std::chrono::seconds kPatience{30};  // with a debugger that has sent only a part of a frame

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

size_t Channel::takeMessages(std::string& input) {
  ++arrivals_;
  std::string_view rest = input;
  const auto frameSize = [&rest] {
    return rest.size() < kHead ? kHead : kHead + PacketReader(rest, kFirstVersion).get();
  };
  size_t size = frameSize();
  for (; size <= rest.size(); size = frameSize()) {
    std::string packet(rest.substr(kHead, size - kHead));
    const auto words = firstWords(packet);
    const bool isAnswer = words[words[0] == TaggedPacket ? 2 : 0] == AnswerPacket;
    receive(isAnswer ? Kind::Answer : Kind::Call, size,
            [this, packet = std::move(packet)] { handle(packet); });
    rest.remove_prefix(size);
  }
  if (size > kLongestFrame) {
    complain(1, "error during receive, channel id %u announces %zu bytes", id, size);
    disconnect();
    rest = {};
  }
  input.erase(0, input.size() - rest.size());
  if (!input.empty()) watchFrame();
  return size;
}

void Channel::watchFrame() {
  if (std::exchange(isWatched_, true)) return;
  loop_.after(kPatience, [this, weak = weak_from_this(), arrivals = arrivals_] {
    const auto self = weak.lock();
    if (!self) return;
    isWatched_ = false;
    if (connection_->input.empty()) return;
    const bool isHeldBack = connection_->inputLimit == 0;
    if (arrivals_ != arrivals || isHeldBack) return watchFrame();
    complain(1, "recv on connection failed, channel id %u hasn't completed its frame", id);
    disconnect();
  });
}

// ---- On the simulation thread

void Channel::left() {
  if (!isDisconnected_) trace(Topic::Connections, 2, "Client Disconnected, channel id = %u", id);
  disconnect();
  owner_.closed(*this);
}

void Channel::handle(std::string_view packet) {
  isSilent_ = false;
  trace(Topic::Connections, 2, "Received data on Channel ID = %u", id);
  owner_.received(*this, packet);
}

uint32_t Channel::version() const {
  return announcedVersion ? announcedVersion : server ? server->latestVersion : kFirstVersion;
}

void Channel::send(const std::string& packet) {
  trace(Topic::Connections, 2, "Sending data size %zu on channel %u", packet.size(), id);
  Peer::send(frame(packet));
}

void Channel::disconnect() {
  if (isDisconnected_.exchange(true)) return;
  trace(Topic::Connections, 2, "Disconnecting channel id = %u", id);
  Peer::disconnect();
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
    const bool isOver = kt::TaskQueue::instance().serveUntil([&] { return question->answer || !canAnswer(); },
                                                             std::chrono::steady_clock::now() + answerTime());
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
    reportFault(stdout, "KUMOCallSender: Received unexpected response; discarding");
  }
}

void Channel::reportFault(std::FILE* where, const char* fault) {
  if (++complaints_ <= kMaxComplaints) std::fprintf(where, "%s\n", fault);
}

}  // namespace kumo
