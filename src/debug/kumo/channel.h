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

/// Handles what the channels receive. It is called on the simulation thread.
class ChannelOwner {
 public:
  virtual void received(Channel& channel, std::string_view packet) = 0;
  virtual void closed(Channel& channel) = 0;

 protected:
  ~ChannelOwner() = default;
};

/// The socket loop's thread only splits the input into frames: packets with their length in front. Every
/// packet becomes a task of the simulation thread.
class Channel final : public std::enable_shared_from_this<Channel> {
 public:
  Channel(ChannelOwner& owner, kt::SocketLoop& loop, std::shared_ptr<kt::SocketConnection> connection,
          uint32_t id)
      : id(id), owner_(owner), loop_(loop), connection_(std::move(connection)) {}

  const uint32_t id;

  /// Call this once, on the loop's thread. The connection then keeps the channel alive.
  void start();

  // Everything below is only for the simulation thread.

  TargetServer* server = nullptr;  // the one that the debugger is attached to
  uint32_t announcedVersion = 0;
  /// The name of a debugger that has offered to provide the program's input before it subscribed to events.
  std::optional<std::string> inputName;

  /// The protocol version that this debugger has announced, or else the last one announced for its target.
  uint32_t version() const;
  bool isOpen() const { return isOpen_; }
  void send(const std::string& packet);
  void disconnect();

  /// Sends a callback that needs no answer.
  void tell(uint32_t callback, const std::string& arguments) { sendCallback(callback, arguments); }
  /// Sends a callback and waits for its results, while the requests of all debuggers are served. There are
  /// none if the debugger disconnects or doesn't answer in time, or if the run ends.
  std::optional<std::string> ask(uint32_t callback, const std::string& arguments);
  /// Takes an answer from the debugger. It belongs to the callback with the same sequence number or, without
  /// a number, to the last one of its kind.
  void takeAnswer(std::optional<uint32_t> sequence, PacketReader& packet);
  /// Prints what is wrong with a packet, unless this debugger has already sent many bad ones.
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

  // Used by the loop's thread: when the last, incomplete frame began, and whether a timer watches it.
  std::optional<std::chrono::steady_clock::time_point> frameStart_;
  bool isWatched_ = false;

  // Used by the simulation thread:
  bool isOpen_ = true;
  bool isSilent_ = false;  // it hasn't answered a callback, and has sent nothing since
  uint32_t sequence_ = 0;
  int complaints_ = 0;
  std::list<Question> questions_;
};

}  // namespace kumo
