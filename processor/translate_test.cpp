#include "translate.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "decoded_code.h"
#include "test_machine.h"

namespace pexim {
namespace {

constexpr uint32_t kData = 0x20001000, kCopy = 64;
// The random programs can change the registers up to kLastRegister, except for ra. The others keep them
// within their memory.
constexpr int kLastRegister = 24, kCodeBase = 25, kWrittenBase = 26, kInstruction = 27, kDataBase = 28,
              kDeviceBase = 29, kTarget = 31;

/// Writes random programs with everything that is translated, and with instructions that interrupt translated
/// code.
class RandomProgram {
 public:
  static constexpr int kLength = 40;
  static constexpr int kChanging = 8;  // instructions at the start that replace each other

  explicit RandomProgram(uint32_t seed) : random_(seed), changesItself_(seed % 4 == 0) {
    while (words.size() < kLength) append(static_cast<Operation>(below(kOperationCount)));
    words.push_back(encode(jal, toAnywhere(words.size())));
    // The trap handler continues after the instruction that has trapped.
    handler = words.size() * 4;
    words.insert(words.end(), {0x34101f73, 0x004f0f13, 0x341f1073, 0x30200073});
  }

  std::vector<uint32_t> words;
  uint32_t handler;

 private:
  using enum Operation;

  uint32_t below(uint32_t end) { return random_() % end; }
  /// A few registers are used often, others now and then.
  uint32_t anyRegister() { return below(below(4) ? 8 : kLastRegister + 1); }
  static constexpr uint32_t rd(uint32_t number) { return number << 7; }
  static constexpr uint32_t rs1(uint32_t number) { return number << 15; }
  static constexpr uint32_t rs2(uint32_t number) { return number << 20; }

  /// Appends an instruction of any kind, sometimes after others that give it something to do.
  void append(Operation o) {
    const uint32_t result = anyRegister(), to = rd(result == 1 ? 0 : result), link = rd(below(2));
    if (isBranch(o)) {
      words.push_back(encode(o, rs1(anyRegister()) | rs2(anyRegister()) | branchAnywhere()));
    } else if (isLoad(o)) {
      words.push_back(encode(o, to | rs1(base()) | offset() << 20));
    } else if (isStore(o)) {
      const uint32_t by = offset();
      words.push_back(encode(o, rs1(base()) | rs2(anyRegister()) | (by & 31) << 7 | by >> 5 << 25));
    } else if (isAtomic(o)) {
      words.push_back(encode(o, to | rs1(base()) | rs2(o == lr_w ? 0 : anyRegister())));
    } else if (o == jal) {
      words.push_back(encode(o, link | toAnywhere(words.size())));
    } else if (o == jalr || o == mret) {  // a return, or a jump by register
      if (below(2)) return words.push_back(encode(jalr, rs1(1)));
      words.push_back(encode(addi, rd(kTarget) | rs1(kCodeBase) | below(kLength) * 4 << 20));
      words.push_back(encode(jalr, link | rs1(kTarget)));
    } else if (o == fence_i) {
      if (!changesItself_ || words.size() < kChanging) return;
      // Replaces one of the first instructions with another one.
      words.push_back(encode(lw, rd(kInstruction) | rs1(kDataBase) | (kCopy + below(kChanging) * 4) << 20));
      words.push_back(encode(sw, rs1(kWrittenBase) | rs2(kInstruction) | rd(below(kChanging) * 4)));
    } else if (o == illegal) {
      words.push_back(0);
    } else if (o < ecall || o > csrrci) {
      words.push_back(encode(o, to | rs1(anyRegister()) | rs2(anyRegister()) | random_() << 25));
    }
  }

  /// Offsets around a page boundary, sometimes misaligned.
  uint32_t offset() { return below(8) * 4 - 16 + (below(8) ? 0 : below(4)); }
  uint32_t base() { return below(4) ? kDataBase : kDeviceBase; }
  uint32_t branchAnywhere() {
    const uint32_t by = (below(kLength) - words.size()) * 4;
    return (by >> 12 & 1) << 31 | (by >> 5 & 63) << 25 | (by >> 1 & 15) << 8 | (by >> 11 & 1) << 7;
  }
  uint32_t toAnywhere(uint32_t from) {
    const uint32_t by = (below(kLength) - from) * 4;
    return (by >> 20 & 1) << 31 | (by >> 1 & 0x3ff) << 21 | (by >> 11 & 1) << 20 | (by >> 12 & 0xff) << 12;
  }

  std::mt19937 random_;
  const bool changesItself_;
};

TEST(Translator, RunsLikeSingleInstructions) {
  const uint32_t firstSeed = GTEST_FLAG_GET(random_seed) * 500;  // --gtest_random_seed tries other programs
  TestMachine translated(3), steps;
  for (uint32_t seed = firstSeed; seed < firstSeed + 500; ++seed) {
    const RandomProgram program(seed);
    std::mt19937 random(seed);
    std::array<uint32_t, 32> values{};
    for (int i = 2; i <= kLastRegister; ++i) values[i] = random() % 4 ? random() >> random() % 32 : -(i % 3);
    // Where a program starts, and where it writes to change itself: in the code memory or the data memory,
    // across a page boundary, or on the bus.
    constexpr uint32_t places[][2] = {{0xff0, 0xff0},
                                      {0xff0, 0x10000ff0},
                                      {0x30002ff0, 0x20002ff0},
                                      {TestMachine::kOutside, TestMachine::kOutside}};
    const auto& [start, written] = places[seed / 8 % std::size(places)];
    values[kCodeBase] = start;
    values[kWrittenBase] = written;
    values[kInstruction] = 0x13;
    values[kDataBase] = kData;
    values[kDeviceBase] = TestMachine::kOutside + 0x800;
    const uint64_t lead = [&] {
      for (TestMachine* machine : {&translated, &steps}) {
        machine->direct = seed / 4 % 2;
        std::ranges::fill(machine->memory, std::byte{});
        Core& core = machine->core;
        core.invalidateBus(0, ~0u);
        core.writeMemory(start, std::as_bytes(std::span(program.words)));
        core.writeMemory(kData + kCopy, std::as_bytes(std::span(program.words).first(program.kChanging)));
        core.reset(start);
        std::ranges::copy(values, core.x.begin());
        core.writeControlRegister(0x305, start + program.handler);
      }
      return translated.core.cycles() - steps.core.cycles();
    }();
    for (int slice = 0; slice < 20; ++slice) {
      // New values, since loops would otherwise only repeat their results.
      const int changed = 2 + random() % 6;
      translated.core.x[changed] = steps.core.x[changed] = random();
      translated.core.run(1 + random() % 100);
      while (translated.core.cycles() - steps.core.cycles() != lead) {
        steps.core.invalidate(0, ~0u);  // so that it decodes the present code
        steps.core.step();
      }
      translated.core.x[Core::kNoResult] = steps.core.x[Core::kNoResult];
      ASSERT_EQ(translated.core.x, steps.core.x) << "program " << seed << ", slice " << slice;
      ASSERT_EQ(translated.core.pc, steps.core.pc) << "program " << seed << ", slice " << slice;
      for (const uint32_t place : {0xff0u, 0x20002ff0u, kData - 128})
        ASSERT_EQ(
            std::memcmp(translated.core.localMemory(place, 256), steps.core.localMemory(place, 256), 256), 0)
            << "program " << seed << ", slice " << slice;
      ASSERT_EQ(std::memcmp(translated.memory, steps.memory, sizeof steps.memory), 0) << "program " << seed;
    }
  }
}

}  // namespace
}  // namespace pexim
