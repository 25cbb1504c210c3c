// What a target program asks of its host, for clients to see and to answer: its console, and numbered calls.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "debug/sorel/services/events.h"

namespace sorel {

class SorelInstanceSemihosting final : public SorelAddOn {
 public:
  explicit SorelInstanceSemihosting(SorelInstance& instance);

  enum InputFlags : uint32_t {
    Raw = 1,          // not line by line
    NonBlocking = 2,  // takes what there is
    DontRequest = 4,  // and doesn't ask clients for more
  };
  /// At most `size` bytes of input, or any number if that is 0. Without flags it asks the clients who listen,
  /// and waits until a line has come, they have left, the run is to end or nobody wants it any more.
  std::string readInput(uint64_t fileDescriptor, uint64_t size, uint32_t flags = 0);
  /// Whether anybody has given input or can be asked for it.
  bool hasInput(uint64_t fileDescriptor) const;
  /// Ends a readInput that waits.
  void unblockInput();
  /// False when nobody listens.
  bool writeOutput(uint64_t fileDescriptor, std::string_view text);

  /// Lets clients serve calls in the host's place.
  void enableExtensions();
  /// Tells clients of a call. Returns its result if one of them serves it while somebody wants it.
  std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter);

 private:
  /// Clients who can serve calls. Each is asked alone, and the program waits for its answer.
  class Extensions final : public SorelEventSource {
   public:
    enum class State { Idle, Offered, Served, Declined };

    explicit Extensions(SorelInstance& instance);
    std::optional<uint64_t> offer(uint64_t operation, uint64_t parameter);
    /// The present client's answer, from within its callback.
    void answer(State state, const char* complaint);

    int32_t join(EventStream& stream) override;
    int32_t leave(EventStream& stream) override;

    uint64_t result = 0;

   private:
    SorelInstance& instance_;
    State state_ = State::Idle;
  };

  void provideInput(const SorelIncomingRequest& request);

  SorelInstanceEvent& events_;
  SorelEventSource& inputRequest_;
  SorelEventSource& inputUnblocked_;
  SorelEventSource& output_;
  SorelEventSource& call_;
  Extensions* extensions_ = nullptr;
  std::map<uint64_t, std::string> input_;  // that hasn't been read, by file descriptor
  bool unblocked_ = false;
};

}  // namespace sorel
