#include "peripherals/uart/serial_script.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <utility>

#include "foundations/text.h"

namespace {

constexpr std::string_view kCommand = "WaitForPrompt";
constexpr size_t kLongestCommandLine = 498;  // the rest of a longer line is typed

std::string_view withoutLeadingBlanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(kt::kWhiteSpace), text.size()));
}

}  // namespace

bool SerialScript::open(const std::string& path, std::string escapeSequence) {
  if (isActive() && !canStartAgain_ && path == path_) return true;
  close();
  kt::FileDescriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (!file && path == "/dev/stdin")  // a socket, or a terminal that belongs to another user
    file = kt::FileDescriptor(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0));
  struct stat kind;
  if (!file || fstat(file.get(), &kind) != 0 || S_ISDIR(kind.st_mode)) return false;
  path_ = path;
  escapeSequence_ = std::move(escapeSequence);
  canStartAgain_ = S_ISREG(kind.st_mode);
  file_ = std::move(file);
  // Some editors start files with a byte order mark, which would hide a command.
  const std::string marked = "\xEF\xBB\xBF" + escapeSequence_;
  std::string start(marked.size(), '\0');
  if (pread(file_.get(), start.data(), start.size(), 0) > 0 && start == marked)
    lseek(file_.get(), 3, SEEK_SET);
  return true;
}

/// Whether more of the file is needed: for the next character, or to complete a line that may be a command.
bool SerialScript::needsMore() const {
  if (!file_) return false;
  const std::string_view line = std::string_view(text_).substr(next_, kLongestCommandLine);
  if (line.empty()) return true;
  if (!atLineStart_ || line.size() == kLongestCommandLine || line.find_first_of("\r\n") != line.npos)
    return false;
  return line.starts_with(escapeSequence_) || escapeSequence_.starts_with(line);
}

/// Reads what the file has now, and closes it at its end. Returns false if there is nothing yet.
bool SerialScript::readMore() {
  pollfd state{.fd = file_.get(), .events = POLLIN, .revents = 0};
  if (::poll(&state, 1, 0) <= 0) return false;
  char block[65536];
  const ssize_t count = ::read(file_.get(), block, sizeof block);
  if (count < 0 && kt::isTemporary(errno)) return false;
  if (count == 0 && isatty(file_.get())) return false;  // Ctrl-D: the user may type more
  text_.erase(0, std::exchange(next_, 0));
  if (count > 0) {
    text_.append(block, count);
  } else {
    file_.reset();
  }
  return true;
}

/// Whether the next character can be typed. Carries out a command that comes before it.
bool SerialScript::hasNext() {
  if (awaitsPrompt_) return false;
  while (true) {
    if (skipsBlanks_) next_ = std::min(text_.find_first_not_of(kt::kWhiteSpace, next_), text_.size());
    if (!needsMore()) break;
    if (!readMore()) return false;
  }
  skipsBlanks_ = false;
  if (std::exchange(atLineStart_, false) && takeCommand()) return false;
  return next_ < text_.size();
}

std::optional<uint8_t> SerialScript::read() {
  if (!hasNext()) return {};
  const char character = text_[next_++];
  atLineStart_ = character == '\n';
  return static_cast<uint8_t>(character);
}

void SerialScript::watch(uint8_t printed) {
  if (atLineStart_) hasNext();  // a target may print the prompt before it reads input
  if (awaitsPrompt_ && promptWatch_.completes(prompt_, printed)) awaitsPrompt_ = false;
}

bool SerialScript::takeCommand() {
  std::string_view line = std::string_view(text_).substr(next_, kLongestCommandLine);
  line = line.substr(0, line.find_first_of("\r\n"));
  const size_t end = next_ + line.size();
  if (line.empty() || !line.starts_with(escapeSequence_)) return false;
  line = withoutLeadingBlanks(line.substr(escapeSequence_.size()));
  if (!line.starts_with(kCommand)) return false;
  line = withoutLeadingBlanks(line.substr(kCommand.size()));
  if (line.empty()) return false;

  prompt_ = line;
  promptWatch_.restart();
  awaitsPrompt_ = true;
  atLineStart_ = true;
  skipsBlanks_ = true;
  next_ = end;
  return true;
}
