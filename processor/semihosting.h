// The calls by which a program uses its host's console, clock and command line, and ends with an exit code.
// It can't reach files on the host, but a debugger can provide files to read.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>

#include "components/checkpoint.h"
#include "core.h"

namespace pexim {

/// Serves the target's console, and hears when its program has ended.
class Host {
 public:
  enum Stream { Input, Output, Error };
  virtual void write(Stream stream, std::string_view text) = 0;
  /// Returns the number of characters, up to the size of the buffer; 0 at the end of the input. Returns
  /// nothing if the simulation stops first, or nobody needs the input any more.
  virtual std::optional<size_t> read(std::span<char> buffer) = 0;
  /// Lets somebody else serve a call. Returns its result, or nothing if nobody does.
  virtual std::optional<uint32_t> delegate(uint32_t /*operation*/, uint32_t /*parameter*/) { return {}; }
  virtual void exit(uint32_t code, const std::string& reason) = 0;

  /// Files to read. openFile() returns the number of a file, or nothing if nobody has it.
  virtual std::optional<uint32_t> openFile(const std::string& /*name*/) { return {}; }
  virtual size_t readFile(uint32_t /*file*/, std::span<char> /*buffer*/) { return 0; }
  virtual void closeFile(uint32_t /*file*/) {}

 protected:
  ~Host() = default;
};

class Semihosting {
 public:
  Semihosting(Core& core, Host& host) : core_(core), host_(host) {}

  /// Serves the call with its number in a0 and its parameter in a1, like Surroundings::semihostingCall().
  std::optional<uint32_t> call();

  void serialize(cp::SerializationInterface& state);

  std::string commandLine;
  uint64_t clockFrequency = 25'000'000;

 private:
  std::optional<uint32_t> serve(uint32_t operation, uint32_t parameter);
  uint32_t open(const std::string& name, uint32_t mode);
  uint32_t close(uint32_t handle);
  uint32_t write(uint32_t handle, uint32_t address, uint32_t size);
  std::optional<uint32_t> read(uint32_t handle, uint32_t address, uint32_t size);
  uint32_t fail(uint32_t reason);

  uint32_t word(uint32_t address);
  std::string text(uint32_t address, uint32_t longest);
  std::string bytes(uint32_t address, uint32_t size);

  Core& core_;
  Host& host_;
  uint32_t error_ = 0;
  uint32_t featuresRead_ = 0;
  std::map<uint32_t, uint32_t> files_;  // the host's numbers of open files, by handle
  uint32_t opened_ = 0;                 // how many files were opened so far
};

}  // namespace pexim
