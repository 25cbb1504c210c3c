#include "core.h"

#include <gtest/gtest.h>

#include <random>
#include <tuple>

#include "foundations/test_folder.h"
#include "programs/mixture.h"
#include "register_watch.h"
#include "saved_state.h"
#include "test_machine.h"

namespace pexim {
namespace {

constexpr uint32_t kEdges[] = {0,          1,          2,          3,      31,        32,
                               33,         0x7f,       0x80,       ~0u,    ~1u,       0x7fffffff,
                               0x80000000, 0x80000001, 0x55555555, 0xffff, 0x12345678};

constexpr uint32_t kEbreak = 0x00100073, kAddi = 0x13, kLw = 0x2003, kSw = 0x2023;

constexpr uint32_t encode(uint32_t match, int rd, int rs1, int rs2OrImmediate) {
  return match | rd << 7 | rs1 << 15 | static_cast<uint32_t>(rs2OrImmediate) << 20;
}

TEST(Core, ComputesWhatTheCompilerComputes) {
  using Signed = int32_t;
  struct Row {
    const char* name;
    uint32_t match;
    bool immediate;
    uint32_t (*expected)(uint32_t a, uint32_t b);
  };
  const auto wide = [](uint32_t a) { return static_cast<int64_t>(static_cast<Signed>(a)); };
  static const auto extend = wide;
  const Row rows[] = {
      {"add", 0x33, false, [](uint32_t a, uint32_t b) { return a + b; }},
      {"sub", 0x40000033, false, [](uint32_t a, uint32_t b) { return a - b; }},
      {"sll", 0x1033, false, [](uint32_t a, uint32_t b) { return a << b % 32; }},
      {"slt", 0x2033, false, [](uint32_t a, uint32_t b) -> uint32_t { return extend(a) < extend(b); }},
      {"sltu", 0x3033, false, [](uint32_t a, uint32_t b) -> uint32_t { return a < b; }},
      {"xor", 0x4033, false, [](uint32_t a, uint32_t b) { return a ^ b; }},
      {"srl", 0x5033, false, [](uint32_t a, uint32_t b) { return a >> b % 32; }},
      {"sra", 0x40005033, false, [](uint32_t a, uint32_t b) -> uint32_t { return extend(a) >> b % 32; }},
      {"or", 0x6033, false, [](uint32_t a, uint32_t b) { return a | b; }},
      {"and", 0x7033, false, [](uint32_t a, uint32_t b) { return a & b; }},
      {"mul", 0x02000033, false, [](uint32_t a, uint32_t b) { return a * b; }},
      {"mulh", 0x02001033, false,
       [](uint32_t a, uint32_t b) -> uint32_t { return extend(a) * extend(b) >> 32; }},
      {"mulhsu", 0x02002033, false,
       [](uint32_t a, uint32_t b) -> uint32_t { return extend(a) * int64_t{b} >> 32; }},
      {"mulhu", 0x02003033, false, [](uint32_t a, uint32_t b) -> uint32_t { return uint64_t{a} * b >> 32; }},
      {"div", 0x02004033, false,
       [](uint32_t a, uint32_t b) -> uint32_t { return b ? extend(a) / extend(b) : ~0u; }},
      {"divu", 0x02005033, false, [](uint32_t a, uint32_t b) { return b ? a / b : ~0u; }},
      {"rem", 0x02006033, false,
       [](uint32_t a, uint32_t b) -> uint32_t { return b ? extend(a) % extend(b) : a; }},
      {"remu", 0x02007033, false, [](uint32_t a, uint32_t b) { return b ? a % b : a; }},
      {"addi", 0x13, true, [](uint32_t a, uint32_t b) { return a + b; }},
      {"slti", 0x2013, true, [](uint32_t a, uint32_t b) -> uint32_t { return extend(a) < extend(b); }},
      {"sltiu", 0x3013, true, [](uint32_t a, uint32_t b) -> uint32_t { return a < b; }},
      {"xori", 0x4013, true, [](uint32_t a, uint32_t b) { return a ^ b; }},
      {"ori", 0x6013, true, [](uint32_t a, uint32_t b) { return a | b; }},
      {"andi", 0x7013, true, [](uint32_t a, uint32_t b) { return a & b; }},
  };
  TestMachine machine;
  for (const Row& row : rows) {
    for (const uint32_t a : kEdges) {
      for (uint32_t b : kEdges) {
        if (row.immediate) b = static_cast<Signed>(b << 20) >> 20;
        const uint32_t code[] = {encode(row.match, 12, 10, row.immediate ? b & 0xfff : 11), kEbreak};
        machine.load(code);
        machine.core.x[10] = a;
        machine.core.x[11] = b;
        machine.core.step();
        EXPECT_EQ(machine.core.x[12], row.expected(a, b)) << row.name << ' ' << a << ", " << b;
      }
    }
  }
}

TEST(Core, RunsBlocksLikeSingleInstructions) {
  // Random code contains all pairs of neighbouring operations, so this compares the handlers for two
  // operations with those for one. In two of three rounds, instructions take more or less than one cycle.
  constexpr uint32_t computations[] = {0x13,       0x2013,     0x3013, 0x4013, 0x6013,     0x7013,
                                       0x33,       0x40000033, 0x1033, 0x2033, 0x3033,     0x4033,
                                       0x5033,     0x40005033, 0x6033, 0x7033, 0x02000033, 0x02004033,
                                       0x02007033, 0x37,       0x17,   0x1013, 0x5013,     0x40005013};
  constexpr uint32_t branches[] = {0x63, 0x1063, 0x4063, 0x5063, 0x6063, 0x7063};
  constexpr uint32_t loads[] = {0x03, 0x1003, 0x2003, 0x4003, 0x5003};
  constexpr uint32_t stores[] = {0x23, 0x1023, 0x2023};
  std::mt19937 random(1);
  TestMachine blocks, steps;
  uint32_t code[400];
  for (int round = 0; round < 300; ++round) {
    for (uint32_t& instruction : code) {
      const uint32_t rd = random() % 8, rs1 = random() % 8, rs2 = random() % 8;
      const uint32_t kind = random() % 8, offset = random() % 64 * 4;
      if (kind < 4) {
        const uint32_t match = computations[random() % std::size(computations)];
        instruction = match | rd << 7 | rs1 << 15 | rs2 << 20;
        if ((match & 0x707f) == 0x13 || (match & 0x7f) == 0x37) instruction ^= random() << 25;
      } else if (kind == 4) {  // skips one instruction
        instruction = branches[random() % std::size(branches)] | rs1 << 15 | rs2 << 20 | 8 << 7;
      } else if (kind == 5) {
        instruction = loads[random() % std::size(loads)] | rd << 7 | 8 << 15 | offset << 20;
      } else {
        instruction = stores[random() % std::size(stores)] | 8 << 15 | rs2 << 20 | (offset & 31) << 7 |
                      offset >> 5 << 25;
      }
    }
    code[std::size(code) - 2] = code[std::size(code) - 1] = kEbreak;
    const auto start = [&](TestMachine& machine) {
      machine.load(code);
      for (int i = 1; i < 8; ++i) machine.core.x[i] = kEdges[(i + round) % std::size(kEdges)];
      machine.core.x[8] = 0x20000000;
      machine.core.writeMemory(0x20000000, std::as_bytes(std::span(code, 64)));
      machine.core.setBreakpoints({sizeof code - 8, sizeof code - 4}, {});
    };
    for (TestMachine* machine : {&blocks, &steps}) {
      start(*machine);
      const double least = round % 3 == 1 ? 0.1 : 1;
      std::function<double(uint32_t)> cost;
      if (round % 3) cost = [=](uint32_t word) { return least + word % 16 / 8.0; };
      machine->core.refine(&Core::Refinements::cost, cost);
    }
    const uint64_t before = blocks.core.cycles() - steps.core.cycles();
    ASSERT_EQ(blocks.core.run(10'000), Stop::Breakpoint);
    while (steps.core.pc < sizeof code - 8) ASSERT_EQ(steps.core.step(), Stop::Budget);
    blocks.core.x[Core::kNoResult] = steps.core.x[Core::kNoResult];
    ASSERT_EQ(blocks.core.x, steps.core.x) << "round " << round;
    ASSERT_EQ(blocks.core.pc, steps.core.pc);
    ASSERT_EQ(blocks.core.cycles() - steps.core.cycles(), before) << "round " << round;
    ASSERT_EQ(
        std::memcmp(blocks.core.localMemory(0x20000000, 256), steps.core.localMemory(0x20000000, 256), 256),
        0);
  }
  EXPECT_EQ(blocks.core.instructions(), steps.core.instructions());
}

class Programs : public testing::TestWithParam<const char*> {
 protected:
  std::string path(const std::string& name) const {
    return std::string("processor/programs/O") + GetParam() + "/" + name;
  }
  TestMachine machine;
};
INSTANTIATE_TEST_SUITE_P(Levels, Programs, testing::Values("0", "2", "s"),
                         [](const auto& level) { return std::string("O") + level.param; });

TEST_P(Programs, GiveTheResultsOfTheHost) {
  machine.load(path("mixture.elf"));
  machine.run();
  ASSERT_EQ(machine.exitCode, 0u);
  std::string expected;
  for (uint32_t seed = 1; seed <= 100; ++seed) {
    char line[16];
    std::snprintf(line, sizeof line, "%08x\n", mixture(seed));
    expected += line;
  }
  EXPECT_EQ(machine.output, expected);
}

TEST_P(Programs, FindTheArchitectureThatTheyExpect) {
  machine.load(path("architecture.elf"));
  machine.run();
  EXPECT_EQ(machine.exitCode, 0u) << "The exit code is the line of the failed check in architecture.c";
}

TEST(Core, CopiesAndFillsLikeTheLoopsThatItReplaces) {
  // The byte loops of the C library. The places overlap, also through the memory's other address, cross
  // pages, and go beyond the end of memory.
  const uint32_t copy[] = {0x00058383, 0x00730023, 0xfff60613, 0x00130313, 0x00158593, 0xfe0616e3, kEbreak};
  const uint32_t fill[] = {0x00b30023, 0xfff60613, 0x00130313, 0xfe061ae3, kEbreak};
  constexpr uint32_t data = 0x20000000;
  const auto run = [&](const auto& code, uint32_t to, uint32_t second, uint32_t size) {
    TestMachine blocks, steps;
    for (TestMachine* machine : {&blocks, &steps}) {
      machine->load(code);
      machine->core.writeControlRegister(0x305, 0x100);
      machine->core.setBreakpoints({0x100, sizeof code - 4}, {});  // after a trap, and at the end
      for (uint32_t i = 0; i < 0x4000; ++i)
        *machine->core.localMemory(data + i, 1) = std::byte(i * 7 + i / 256);
      machine->core.x[6] = to;
      machine->core.x[11] = second;
      machine->core.x[12] = size;
    }
    ASSERT_EQ(blocks.core.run(1 << 20), Stop::Breakpoint);
    while (steps.core.pc != blocks.core.pc) steps.core.step();
    blocks.core.x[Core::kNoResult] = steps.core.x[Core::kNoResult];
    EXPECT_EQ(blocks.core.x, steps.core.x) << to << ' ' << second << ' ' << size;
    EXPECT_EQ(blocks.core.cycles(), steps.core.cycles());
    EXPECT_EQ(
        std::memcmp(blocks.core.localMemory(data, 0x4000), steps.core.localMemory(data, 0x4000), 0x4000), 0);
  };
  for (const uint32_t size : {1, 5, 100, 5000}) {
    for (const uint32_t to : {data, data + 3, data + 0x0ff0, data + 0x10000ff0, data + 0x2001, 0x203fff00u}) {
      run(copy, to, data + 0x0fe8, size);
      run(fill, to, 0xab, size);
    }
  }
}

TEST(Core, ReportsATrapHandlerThatTraps) {
  TestMachine machine;
  const uint32_t jumpIntoNothing[] = {encode(kLw, 10, 0, -4)};
  machine.load(jumpIntoNothing);
  EXPECT_EQ(machine.run(), Stop::Lockup);
}

TEST(Core, StopsAtBreakpointsSetInARunningLoop) {
  TestMachine machine;
  const uint32_t loop[] = {encode(kAddi, 5, 5, 1), encode(kSw, 0, 6, 5),
                           0xff9ff06f};  // counts, stores, jumps back
  machine.load(loop);
  machine.core.x[6] = TestMachine::kOutside;
  EXPECT_EQ(machine.run(3000), Stop::Budget);
  machine.core.setBreakpoints({4}, {});
  for (int i = 0; i < 3; ++i) {
    const uint32_t before = machine.core.x[5];
    EXPECT_EQ(machine.run(3000), Stop::Breakpoint);
    EXPECT_EQ(machine.core.pc, 4u);
    EXPECT_EQ(machine.core.x[5], before + (i ? 1 : machine.core.x[5] - before));
  }
  for (const uint32_t address : {8, 0, 8}) {  // with the one at 4 before or after it
    machine.core.setBreakpoints({std::min(address, 4u), std::max(address, 4u)}, {});
    EXPECT_EQ(machine.run(3000), Stop::Breakpoint);
    EXPECT_EQ(machine.core.pc, address);
    machine.core.setBreakpoints({4}, {});
    EXPECT_EQ(machine.run(3000), Stop::Breakpoint);
    EXPECT_EQ(machine.core.pc, 4u);
  }
  machine.core.setBreakpoints({}, {{TestMachine::kOutside + 2, TestMachine::kOutside + 2, false, true}});
  EXPECT_EQ(machine.run(3000), Stop::Breakpoint);
  EXPECT_EQ(machine.core.pc, 8u);
  EXPECT_EQ(machine.hits.at(0).address, TestMachine::kOutside);
  machine.core.setBreakpoints({}, {});
  EXPECT_EQ(machine.run(3000), Stop::Budget);
}

TEST(Core, TellsWhatInstructionsReadAndWrite) {
  TestMachine machine;
  const uint32_t code[] = {0x005322af /* amoadd.w */, 0x00530023 /* sb */, 0x00034283 /* lbu */};
  machine.load(code);
  machine.core.x[5] = 2;
  machine.core.x[6] = TestMachine::kOutside;
  machine.core.setBreakpoints({}, {{TestMachine::kOutside, TestMachine::kOutside, true, true}});
  const auto dataOfStep = [&] {
    EXPECT_EQ(machine.core.step(), Stop::Breakpoint);
    std::vector<uint32_t> data;
    for (const Core::Hit& hit : machine.core.takeHits()) data.push_back(hit.data);
    return data;
  };
  EXPECT_EQ(dataOfStep(), (std::vector<uint32_t>{0, 2}));
  machine.core.x[5] = 0x1234;
  EXPECT_EQ(dataOfStep(), std::vector<uint32_t>{0x34});
  const uint32_t timer = machine.core.x[6] = 0x02004000;  // it is off: all bits are set
  machine.core.setBreakpoints({}, {{timer, timer, true, true}});
  EXPECT_EQ(dataOfStep(), std::vector<uint32_t>{0xff});
}

TEST(Core, SeesAtOnceThatAWindowCloses) {
  TestMachine machine;
  const uint32_t loop[] = {encode(kLw, 5, 6, 0), 0xffdff06f};
  machine.load(loop);
  machine.core.x[6] = TestMachine::kOutside;
  machine.run(3000);
  EXPECT_EQ(machine.accesses, 1);
  machine.present = false;
  machine.core.invalidateBus(0, ~0u);
  machine.core.writeControlRegister(0x305, 0x1000);
  machine.core.setBreakpoints({0x1000}, {});
  EXPECT_EQ(machine.run(3000), Stop::Breakpoint);
  uint32_t cause = 0;
  machine.core.readControlRegister(0x342, cause);
  EXPECT_EQ(cause, 5u);
}

TEST(Core, LeavesNoTraceOfAnInstructionDuringWhichItIsSentElsewhere) {
  const uint32_t code[] = {encode(kLw, 5, 6, 0),
                           encode(kSw, 0, 6, 5),
                           0x005322af /* amoadd.w */,
                           0 /* traps to the next one */,
                           encode(kAddi, 10, 0, 0x18) /* the call that ends the program */,
                           0x01f01013,
                           kEbreak,
                           0x40705013};
  for (const bool byReset : {false, true})
    for (int moment = 1;; ++moment) {
      TestMachine machine;
      Core& core = machine.core;
      machine.direct = false;
      std::memcpy(machine.memory, code, sizeof code);
      core.reset(TestMachine::kOutside);
      core.x[6] = TestMachine::kOutside + sizeof code;
      core.writeControlRegister(0x305, TestMachine::kOutside + 16);
      const auto state = [&] { return std::tuple(core.pc, core.x, core.instructions(), core.traps()); };
      auto expected = state();
      int seen = 0;
      machine.meanwhile = [&] {
        if (++seen != moment) return;
        byReset ? core.reset(256) : core.jump(256);
        core.stop();
        expected = state();
      };
      EXPECT_EQ(machine.run(), Stop::Requested);
      EXPECT_EQ(machine.exitCode.has_value(), seen != moment);
      if (seen != moment) break;
      EXPECT_EQ(state(), expected) << "moment " << moment << ", reset " << byReset;
    }
}

TEST(Core, ReportsABreakpointAtAnAccessThatStopsIt) {
  TestMachine machine;
  const uint32_t code[] = {encode(kSw, 0, 6, 5), 0x0000006f};
  machine.load(code);
  machine.core.x[6] = TestMachine::kOutside;
  machine.core.setBreakpoints({}, {{TestMachine::kOutside, TestMachine::kOutside, false, true}});
  machine.meanwhile = [&] { machine.core.stop(); };
  EXPECT_EQ(machine.run(), Stop::Breakpoint) << "if the board holds the core now, it won't run again";
}

TEST(Core, EndsARunDuringWhichItIsRestored) {
  TestMachine machine;
  machine.direct = false;
  const uint32_t loop[] = {encode(kLw, 5, 6, 0), 0xffdff06f};
  machine.load(loop);
  machine.core.x[6] = TestMachine::kOutside;
  const kt::TestFolder folder;
  const cp::Files files(folder.path.string(), "core");
  kt::JSONValue state = kt::JSONValue::makeObject();
  const auto serialize = [&](bool saving) {
    cp::SerializationInterface interface(state, saving);
    SavedState::serialize(machine.core, interface, files);
  };
  serialize(true);
  machine.run(100'000);
  machine.meanwhile = [&, isRestored = false]() mutable {
    if (!std::exchange(isRestored, true)) serialize(false);
  };
  machine.core.run(1000);
  EXPECT_LE(machine.core.cycles(), 1000u);
}

TEST(Semihosting, NeverTakesOneFileForAnother) {
  struct : Host {
    void write(Stream, std::string_view) override {}
    std::optional<size_t> read(std::span<char>) override { return 0; }
    void exit(uint32_t, const std::string&) override {}
    std::optional<uint32_t> openFile(const std::string&) override { return 1; }
  } host;
  TestMachine machine;
  Semihosting saved(machine.core, host), restored(machine.core, host);
  machine.core.x[10] = 1;  // open()
  const auto first = saved.call();
  kt::JSONValue state = kt::JSONValue::makeObject();
  for (const bool saving : {true, false}) {
    cp::SerializationInterface interface(state, saving);
    (saving ? saved : restored).serialize(interface);
  }
  EXPECT_NE(restored.call(), first) << "the program may still read from the first one";
}

TEST(Core, FaultsAtAtomicsWhereNobodyKeepsReservations) {
  struct Row {
    uint32_t instruction, cause;
  };
  for (const Row& row : {Row{0x100322af, 5}, Row{0x005322af, 7}}) {  // lr.w, amoadd.w
    TestMachine machine;
    const uint32_t code[] = {row.instruction};
    machine.load(code);
    machine.keepsReservations = false;
    machine.core.x[6] = TestMachine::kOutside;
    machine.core.step();
    uint32_t cause = 0;
    machine.core.readControlRegister(0x342, cause);
    EXPECT_EQ(cause, row.cause);
  }
}

TEST(Core, LosesAReservationWhereSomebodyElseMayHaveWritten) {
  for (const bool isThere : {true, false}) {
    TestMachine machine;
    const uint32_t code[] = {0x100322af, 0x185322af};  // lr.w t0, (t1); sc.w t0, t0, (t1)
    machine.load(code);
    machine.core.x[6] = TestMachine::kOutside + 8;
    machine.core.step();
    const uint32_t page = TestMachine::kOutside + (isThere ? 0 : 0x1000);
    machine.core.invalidateBus(page, page + 0xfff);
    machine.core.step();
    EXPECT_EQ(machine.core.x[5], isThere);
  }
}

TEST(Core, ContinuesToCountFromWhatIsWritten) {
  TestMachine machine;
  const uint32_t code[] = {0xb0205073, 0xb0202573, 0xb02025f3,
                           kEbreak};  // csrwi minstret, 0; csrr a0; csrr a1
  machine.load(code);
  for (int i = 0; i < 3; ++i) machine.core.step();
  EXPECT_EQ(machine.core.x[10], 0u);
  EXPECT_EQ(machine.core.x[11], 1u);
}

TEST(Core, LetsAHandlerRetryWithoutEnd) {
  TestMachine machine;
  const uint32_t code[] = {0x30200073, 0x00032283};  // the handler at 0 returns at once to a load
  machine.load(code);
  machine.core.pc = 4;
  machine.core.x[6] = 0xfffffff0;
  EXPECT_EQ(machine.run(10'000), Stop::Budget);
}

TEST(Core, LetsAProgramJumpOutOfItsHandler) {
  constexpr struct {
    uint32_t base;  // the register with the address: x0, or the counter
    uint32_t loads;
  } rows[] = {{0, 5000}, {5, 100'000}};
  for (const auto& [base, loads] : rows) {
    TestMachine machine;
    // The loop is its own trap handler, and ends when so many loads have failed.
    const uint32_t code[] = {encode(kAddi, 5, 5, -4), 0x00628463, encode(kLw, 7, base, -4), kEbreak};
    machine.load(code);
    machine.core.x[6] = -4 * loads;
    machine.core.setBreakpoints({12}, {});
    EXPECT_EQ(machine.run(), Stop::Breakpoint) << loads;
  }
}

TEST(Core, ForgetsCodeThatChangesAtItsOtherAddress) {
  TestMachine machine;
  const uint32_t loop[] = {encode(kAddi, 5, 0, 1), 0xffdff06f}, changed[] = {encode(kAddi, 5, 0, 2)};
  machine.load(loop);
  machine.run(3000);
  EXPECT_EQ(machine.core.x[5], 1u);
  machine.core.writeMemory(0x10000000, std::as_bytes(std::span(changed)));
  machine.core.invalidate(0x10000000, 0x10000003);
  machine.run(3000);
  EXPECT_EQ(machine.core.x[5], 2u);
}

TEST(Core, RunsCodeAsItIsWritten) {
  // The caller adds 1 to the number that a function adds, calls the function several times, and starts again.
  const uint32_t caller[] = {0x00b282b3, 0x00532023, 0x00060413, 0x000380e7, 0xfff40413,
                             0xfe041ce3, 0xfff48493, 0xfe0492e3, kEbreak};
  const uint32_t function[] = {encode(kAddi, 0, 0, 0), encode(kAddi, 10, 10, 0), 0x00008067};
  constexpr uint32_t code = 0x10000000, data = 0x30000000, outside = TestMachine::kOutside;
  struct Row {
    uint32_t caller, function, written;
  };
  for (const Row& row :
       {Row{code, code + 0x40, code + 0x40}, Row{code, code + 0x40, 0x40}, Row{code, data, data},
        Row{code, data + 0xffc, data + 0xffc}, Row{data, data + 0x40, data + 0x40},
        Row{code, outside, outside}, Row{outside, outside + 0x40, outside + 0x40}}) {
    for (const uint32_t calls : {1, 600}) {  // only the caller becomes hot, or the function, too
      TestMachine machine;
      Core& core = machine.core;
      const uint32_t rounds = 1000;
      core.writeMemory(row.caller, std::as_bytes(std::span(caller)));
      core.writeMemory(row.function, std::as_bytes(std::span(function)));
      core.reset(row.caller);
      core.setBreakpoints({row.caller + 32}, {});
      core.x[5] = function[1];
      core.x[6] = row.written + 4;
      core.x[7] = row.function;
      core.x[9] = rounds;
      core.x[11] = 1 << 20;
      core.x[12] = calls;
      EXPECT_EQ(machine.run(), Stop::Breakpoint);
      EXPECT_EQ(core.x[10], calls * rounds * (rounds + 1) / 2) << row.caller << ' ' << row.written;
    }
  }
}

TEST(Core, DecodesAfterAFenceOnlyWhatHasChanged) {
  TestMachine machine;
  const uint32_t loop[] = {0x100f, encode(kAddi, 10, 0, 1), 0xff9ff06f};  // begins with fence.i
  machine.core.writeMemory(TestMachine::kOutside, std::as_bytes(std::span(loop)));
  machine.core.reset(TestMachine::kOutside);
  machine.run(3000);
  const int accesses = machine.accesses;
  machine.run(3000);
  EXPECT_EQ(machine.accesses, accesses);
  machine.memory[7] = std::byte{0x00};  // written like this by another bus master: addi a0, zero, 2
  machine.memory[6] = std::byte{0x20};
  machine.core.jump(TestMachine::kOutside + 4);  // decoding code here doesn't hide the change
  machine.run(3000);
  EXPECT_EQ(machine.core.x[10], 2u);
}

TEST(Core, StopsInAHandlerThatInterruptsWhereTheRunContinues) {
  TestMachine machine;
  uint32_t code[66] = {encode(kAddi, 5, 5, 1), 0xffdff06f};
  code[64] = encode(kAddi, 7, 7, 1);
  code[65] = 0x30200073;
  machine.load(code);
  machine.core.writeControlRegister(0x305, 256);
  machine.core.writeControlRegister(0x304, 1 << 3);
  machine.core.writeControlRegister(0x300, 1 << 3);
  machine.core.setBreakpoints({0, 256}, {});
  const auto stopsAt = [&] {
    EXPECT_EQ(machine.run(1000), Stop::Breakpoint);
    return machine.core.pc;
  };
  EXPECT_EQ(stopsAt(), 0u);
  machine.core.setNonMaskableInterrupt(true);
  EXPECT_EQ(stopsAt(), 256u);
  EXPECT_EQ(machine.core.x[5], 0u);
  EXPECT_EQ(stopsAt(), 0u);
}

TEST(Core, StopsWhereAHandlerReturnsToTheInstructionThatItInterrupted) {
  TestMachine machine;
  uint32_t code[65] = {encode(kAddi, 5, 5, 1), encode(kAddi, 5, 5, 1), 0xff9ff06f};
  code[64] = 0xf01ff06f;  // to the start
  machine.load(code);
  machine.core.writeControlRegister(0x305, 256);
  machine.core.setBreakpoints({4}, {});
  machine.core.jump(4);
  for (const uint32_t count : {0, 1, 3}) {
    EXPECT_EQ(machine.run(1000), Stop::Breakpoint);
    EXPECT_EQ(machine.core.x[5], count);
    machine.core.setNonMaskableInterrupt(count == 0);
  }
}

TEST(Core, StaysAwakeInTheHandlerOfAnInterruptBetweenTwoRuns) {
  TestMachine machine;
  machine.load({{0x10500073}});
  EXPECT_EQ(machine.run(1000), Stop::Sleeping);
  machine.core.setNonMaskableInterrupt(true);
  machine.core.takeInterrupt();
  EXPECT_FALSE(machine.core.asleep());
}

TEST(Core, InterruptsTheSameInstructionsHoweverARunIsCut) {
  uint32_t code[72] = {};
  std::fill_n(code, 64, encode(kAddi, 5, 5, 1));
  code[0] = 0x2023 | 10 << 15;  // the timer is due at 0
  code[1] = 0x2023 | 10 << 15 | 4 << 7;
  code[20] = encode(0x7013, 12, 5, 1);
  code[21] = 0xc63 | 12 << 15;  // skips five instructions in some rounds
  code[30] = 0x30047073;        // turns interrupts off
  code[50] = 0x30046073;        // turns them on, often when one is due
  code[63] = 0xf0dff06f;        // to the third instruction
  // The handler mixes the address that it has interrupted into x7, and sets the timer again.
  const uint32_t handler[] = {0x34102373,
                              encode(0x33, 7, 7, 6),
                              encode(0x02000033, 7, 7, 9),
                              encode(kLw, 6, 10, 0),
                              encode(kAddi, 6, 6, 97),
                              0x2023 | 10 << 15 | 6 << 20,
                              0x30200073};
  std::ranges::copy(handler, code + 64);

  std::mt19937 random(1);
  const auto registersAfter = [&](const std::function<void(Core&, int64_t left)>& advance) {
    TestMachine machine(20);
    Core& core = machine.core;
    machine.load(code);
    core.x[9] = 33;
    core.x[10] = 0x02004000;
    core.writeControlRegister(0x305, 256);
    core.writeControlRegister(0x304, 1 << 7 | 1 << 11);
    core.writeControlRegister(0x300, 1 << 3);
    const uint64_t end = core.cycles() + 50'000;
    while (core.cycles() < end) advance(core, end - core.cycles());
    EXPECT_EQ(core.cycles(), end);
    core.x[Core::kNoResult] = 0;
    return core.x;
  };
  const auto whole = registersAfter([](Core& core, int64_t left) { core.run(left); });
  EXPECT_EQ(whole, registersAfter([](Core& core, int64_t) { core.step(); }));
  EXPECT_EQ(whole, registersAfter([&](Core& core, int64_t left) {
              core.run(std::min<int64_t>(left, 1 + random() % 200));
            }));
  EXPECT_EQ(whole, registersAfter([&](Core& core, int64_t left) {
              core.setBreakpoints({static_cast<uint32_t>(random() % 70 * 4)}, {});
              core.run(left);
              core.takeHits();
            }));
  EXPECT_EQ(whole, registersAfter([&](Core& core, int64_t left) {
              core.refine(&Core::Refinements::cost, [](uint32_t) { return 1; });
              core.run(left);
            }));
}

TEST(Core, LetsDevicesInterruptBeforeTheTimerInTheSameCycle) {
  for (const int runs : {1, 5}) {
    TestMachine machine;
    machine.load({encode(kAddi, 5, 5, 1), 0xffdff06f});
    Core& core = machine.core;
    core.writeInterrupts(0x02004000, 5);  // the timer
    core.writeInterrupts(0x02004004, 0);
    core.writeInterrupts(0x0c000004, 1);  // a device: its priority, and a bit that enables it
    core.writeInterrupts(0x0c002000, 2);
    core.writeControlRegister(0x304, 1 << 7 | 1 << 11);
    core.writeControlRegister(0x300, 1 << 3);
    for (int i = 0; i < runs; ++i) runs == 1 ? core.run(5) : core.step();
    core.setInterrupt(0, true);  // devices take their turn after the core
    core.step();
    EXPECT_EQ(core.lastTrap().cause, 0x8000000b);
  }
}

TEST(Core, RunsAnInstructionBeforeTheInterruptOfItsOwnFetch) {
  // A protection controller that refuses a fetch raises an interrupt. If that came first, the handler would
  // return to the same fetch again and again.
  TestMachine machine;
  machine.direct = false;
  Core& core = machine.core;
  core.reset(TestMachine::kOutside);
  core.writeInterrupts(0x0c000004, 1);
  core.writeInterrupts(0x0c002000, 2);
  core.writeControlRegister(0x304, 1 << 11);
  core.writeControlRegister(0x300, 1 << 3);
  machine.meanwhile = [&] { core.setInterrupt(0, true); };
  core.run(1);
  EXPECT_EQ(core.lastTrap().pc, TestMachine::kOutside);
  EXPECT_EQ(core.lastTrap().cause, 2u) << "the illegal instruction 0";
}

TEST(Core, ReadsDevicesOnlyAfterTheyHadTheirTurn) {
  TestMachine machine;
  machine.direct = false;
  machine.load({encode(kAddi, 5, 5, 1), encode(kAddi, 5, 5, 1), encode(kAddi, 5, 5, 1), encode(kLw, 7, 6, 0),
                0xff1ff06f});
  machine.core.x[6] = TestMachine::kOutside;
  for (const int accesses : {0, 1, 1, 2}) {
    machine.core.run(2);
    EXPECT_EQ(machine.accesses, accesses);
  }
}

TEST(Core, StopsAtEveryInstructionInARange) {
  TestMachine machine;
  const uint32_t code[] = {encode(kAddi, 5, 5, 1), encode(kAddi, 5, 5, 1), encode(kAddi, 5, 5, 1),
                           encode(kAddi, 5, 5, 1), 0xff1ff06f};
  machine.load(code);
  machine.core.setBreakpoints({{5, 12}}, {});
  for (const uint32_t stop : {8, 12, 8}) {
    EXPECT_EQ(machine.run(1000), Stop::Breakpoint);
    EXPECT_EQ(machine.core.pc, stop);
  }
}

TEST(Core, SaysWhatInstructionsDoToRegisters) {
  TestMachine machine;
  const uint32_t code[] = {encode(kAddi, 10, 11, 5),
                           0x34051573 /* csrrw a0, mscratch, a0 */,
                           encode(kSw, 0, 0, 10) | 0x10 << 7,
                           encode(kLw, 10, 0, -16),
                           0,
                           0x30046073 /* csrsi mstatus, 8 */};
  machine.load(code);
  machine.core.x[11] = 2;
  machine.core.writeControlRegister(0x305, 20);  // the load's trap leads to the last instruction
  machine.core.writeControlRegister(0x304, 1 << 3);
  machine.core.writeInterrupts(LocalInterruptor::kBase, 1);
  std::string log;
  for (int i = 0; i < 6; ++i) {
    std::vector<kt::CoreRegisterAccess> accesses;
    stepAndWatch(machine.core, accesses);
    for (const kt::CoreRegisterAccess& access : accesses)
      log += std::to_string(access.number) + (access.isUpdate ? ':' : '=') + std::to_string(access.before) +
             (access.isUpdate ? ">" + std::to_string(access.after) : "") + "@" +
             std::to_string(access.address) + " ";
    log += "| ";
  }
  EXPECT_EQ(
      log,
      "12=2@0 11:0>7@0 | 11=7@4 37=0@4 37:0>7@4 11:7>0@4 | 11=0@8 | "
      "34:0>6144@12 38:0>12@12 39:0>5@12 40:0>4294967280@12 | "
      "34=6144@20 34:6144>6152@20 | 34:6152>6272@24 38:12>24@24 39:5>2147483651@24 40:4294967280>0@24 | ");
}

TEST(Core, SaysThatAHandlersReturnAllowsInterrupts) {
  TestMachine machine;
  const uint32_t code[] = {0x30200073};  // mret
  machine.load(code);
  machine.core.writeControlRegister(0x300, 0x80);
  std::vector<kt::CoreRegisterAccess> accesses;
  stepAndWatch(machine.core, accesses);
  ASSERT_EQ(accesses.size(), 1u);
  EXPECT_EQ(std::tuple(accesses[0].before, accesses[0].after), std::tuple(0x80, 0x88));
}

TEST(Core, SaysWhatTheHostAnswers) {
  TestMachine machine;
  const uint32_t call[] = {0x01f01013, kEbreak, 0x40705013};
  machine.load(call);
  machine.core.x[10] = 0x13;  // asks for the last error, which is 0
  std::vector<kt::CoreRegisterAccess> accesses;
  for (int i = 0; i < 2; ++i) stepAndWatch(machine.core, accesses);
  ASSERT_EQ(accesses.size(), 3u);
  const kt::CoreRegisterAccess& answer = accesses[2];
  EXPECT_EQ(std::tuple(answer.number, answer.isUpdate, answer.before, answer.after, answer.address),
            std::tuple(kFirstGeneral + 10, true, 0x13, 0, 4));
}

TEST(InterruptController, ForgetsAfterAResetWhatWasRaisedBefore) {
  constexpr uint32_t pending = 0x1004, enable = 0x2004;
  InterruptController controller;
  const auto setAll = [&](bool state) {
    for (int line = 0; line < InterruptController::kLines; ++line) controller.setLine(line, state);
  };
  setAll(true);
  controller.reset();
  EXPECT_EQ(controller.peek(pending), ~0u);
  setAll(false);
  EXPECT_EQ(controller.peek(pending), 0u);
  controller.write(enable, 1);
  setAll(true);
  setAll(false);
  EXPECT_EQ(controller.peek(pending), 1u);
}

}  // namespace
}  // namespace pexim
