// Requests of a target program to its host: console and numbered calls. Clients can watch and answer them.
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
    NonBlocking = 2,  // returns what is available
    DontRequest = 4,  // doesn't ask clients for input
  };
  /// Returns at most `size` bytes of input, or any number if `size` is 0. Without flags, asks the clients
  /// that listen, and waits until input arrives, they leave, the run ends or the program no longer needs it.
  std::string readInput(uint64_t fileDescriptor, uint64_t size, uint32_t flags = 0);
  /// Whether there is input, or a client that can be asked for it.
  bool hasInput(uint64_t fileDescriptor) const;
  /// Ends a readInput() that is waiting.
  void unblockInput();
  /// Returns false if no client listens.
  bool writeOutput(uint64_t fileDescriptor, std::string_view text);

  /// Lets clients handle calls instead of the host.
  void enableExtensions();
  /// Reports a call to clients. Returns its result if one of them handles it while the program waits.
  std::optional<uint64_t> semihostingCall(uint64_t operation, uint64_t parameter);

 private:
  /// The clients that can handle calls. They are asked one by one, and the program waits for each answer.
  class Extensions final : public SorelEventSource {
   public:
    enum class State { Idle, Offered, Served, Declined };

    explicit Extensions(SorelInstance& instance);
    std::optional<uint64_t> offer(uint64_t operation, uint64_t parameter);
    /// Takes the answer of the client that is being asked. It must come from within that client's callback.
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
  std::map<uint64_t, std::string> input_;  // not yet read, by file descriptor
  bool unblocked_ = false;
};

}  // namespace sorel
