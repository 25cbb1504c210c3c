// One debugger's connection: its frames, its protocol version, and the callbacks that wait for its answer.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "debug/kumo/packet.h"
#include "debug/peer.h"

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

/// On the wire, each packet has its length in front. All functions are for the simulation thread.
class Channel final : public kt::Peer {
 public:
  Channel(ChannelOwner& owner, kt::SocketLoop& loop, std::shared_ptr<kt::SocketConnection> connection,
          uint32_t id)
      : Peer(loop, std::move(connection), &owner), id(id), owner_(owner), loop_(loop) {}

  const uint32_t id;
  std::shared_ptr<Channel> shared() { return {shared_from_this(), this}; }

  TargetServer* server = nullptr;  // the one that the debugger is attached to
  uint32_t announcedVersion = 0;
  /// The name of a debugger that has offered to provide the program's input before it subscribed to events.
  std::optional<std::string> inputName;

  /// The protocol version that this debugger has announced, or else the last one announced for its target.
  uint32_t version() const;
  void send(const std::string& packet);
  void disconnect();

  /// Sends a callback that needs no answer. If the debugger reads too slowly, this waits, and serves others
  /// meanwhile.
  void notify(uint32_t callback, const std::string& arguments) {
    sendCallback(callback, arguments);
    waitUntilRead();
  }
  /// Sends a callback and waits for its results, while the requests of all debuggers are served. There are
  /// none if the debugger disconnects or doesn't answer in time, or if the run ends.
  std::optional<std::string> ask(uint32_t callback, const std::string& arguments);
  /// Takes an answer from the debugger. It belongs to the callback with the same sequence number or, without
  /// a number, to the last one of its kind.
  void takeAnswer(std::optional<uint32_t> sequence, PacketReader& packet);
  /// Prints what is wrong with a packet, unless this debugger has already sent many bad ones.
  void reportFault(std::FILE* where, const char* fault);

 private:
  struct Question {
    uint32_t callback;
    uint32_t sequence;
    std::optional<std::string> answer = {};
  };

  size_t takeMessages(std::string& input) override;
  void watchFrame();
  void left() override;
  void handle(std::string_view packet);
  void sendCallback(uint32_t callback, const std::string& arguments);

  ChannelOwner& owner_;
  std::atomic<bool> isDisconnected_ = false;  // by this side

  // Used by the loop's thread, to notice debuggers that don't complete a frame:
  kt::SocketLoop& loop_;
  uint32_t arrivals_ = 0;
  bool isWatched_ = false;

  // Used by the simulation thread:
  bool isSilent_ = false;  // it hasn't answered a callback, and has sent nothing since
  uint32_t sequence_ = 0;
  std::list<Question> questions_;
};

}  // namespace kumo
