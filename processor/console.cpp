#include "console.h"

#include <algorithm>

#include "foundations/host_console.h"
#include "foundations/tasks.h"

namespace pexim {
namespace {

constexpr size_t kLongestLine = 4096;
constexpr uint32_t kUnset = ~0u;  // the value of a count that no debugger has set

}  // namespace

void Console::write(uint32_t stream, std::string_view text) {
  if (stream != stream_) flush();
  stream_ = stream;
  text_ += text;
  if (text_.size() > kLongestLine) return flush();
  const size_t end = text.rfind('\n');
  if (end == text.npos) return;
  const std::string rest(text.substr(end + 1));
  text_.resize(text_.size() - rest.size());
  flush();
  text_ = rest;
}

void Console::flush() {
  if (!text_.empty()) print(std::exchange(text_, {}));
}

void Console::print(std::string_view text) {
  if (output && output(stream_, text)) return;
  if (debuggers_.anyFor(eslapi::KUMO_CB_AppliOutput)) {
    if (!tellDebuggers(text)) kt::writeToHostConsole(text);
    return;
  }
  // Debuggers without a console get C strings, which end at a zero byte.
  while (!text.empty()) {
    const size_t zero = text.find('\0');
    const std::string_view piece = text.substr(0, zero);
    if (!piece.empty() && !tellDebuggers(piece)) kt::writeToHostConsole(piece);
    text.remove_prefix(piece.size());
    if (text.empty()) break;
    kt::writeToHostConsole(text.substr(0, 1));
    text.remove_prefix(1);
  }
}

/// Returns false if no debugger took the text.
bool Console::tellDebuggers(std::string_view text) {
  uint32_t taken = kUnset;
  debuggers_.appliOutput(stream_, text.size(), &taken, text.data());
  return taken != kUnset;
}

std::optional<size_t> Console::read(std::span<char> buffer, const std::function<bool()>& isObsolete) {
  flush();
  if (buffer.empty()) return 0;  // a client would give all its input
  bool hadProvider = true;
  const kt::TaskQueue::AnswerWait wait([&] { return isObsolete() || (!hadProvider && hasProvider()); });
  const auto count = askProviders(buffer);
  // If the wait was cancelled, a count of 0 doesn't mean the end of the input.
  if (count.value_or(0) == 0 && (kt::TaskQueue::instance().isStopping() || isObsolete())) return {};
  if (count) return std::min(*count, buffer.size());
  hadProvider = hasProvider();  // if a client or a debugger joins during the wait, it is asked instead
  return kt::readFromHostConsole(buffer);
}

bool Console::hasProvider() const {
  return (hasInput && hasInput()) || debuggers_.anyFor(eslapi::KUMO_CB_AppliInput);
}

/// Returns nothing if neither a client nor a debugger answers.
std::optional<size_t> Console::askProviders(std::span<char> buffer) {
  if (input)
    if (const auto count = input(buffer)) return count;
  uint32_t count = kUnset;
  debuggers_.appliInput(0, buffer.size(), &count, buffer.data());
  return count == kUnset ? std::nullopt : std::optional<size_t>(count);
}

size_t Console::readFile(uint32_t file, std::span<char> buffer) {
  uint32_t count = 0;
  debuggers_.appliInput(file, buffer.size(), &count, buffer.data());
  return std::min<size_t>(count, buffer.size());
}

}  // namespace pexim
