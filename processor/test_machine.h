// A core with nothing but a console and one page of memory at 0x60000000, for tests that run programs.
#pragma once

#include <cstring>
#include <functional>
#include <optional>
#include <string>

#include "core.h"
#include "elf_file.h"
#include "semihosting.h"

namespace pexim {

class TestMachine : private Surroundings, private Host {
 public:
  explicit TestMachine(uint8_t hotRuns = Core::kHotRuns) : core(*this, hotRuns) {}

  static constexpr uint32_t kOutside = 0x60000000;

  void load(const std::string& path) {
    const Program program = readElf(path);
    for (const Program::Segment& segment : program.segments) core.writeMemory(segment.address, segment.data);
    core.reset(program.entry);
  }

  /// Puts instructions into the code memory and starts there.
  template <size_t n>
  void load(const uint32_t (&code)[n]) {
    core.writeMemory(0, std::as_bytes(std::span(code)));
    core.invalidate(0, sizeof code - 1);
    core.reset(0);
  }

  /// Runs until the program ends, or the core stops for another reason. Skips the time in which it sleeps.
  Stop run(int64_t cycles = 1'000'000'000) {
    const uint64_t end = core.cycles() + cycles;
    while (core.cycles() < end) {
      const Stop stop = core.run(2500);
      if (stop == Stop::Breakpoint) {
        hits = core.takeHits();
        core.passBreakpoint();
      }
      if (stop == Stop::Sleeping && core.cyclesToTimer() < end)
        core.idle(core.cyclesToTimer());
      else if (stop != Stop::Budget)
        return stop;
    }
    return Stop::Budget;
  }

  Core core;
  std::string output;
  std::optional<uint32_t> exitCode;
  std::vector<Core::Hit> hits;  // the last ones
  std::byte memory[4096] = {};
  bool direct = true, present = true, keepsReservations = true;
  int accesses = 0;  // that didn't go directly to memory
  std::function<void()> meanwhile = [] {};

 private:
  Outcome transfer(Access& access) override {
    ++accesses;
    meanwhile();
    if (access.exclusive && !keepsReservations) return Outcome::ExclusiveFailed;
    if (!present || access.address - kOutside >= sizeof memory) return Outcome::Fault;
    std::byte* const host = memory + (access.address - kOutside);
    if (access.kind == Access::Kind::Write)
      std::memcpy(host, &access.data, access.size);
    else
      std::memcpy(&access.data, host, access.size);
    if (direct) access.page = memory;
    return Outcome::Done;
  }
  std::optional<uint32_t> semihostingCall() override { return semihosting_.call(); }

  std::optional<uint32_t> delegate(uint32_t, uint32_t) override {
    meanwhile();
    return {};
  }
  void write(Stream, std::string_view text) override { output += text; }
  std::optional<size_t> read(std::span<char>) override { return 0; }
  void exit(uint32_t code, const std::string&) override {
    exitCode = code;
    core.stop();
  }

  Semihosting semihosting_{core, *this};
};

}  // namespace pexim
