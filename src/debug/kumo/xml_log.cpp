#include "debug/kumo/xml_log.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <bit>
#include <cctype>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "foundations/text.h"

namespace kumo {

namespace {

constexpr size_t kLongestPart = 1 << 20;  // bytes of a call that stay in memory before they are written

/// Names of elements may only contain letters, digits and a few other characters.
std::string cleanName(std::string_view name) {
  std::string clean(name.empty() ? "emptyIdent" : name);
  for (size_t i = 0; i < clean.size(); ++i) {
    const auto character = static_cast<unsigned char>(clean[i]);
    const bool isAllowed = (character < 0x80 && std::isalpha(character)) || std::strchr("_-.", character) ||
                           (i > 0 && std::isdigit(character));
    if (!isAllowed) clean[i] = '_';
  }
  return clean;
}

std::string escape(std::string_view text) {
  std::string escaped;
  for (const char character : text) {
    switch (character) {
      case '"':
        escaped += "&quot;";
        break;
      case '&':
        escaped += "&amp;";
        break;
      case '\'':
        escaped += "&apos;";
        break;
      case '<':
        escaped += "&lt;";
        break;
      case '>':
        escaped += "&gt;";
        break;
      default:
        if (character >= 0x20 && character < 0x7F)
          escaped += character;
        else
          escaped += kt::formatText("\\x%02x", static_cast<unsigned char>(character));
    }
  }
  return escaped;
}

std::string indent(size_t depth) { return std::string(4 * depth, ' '); }

}  // namespace

XmlLog::XmlLog(const std::string& name) {
  open_.push_back(cleanName(name) + "-" + std::to_string(getpid()));
  const std::string& root = open_[0];
  file_ = kt::FileDescriptor(::open((root + ".xml").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
  if (!file_) giveUp("open", errno);
  char time[32] = "", host[HOST_NAME_MAX + 1] = "";
  std::tm local{};
  const std::time_t now = std::time(nullptr);
  std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
  const bool isNamed = gethostname(host, sizeof host - 1) == 0;
  pending_ = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<" + root + "\n time=\"" + time +
             "\"\n KUMO_version=\"KUMO 2.0\"\n hostname=\"" + (isNamed ? escape(host) : "*") +
             "\"\n OS=\"Linux\">\n";
  save();
}

void XmlLog::giveUp(const char* action, int error) {
  std::fprintf(stderr, "KUMOLogger: Unable to %s logfile \"%s.xml\".\n    Error given by OS: %s\n", action,
               open_[0].c_str(), std::strerror(error));
  file_.reset();
}

/// Writes the new text and the closing tags at once, so that the file is always complete.
void XmlLog::save() {
  std::string text = std::move(pending_);
  pending_.clear();
  const size_t length = text.size();
  for (size_t depth = open_.size(); depth-- > 0;) text += indent(depth) + "</" + open_[depth] + ">\n";
  if (!file_) return;
  const ssize_t written = pwrite(file_.get(), text.data(), text.size(), static_cast<off_t>(end_));
  if (written != static_cast<ssize_t>(text.size())) return giveUp("write", written < 0 ? errno : ENOSPC);
  const uint64_t size = end_ + text.size();
  if (size < size_ && ftruncate(file_.get(), static_cast<off_t>(size)) != 0) return;
  end_ += length;
  size_ = size;
}

std::string XmlLog::elapsedTime() const {
  const auto time = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - start_).count();
  return kt::formatText("%lld.%06lld s", static_cast<long long>(time / 1'000'000),
                        static_cast<long long>(time % 1'000'000));
}

// ---- Calls

uint32_t XmlLog::beginCall(const std::string& name, const void* disassembler) {
  if (openCall_ != 0) {
    close();
    comment("Call " + std::to_string(openCall_) + " (\"" + openName_ + "\") interrupted");
  }
  openCall_ = ++lastCall_;
  openName_ = name;
  pending_ += indent(1) + "<" + cleanName(name) + " call_num=\"" + std::to_string(openCall_) + "\"\n" +
              indent(1) + " call_time=\"" + elapsedTime() + "\"\n" + indent(1) + " threadId=\"" +
              std::to_string(syscall(SYS_gettid)) + "\"";
  if (disassembler)
    pending_ += " disassembler_address=\"" + hex(reinterpret_cast<uintptr_t>(disassembler), 16) + "\"";
  pending_ += ">\n";
  open_.push_back(cleanName(name));
  save();
  return openCall_;
}

void XmlLog::callReturned(uint32_t number, const std::string& name) {
  if (openCall_ != number) {
    if (openCall_ != 0) close();
    if (number != lastCall_) comment("Continuing call " + std::to_string(number) + " (\"" + name + "\")");
    openCall_ = number;
    openName_ = name;
    pending_ += indent(1) + "<" + cleanName(name) + " call_num=\"" + std::to_string(number) + "\">\n";
    open_.push_back(cleanName(name));
  }
  leaf("return_time", elapsedTime());
}

void XmlLog::endCall() {
  close();
  openCall_ = 0;
  save();
}

void XmlLog::comment(const std::string& text) { pending_ += "\n<!-- " + text + " -->\n\n"; }

// ---- Values

void XmlLog::open(std::string_view name) {
  pending_ += indent(open_.size()) + "<" + cleanName(name) + ">\n";
  open_.push_back(cleanName(name));
}

void XmlLog::close() {
  pending_ += indent(open_.size() - 1) + "</" + open_.back() + ">\n";
  open_.pop_back();
}

void XmlLog::leaf(std::string_view name, std::string_view text) {
  const std::string clean = cleanName(name);
  pending_ += indent(open_.size()) + "<" + clean + ">";
  pending_.append(text).append("</" + clean + ">\n");
  if (pending_.size() > kLongestPart) save();
}

void XmlLog::putText(std::string_view name, std::string_view text) { leaf(name, escape(text)); }

void XmlLog::putPointer(std::string_view name, const void* pointer) {
  leaf(name, pointer ? hex(reinterpret_cast<uintptr_t>(pointer), 16) : "NULL");
}

void XmlLog::putNumber(std::string_view name, uint64_t value, eslapi::Show show, size_t size) {
  using eslapi::Show;
  constexpr std::string_view kEndianness[] = {"mono", "LE", "BE"};
  switch (show) {
    case Show::Hex:
      return leaf(name, hex(value, static_cast<int>(2 * size)));
    case Show::Bool:
      return leaf(name, value ? "true" : "false");
    case Show::Endianness:
      return leaf(name, value < std::size(kEndianness) ? std::string(kEndianness[value]) : hex(value, 8));
    case Show::BptKinds:
      return leaf(name, bits(value, "KUMO_TARGET_FEATURE_BPT_",
                             {"PROGRAM", "MEMORY", "REGISTER", "INST_STEP", "PROGRAM_RANGE", "EXCEPTION"}));
    case Show::BptTriggers:
      return leaf(name, bits(value, "KUMO_BPT_TRIGGER_ON_", {"READ", "WRITE", "MODIFY"}));
    case Show::FactoryError:
      return leaf(name, value < 14 ? "KUMOFACT_ERROR_" + std::to_string(value)
                                   : "Invalid factory error code: " + hex(value, 1));
    default:
      leaf(name, std::to_string(value));
  }
}

/// A value without a name follows the text `unknown`: in hexadecimal if that ends with "0x", else in decimal.
std::string XmlLog::valueName(uint32_t value, std::span<const std::string_view> names,
                              std::string_view unknown) {
  if (value < names.size()) return std::string(names[value]);
  return std::string(unknown) + (unknown.ends_with("0x") ? hex(value, 1).substr(2) : std::to_string(value));
}

std::string XmlLog::hex(uint64_t value, int digits) {
  return kt::formatText("0x%0*llx", digits, static_cast<unsigned long long>(value));
}

std::string XmlLog::bits(uint64_t value, const char* prefix, std::initializer_list<std::string_view> names) {
  if (value == 0) return "";
  std::vector<std::string> set;
  for (size_t bit = 0; bit < names.size(); ++bit)
    if (value >> bit & 1) set.emplace_back(names.begin()[bit]);
  if (const uint64_t rest = value >> names.size()) set.push_back(hex(rest, 1));
  const std::string text = kt::join(set, ", ");
  return prefix + (std::popcount(value) > 1 ? "{" + text + "}" : text);
}

std::string XmlLog::elementName(std::string_view otherwise, const eslapi::KUMORegValue_t& value) const {
  const auto name = registers.find(value.regNumber);
  return name == registers.end() ? std::string(otherwise) : name->second;
}

}  // namespace kumo
