#include "semihosting.h"

#include <algorithm>
#include <cerrno>

namespace pexim {
namespace {

enum Call : uint32_t {
  Open = 0x01,
  Close = 0x02,
  WriteCharacter = 0x03,
  WriteText = 0x04,
  Write = 0x05,
  Read = 0x06,
  ReadCharacter = 0x07,
  IsError = 0x08,
  IsTerminal = 0x09,
  Seek = 0x0a,
  FileLength = 0x0c,
  Clock = 0x10,
  Time = 0x11,
  LastError = 0x13,
  GetCommandLine = 0x15,
  HeapInfo = 0x16,
  Exit = 0x18,
  ExitExtended = 0x20,
  Elapsed = 0x30,
  TickFrequency = 0x31,
};

// C programs use the first three without opening them: write(1, text, size) prints. open() returns
// InputHandle for the input, because it must not return 0.
enum Handle : uint32_t { StandardInput, OutputHandle, ErrorHandle, InputHandle, FeaturesHandle };

constexpr uint32_t kFirstWritingMode = 2;  // of open(); lower modes only read

// A program reads this file to learn that exit codes and the error stream are supported.
constexpr std::string_view kFeaturesName = ":semihosting-features", kFeatures = "SHFB\x03";

constexpr uint32_t kFailed = ~0u;
constexpr uint32_t kApplicationExit = 0x20026;
constexpr uint32_t kLongestText = 1 << 20;
constexpr uint32_t kTicksInASecond = 1'000'000;  // as clock() of the C library expects

}  // namespace

std::optional<uint32_t> Semihosting::call() {
  const uint32_t operation = core_.x[10], parameter = core_.x[11];
  const auto isObsolete = core_.watchForDiversion();
  const auto result = host_.delegate(operation, parameter);
  return result || isObsolete() ? result : serve(operation, parameter);
}

std::optional<uint32_t> Semihosting::serve(uint32_t operation, uint32_t parameter) {
  const auto argument = [&](int index) { return word(parameter + 4 * index); };
  // Simulated time, so that every run is the same.
  const auto time = [&](uint64_t unitsInASecond) {
    return core_.cycles() / clockFrequency * unitsInASecond +
           core_.cycles() % clockFrequency * unitsInASecond / clockFrequency;
  };
  switch (operation) {
    case Open:
      return open(bytes(argument(0), std::min(argument(2), kLongestText)), argument(1));
    case Close:
      return close(argument(0));
    case WriteCharacter:
      host_.write(Host::Output, bytes(parameter, 1));
      return 0;
    case WriteText:
      host_.write(Host::Output, text(parameter, kLongestText));
      return 0;
    case Write:
      return write(argument(0), argument(1), argument(2));
    case Read:
      return read(argument(0), argument(1), argument(2));
    case ReadCharacter: {
      char character = 0;
      const auto count = host_.read({&character, 1});
      if (!count) return {};
      return *count ? static_cast<uint8_t>(character) : kFailed;
    }
    case IsError:
      return static_cast<int32_t>(argument(0)) < 0;
    case IsTerminal:
      return argument(0) <= InputHandle;
    case Seek:
      if (argument(0) != FeaturesHandle || argument(1) > kFeatures.size()) return fail(EINVAL);
      featuresRead_ = argument(1);
      return 0;
    case FileLength:
      if (files_.contains(argument(0))) return fail(ENOSYS);
      return argument(0) == FeaturesHandle ? kFeatures.size() : 0;
    case Clock:
      return time(100);
    case Time:
      return time(1);
    case LastError:
      return error_;
    case GetCommandLine: {
      const uint32_t buffer = argument(0), size = argument(1);
      if (commandLine.size() >= size) return fail(E2BIG);
      core_.writeMemory(buffer, std::as_bytes(std::span(commandLine.c_str(), commandLine.size() + 1)));
      const uint32_t length = commandLine.size();
      core_.writeMemory(parameter + 4, std::as_bytes(std::span(&length, 1)));
      return 0;
    }
    case HeapInfo: {  // zeros: the program itself knows where its heap and stack are
      const uint32_t block[4] = {};
      core_.writeMemory(argument(0), std::as_bytes(std::span(block)));
      return 0;
    }
    case Exit:
      host_.exit(parameter == kApplicationExit ? 0 : 1, "The program ended");
      return 0;
    case ExitExtended:
      host_.exit(argument(0) == kApplicationExit ? argument(1) : 1,
                 argument(0) == kApplicationExit ? "The program ended" : "The program was aborted");
      return 0;
    case Elapsed: {
      const uint64_t elapsed = time(kTicksInASecond);
      core_.writeMemory(parameter, std::as_bytes(std::span(&elapsed, 1)));
      return 0;
    }
    case TickFrequency:
      return kTicksInASecond;
    default:
      return fail(ENOSYS);
  }
}

/// A restored program may use files that nobody has any more. It mustn't read from others by mistake, so no
/// handle is used twice.
void Semihosting::serialize(cp::SerializationInterface& state) {
  uint32_t count = opened_;
  state.field("openedFiles", count, 0u);  // older checkpoints lack it
  opened_ = std::max(opened_, count);
}

uint32_t Semihosting::open(const std::string& name, uint32_t mode) {
  if (name == ":tt") return mode < 4 ? InputHandle : mode < 8 ? OutputHandle : ErrorHandle;
  if (name == kFeaturesName) {
    featuresRead_ = 0;
    return FeaturesHandle;
  }
  if (mode >= kFirstWritingMode) return fail(EACCES);
  const auto file = host_.openFile(name);
  if (!file) return fail(ENOENT);
  const uint32_t handle = FeaturesHandle + ++opened_;
  files_[handle] = *file;
  return handle;
}

uint32_t Semihosting::close(uint32_t handle) {
  if (const auto file = files_.extract(handle)) {
    host_.closeFile(file.mapped());
    return 0;
  }
  return handle <= FeaturesHandle ? 0 : fail(EBADF);
}

/// Returns the number of bytes that were not written.
uint32_t Semihosting::write(uint32_t handle, uint32_t address, uint32_t size) {
  if (handle != OutputHandle && handle != ErrorHandle) return fail(EBADF), size;
  const uint32_t count = std::min(size, kLongestText);
  host_.write(handle == ErrorHandle ? Host::Error : Host::Output, bytes(address, count));
  return size - count;
}

/// Returns the number of bytes that were not read.
std::optional<uint32_t> Semihosting::read(uint32_t handle, uint32_t address, uint32_t size) {
  std::string text(std::min(size, kLongestText), '\0');
  const auto isObsolete = core_.watchForDiversion();
  if (handle == InputHandle || handle == StandardInput) {
    const auto count = host_.read(text);
    if (!count) return {};
    text.resize(*count);
  } else if (handle == FeaturesHandle) {
    text = kFeatures.substr(featuresRead_, text.size());
    featuresRead_ += text.size();
  } else if (const auto file = files_.find(handle); file != files_.end()) {
    text.resize(host_.readFile(file->second, text));
  } else {
    return fail(EBADF), size;
  }
  if (isObsolete()) return {};  // the memory may belong to another program
  core_.writeMemory(address, std::as_bytes(std::span(text)));
  return size - text.size();
}

uint32_t Semihosting::fail(uint32_t reason) {
  error_ = reason;
  return kFailed;
}

uint32_t Semihosting::word(uint32_t address) {
  uint32_t value = 0;
  core_.readMemory(address, std::as_writable_bytes(std::span(&value, 1)));
  return value;
}

std::string Semihosting::text(uint32_t address, uint32_t longest) {
  std::string text;
  for (char character; text.size() < longest; text += character) {
    if (!core_.readMemory(address + text.size(), std::as_writable_bytes(std::span(&character, 1))) ||
        !character)
      break;
  }
  return text;
}

std::string Semihosting::bytes(uint32_t address, uint32_t size) {
  std::string text(size, '\0');
  core_.readMemory(address, std::as_writable_bytes(std::span(text)));
  return text;
}

}  // namespace pexim
