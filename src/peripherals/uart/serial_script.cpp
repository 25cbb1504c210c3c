#include "peripherals/uart/serial_script.h"

#include <algorithm>
#include <fstream>
#include <string_view>

#include "framework/text.h"

namespace {

constexpr std::string_view kCommand = "WaitForPrompt";
constexpr size_t kLongestCommandLine = 498;  // what comes after it is typed

std::string_view withoutLeadingBlanks(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(kt::kWhiteSpace), text.size()));
}

}  // namespace

bool SerialScript::open(const std::string& path, std::string escapeSequence) {
  close();
  escapeSequence_ = std::move(escapeSequence);
  std::ifstream file(path, std::ios::binary);
  char block[65536];
  while (file.read(block, sizeof block) || file.gcount() > 0) text_.append(block, file.gcount());
  return file.eof();
}

std::optional<uint8_t> SerialScript::read() {
  if (awaitsPrompt_ || (atLineStart_ && takeCommand()) || next_ == text_.size()) return {};
  const char character = text_[next_++];
  atLineStart_ = character == '\n';
  return static_cast<uint8_t>(character);
}

void SerialScript::watch(uint8_t printed) {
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
  next_ = std::min(text_.find_first_not_of(kt::kWhiteSpace, end), text_.size());
  return true;
}
