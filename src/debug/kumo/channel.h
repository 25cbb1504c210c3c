// One debugger's connection: its frames, its protocol version, and the callbacks that wait for its answer.
#pragma once

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "debug/kumo/packet.h"
#include "framework/backlog.h"
#include "framework/socket_loop.h"

namespace kumo {

class Channel;
class TargetServer;

/// Who serves the channels. Hears of them on the simulation thread.
class ChannelOwner {
 public:
  virtual void received(Channel& channel, std::string_view packet) = 0;
  virtual void closed(Channel& channel) = 0;

 protected:
  ~ChannelOwner() = default;
};

/// The loop's thread only cuts frames, each a packet with its length in front. Every packet becomes a task of
/// the simulation thread.
class Channel final : public std::enable_shared_from_this<Channel> {
 public:
  Channel(ChannelOwner& owner, kt::SocketLoop& loop, std::shared_ptr<kt::SocketConnection> connection,
          uint32_t id)
      : id(id), owner_(owner), loop_(loop), connection_(std::move(connection)) {}

  const uint32_t id;

  /// On the loop's thread, once. The connection keeps its channel alive.
  void start();

  // All that follows belongs to the simulation thread.

  TargetServer* server = nullptr;  // what the debugger has attached itself to
  uint32_t announcedVersion = 0;
  /// The debugger wants to be asked for the program's input; the name that it gave itself with that.
  std::optional<std::string> inputName;

  /// How packets are laid out: as announced, or else as the last debugger of the same target wanted it.
  uint32_t version() const;
  bool isOpen() const { return isOpen_; }
  void send(const std::string& packet);
  void disconnect();

  /// Sends a callback that nobody answers.
  void tell(uint32_t callback, const std::string& arguments) { sendCallback(callback, arguments); }
  /// Sends a callback and waits for the results. There are none if the debugger leaves or doesn't answer in
  /// time, or if the run is to end; meanwhile the requests of all debuggers are served.
  std::optional<std::string> ask(uint32_t callback, const std::string& arguments);
  /// An answer has come. It belongs to the last callback of its kind, or to that with the same number.
  void takeAnswer(std::optional<uint32_t> sequence, PacketReader& packet);
  /// Prints that a packet makes no sense, unless this debugger has sent many such.
  void mention(std::FILE* where, const char* fault);

 private:
  struct Question {
    uint32_t callback;
    uint32_t sequence;
    std::optional<std::string> answer = {};
  };

  void receive();
  std::optional<size_t> takeFrames();
  void watchFrame();
  void handle(std::string_view packet);
  void sendCallback(uint32_t callback, const std::string& arguments);

  ChannelOwner& owner_;
  kt::SocketLoop& loop_;
  const std::shared_ptr<kt::SocketConnection> connection_;
  kt::Backlog backlog_{256 << 10};

  // Of the loop's thread: since when the last frame has been incomplete, and whether a timer looks at that.
  std::optional<std::chrono::steady_clock::time_point> frameStart_;
  bool isWatched_ = false;

  // Of the simulation thread:
  bool isOpen_ = true;
  bool isSilent_ = false;  // it has left a callback unanswered, and nothing has come since
  uint32_t sequence_ = 0;
  int complaints_ = 0;
  std::list<Question> questions_;
};

}  // namespace kumo
