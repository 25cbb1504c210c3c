#include "debug/sorel/services/semihosting.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "foundations/tasks.h"

namespace sorel {

namespace {

const std::vector<EventSourceFieldInfo> kCallFields = {
    {"OPERATION", "uint", 8, "Value of the semihosting 2.0 OPERATION NUMBER REGISTER."},
    {"PARAMETER", "uint", 8, "Value of the semihosting 2.0 PARAMETER REGISTER."}};

}  // namespace

SorelInstanceSemihosting::SorelInstanceSemihosting(SorelInstance& instance)
    : SorelAddOn(instance),
      events_(instance.get<SorelInstanceEvent>()),
      inputRequest_(events_.addEventSource(
          {.name = "SOREL_SEMIHOSTING_INPUT_REQUEST",
           .description =
               "The program wants input. Whoever listens must provide it with semihosting_provideInputData(): what users type is then ignored.",
           .fieldInfos =
               {{"FDES", "uint", 8,
                 "File descriptor number used for input. This is usually 0, meaning stdin. This value should be passed to the semihosting_provideInputData() function when passing data."},
                {"NONBLOCK", "bool", 1,
                 "If true this request stems from a non-blocking read operation.If false the target instance is stuck in a blocking read until it receives enough data."},
                {"RAW", "bool", 1,
                 "If true all following user input should be fed into the model immediately when it becomes available, as if a terminal is switched to raw I/O. When this is false, the user input should be fed into the model when the users presses the return key (terminal 'cooked' mode). The user interface may allow editing the line before sending it to the model. The raw/cooked mode should stay active until the next SOREL_SEMIHOSTING_INPUT_REQEST or SOREL_SEMIHOSTING_INPUT_UNBLOCKED event for this file descriptor."},
                {"SIZEHINT", "uint", 8, "Number of bytes which the model will consume immediately."}}})),
      inputUnblocked_(events_.addEventSource(
          {.name = "SOREL_SEMIHOSTING_INPUT_UNBLOCKED",
           .fieldInfos = {{"FDES", "uint", 8,
                           "File descriptor number used for input. This is usually 0, meaning stdin."}}})),
      output_(events_.addEventSource(
          {.name = "SOREL_SEMIHOSTING_OUTPUT",
           .description = "The program has printed something. Users see it only if nobody listens.",
           .fieldInfos =
               {{"DATA", "uint[]", 0, "Characters (bytes) which are written to the file descriptor."},
                {"SIZE", "uint", 8, "Number of bytes in DATA"},
                {"FDES", "uint", 8,
                 "File descriptor number used for input. This is usually 1, meaning stdout or 2 meaning stderr. Other values have target instance or target application specific semantics."}}})),
      call_(events_.addEventSource({.name = "SOREL_SEMIHOSTING_CALL", .fieldInfos = kCallFields})) {
  instance.registerFunction("semihosting_provideInputData", [this](auto& request) { provideInput(request); });
}

// --- The console ---

void SorelInstanceSemihosting::provideInput(const SorelIncomingRequest& request) {
  const auto fileDescriptor = request.getArg<uint64_t>("fDes");
  const auto data = request.getArg<Words>("data");
  const auto size = request.getArg<uint64_t>("size");
  if (data.empty()) fail(E_data_size_error, "data parameter does not contain any data");
  if (size > 8 * data.size())
    fail(E_data_size_error, "size parameter is too large for the amount of data provided");
  if (size < 8 * data.size() - 8)
    fail(E_data_size_error, "size parameter is too small for the amount of data provided");
  input_[fileDescriptor].append(reinterpret_cast<const char*>(data.data()), size);
}

bool SorelInstanceSemihosting::hasInput(uint64_t fileDescriptor) const {
  const auto input = input_.find(fileDescriptor);
  return inputRequest_.hasStreams() || (input != input_.end() && !input->second.empty());
}

std::string SorelInstanceSemihosting::readInput(uint64_t fileDescriptor, uint64_t size, uint32_t flags) {
  std::string& input = input_[fileDescriptor];
  const bool asks = input.empty() && !(flags & DontRequest) && inputRequest_.hasStreams();
  if (asks) {
    Members fields{{"FDES", fileDescriptor}};
    if (flags & NonBlocking) fields.emplace_back("NONBLOCK", true);
    if (flags & Raw) fields.emplace_back("RAW", true);
    fields.emplace_back("SIZEHINT", size);
    unblocked_ = false;
    inputRequest_.fire(0, kNone, fields);
    if (!(flags & NonBlocking)) {
      auto& tasks = kt::TaskQueue::instance();
      tasks.serveUntil([&] {
        return !input.empty() || unblocked_ || !inputRequest_.hasStreams() || !tasks.isInputWanted();
      });
    }
  }
  size_t length = std::min<uint64_t>(input.size(), size ? size : input.size());
  const size_t lineEnd = input.find('\n');
  if (!(flags & Raw) && lineEnd != input.npos) length = std::min(length, lineEnd + 1);
  std::string taken = input.substr(0, length);
  input.erase(0, length);
  if (asks) inputUnblocked_.fire(0, kNone, {{"FDES", fileDescriptor}});
  return taken;
}

void SorelInstanceSemihosting::unblockInput() {
  unblocked_ = true;
  kt::TaskQueue::instance().wake();
}

bool SorelInstanceSemihosting::writeOutput(uint64_t fileDescriptor, std::string_view text) {
  if (text.empty() || !output_.hasStreams()) return false;
  Words words(1 + (text.size() - 1) / 8);
  std::memcpy(words.data(), text.data(), text.size());
  output_.fire(0, kNone, {{"DATA", words}, {"SIZE", text.size()}, {"FDES", fileDescriptor}});
  return true;
}

// --- Calls ---

void SorelInstanceSemihosting::enableExtensions() {
  if (extensions_) return;
  auto source = std::make_unique<Extensions>(instance_);
  extensions_ = source.get();
  events_.addEventSource(std::move(source));
  instance_.registerFunction("semihosting_return", [this](auto& request) {
    extensions_->answer(Extensions::State::Served, "Unprompted semihosting_return() call.");
    extensions_->result = request.template getArg<uint64_t>("retval");
  });
  instance_.registerFunction("semihosting_notImplemented", [this](auto&) {
    extensions_->answer(Extensions::State::Declined, "Unprompted semihosting_notImplemented() call.");
  });
}

std::optional<uint64_t> SorelInstanceSemihosting::semihostingCall(uint64_t operation, uint64_t parameter) {
  if (call_.hasStreams()) call_.fire(0, kNone, {{"OPERATION", operation}, {"PARAMETER", parameter}});
  if (!extensions_ || !extensions_->hasStreams()) return std::nullopt;
  return extensions_->offer(operation, parameter);
}

SorelInstanceSemihosting::Extensions::Extensions(SorelInstance& instance)
    : SorelEventSource({.name = "SOREL_SEMIHOSTING_CALL_EXTENSION", .fieldInfos = kCallFields}),
      instance_(instance) {}

std::optional<uint64_t> SorelInstanceSemihosting::Extensions::offer(uint64_t operation, uint64_t parameter) {
  if (state_ != State::Idle) {
    throw SorelInternalError(
        "Cannot perform a semihosting call while another semihosting call is in progress.");
  }
  result = 0;
  const auto streams = streams_;  // clients may join and leave meanwhile
  auto& tasks = kt::TaskQueue::instance();
  for (const auto& stream : streams) {
    if (!tasks.isAnswerWanted()) break;
    if (!stream->isEnabled()) continue;
    state_ = State::Offered;
    const bool told = stream->deliver(0, kNone, {{"OPERATION", operation}, {"PARAMETER", parameter}});
    if (told) {
      tasks.serveUntil(
          [&] { return state_ != State::Offered || !stream->isEnabled() || !tasks.isAnswerWanted(); });
    }
    if (std::exchange(state_, State::Idle) == State::Served) return result;
  }
  return std::nullopt;
}

void SorelInstanceSemihosting::Extensions::answer(State state, const char* complaint) {
  if (state_ != State::Offered) fail(E_invalid_context, complaint);
  state_ = state;
}

int32_t SorelInstanceSemihosting::Extensions::join(EventStream& stream) {
  if (!stream.settings.syncEc || state_ != State::Idle) return E_error_enabling_event_stream;
  return SorelEventSource::join(stream);
}

/// Clients can't end a subscription in the middle of a call, unless they disconnect.
int32_t SorelInstanceSemihosting::Extensions::leave(EventStream& stream) {
  if (state_ != State::Idle && instance_.connection()->channelOf(stream.settings.ecInstId) != kNone)
    return E_error_disabling_event_stream;
  return SorelEventSource::leave(stream);
}

}  // namespace sorel
