#include "translate.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "test_machine.h"

namespace pexim {
namespace {

constexpr uint32_t kData = 0x20001000, kCopy = 64, kFence = 0x100f;
// Programs change the registers up to the last, and the one that only ever holds an instruction.
constexpr int kLastRegister = 26, kInstruction = 27, kDataBase = 28, kDeviceBase = 29;

/// Writes random programs of everything that is translated, and of what interrupts it.
class RandomProgram {
 public:
  static constexpr int kLength = 40;
  static constexpr int kChanging = 8;  // instructions at the start that replace each other

  explicit RandomProgram(uint32_t seed) : random_(seed), changesItself_(seed % 4 == 0) {
    while (words.size() < kLength) add();
    words.push_back(jump(0x6f, words.size()));
    // The trap handler goes on behind the instruction that has trapped.
    handler = words.size() * 4;
    words.insert(words.end(), {0x34101f73, 0x004f0f13, 0x341f1073, 0x30200073});
  }

  std::vector<uint32_t> words;
  uint32_t handler;

 private:
  uint32_t below(uint32_t end) { return random_() % end; }
  template <size_t n>
  uint32_t one(const uint32_t (&of)[n]) {
    return of[below(n)];
  }
  /// A few registers are used often, others now and then.
  uint32_t anyRegister() { return below(below(4) ? 8 : kLastRegister + 1); }

  void add() {
    const uint32_t rd = anyRegister() << 7, rs1 = anyRegister() << 15, rs2 = anyRegister() << 20;
    switch (below(10)) {
      case 0:
      case 1:
        return words.push_back(rd | rs1 | (random_() & 0xfff00000) |
                               one({0x13, 0x2013, 0x3013, 0x4013, 0x6013, 0x7013, 0x37, 0x17}));
      case 2:
        return words.push_back(rd | rs1 | below(32) << 20 | one({0x1013, 0x5013, 0x40005013}));
      case 3:
      case 4:
        return words.push_back(rd | rs1 | rs2 |
                               one({0x33, 0x40000033, 0x1033, 0x2033, 0x3033, 0x4033, 0x5033, 0x40005033,
                                    0x6033, 0x7033, 0x02000033, 0x02001033, 0x02002033, 0x02003033,
                                    0x02004033, 0x02005033, 0x02006033, 0x02007033}));
      case 5:
        return words.push_back(rs1 | rs2 | branch(one({0x63, 0x1063, 0x4063, 0x5063, 0x6063, 0x7063})));
      case 6:
        return words.push_back(load(rd, one({0x03, 0x1003, 0x2003, 0x4003, 0x5003}), base(), offset()));
      case 7:
        return words.push_back(store(rs2, one({0x23, 0x1023, 0x2023}), base(), offset()));
      case 8:
        if (below(2)) return words.push_back(jump(0x6f | rd, words.size()));
        return words.push_back(0x67 | rd | below(kLength) * 4 << 20);  // jalr rd, TARGET(zero)
      default:
        if (!changesItself_ || words.size() < kChanging) return;
        // One of the first instructions takes the place of another one.
        const uint32_t place = below(kChanging) * 4;
        words.push_back(load(kInstruction << 7, 0x2003, kDataBase, kCopy + below(kChanging) * 4));
        words.push_back(store(kInstruction << 20, 0x2023, 0, place));
        words.push_back(kFence);
    }
  }

  /// Around the border of two pages, now and then misaligned.
  uint32_t offset() { return below(8) * 4 - 16 + (below(8) ? 0 : below(4)); }
  uint32_t base() { return below(4) ? kDataBase : kDeviceBase; }
  static uint32_t load(uint32_t rd, uint32_t match, uint32_t base, uint32_t offset) {
    return match | rd | base << 15 | offset << 20;
  }
  static uint32_t store(uint32_t rs2, uint32_t match, uint32_t base, uint32_t offset) {
    return match | rs2 | base << 15 | (offset & 31) << 7 | offset >> 5 << 25;
  }
  uint32_t branch(uint32_t match) {
    const uint32_t by = (below(kLength) - words.size()) * 4;
    return match | (by >> 12 & 1) << 31 | (by >> 5 & 63) << 25 | (by >> 1 & 15) << 8 | (by >> 11 & 1) << 7;
  }
  uint32_t jump(uint32_t match, uint32_t from) {
    const uint32_t by = (below(kLength) - from) * 4;
    return match | (by >> 20 & 1) << 31 | (by >> 1 & 0x3ff) << 21 | (by >> 11 & 1) << 20 |
           (by >> 12 & 0xff) << 12;
  }

  std::mt19937 random_;
  const bool changesItself_;  // which makes all its code be forgotten
};

TEST(Translator, RunsLikeSingleInstructions) {
  const uint32_t firstSeed = GTEST_FLAG_GET(random_seed) * 1000;  // --gtest_random_seed tries other programs
  TestMachine translated(3), steps;
  for (uint32_t seed = firstSeed; seed < firstSeed + 300; ++seed) {
    const RandomProgram program(seed);
    std::mt19937 random(seed);
    std::array<uint32_t, 32> values{};
    for (int i = 1; i <= kLastRegister; ++i) values[i] = random() % 4 ? random() >> random() % 32 : -(i % 3);
    values[kInstruction] = 0x13;
    values[kDataBase] = kData;
    values[kDeviceBase] = TestMachine::kOutside + 0x800;
    const uint64_t lead = [&] {
      for (TestMachine* machine : {&translated, &steps}) {
        machine->direct = false;
        std::ranges::fill(machine->memory, std::byte{});
        Core& core = machine->core;
        core.writeMemory(0, std::as_bytes(std::span(program.words)));
        core.writeMemory(kData + kCopy, std::as_bytes(std::span(program.words).first(program.kChanging)));
        core.invalidate(0, 0xfff);
        core.reset(0);
        std::ranges::copy(values, core.x.begin());
        core.writeControlRegister(0x305, program.handler);
      }
      return translated.core.cycles() - steps.core.cycles();
    }();
    for (int slice = 0; slice < 20; ++slice) {
      translated.core.run(1 + random() % 100);
      while (translated.core.cycles() - steps.core.cycles() != lead) steps.core.step();
      translated.core.x[32] = steps.core.x[32];
      ASSERT_EQ(translated.core.x, steps.core.x) << "program " << seed << ", slice " << slice;
      ASSERT_EQ(translated.core.pc, steps.core.pc) << "program " << seed << ", slice " << slice;
      for (const uint32_t place : {0u, kData - 128})
        ASSERT_EQ(
            std::memcmp(translated.core.localMemory(place, 256), steps.core.localMemory(place, 256), 256), 0)
            << "program " << seed << ", slice " << slice;
      ASSERT_EQ(std::memcmp(translated.memory, steps.memory, sizeof steps.memory), 0) << "program " << seed;
    }
  }
}

}  // namespace
}  // namespace pexim
