#include "components/component_type.h"

#include <gtest/gtest.h>

#include "framework/ports.h"

namespace kt {
namespace {

/// Counts what its inputs get, and answers on its output.
class Gate final : public WroughtComponent {
 public:
  static const ComponentType& type();
  using WroughtComponent::WroughtComponent;

  void input(uint32_t index, Signal::State state) {
    seen += std::to_string(index) + (state == Signal::State::Set ? "+" : "-");
  }
  uint64_t doubled() { return limit * 2; }

  std::array<Signal, 3> inputs;
  Signal output;
  uint32_t limit = 0;
  bool muted = false;
  std::string title, seen;
  std::array<uint32_t, 2> levels{};
  ValueState level;
};

const ComponentType& Gate::type() {
  static const ComponentType type{
      .name = "Gate",
      .description = "Gathers signals",
      .parameters = {{"limit", &Gate::limit, 5, {0, 10}, "Upper limit"},
                     {"muted", &Gate::muted, false, "Say nothing"},
                     {"title", &Gate::title, "gate", "What it is called"}},
      .ports = {{"input", &Gate::inputs}, {"output", &Gate::output}, {"level", &Gate::level}},
      .wires = {{"input[*]", &Gate::input}, {"level.getValue", [](Gate& gate) { return gate.levels[1]; }}},
      .registers = {{0x00, "LIMIT", &Gate::limit, "The limit"},
                    {0x04, "DOUBLE", reads(&Gate::doubled), "Twice the limit"},
                    {0x08,
                     "LEVEL1",
                     [](Gate& gate) -> uint32_t& { return gate.levels[1]; },
                     "The second level",
                     {.writable = 0x0F, .atReset = 0x35}}},
      .make = kt::make<Gate>};
  return type;
}

struct Board : WroughtComponent {
  using WroughtComponent::WroughtComponent;
  uint32_t size = 0;
};

ComponentType boardType() {
  return {
      .name = "Board",
      .parameters = {{"size", &Board::size, Hex{4}, "Size of all"}},
      .ports = {ownPort<Signal>("irq", 3)},
      .children = {{"first", Gate::type(), {{"limit", [](const Board& board) { return board.size * 2; }}}},
                   {"second",
                    Gate::type(),
                    {{"title", "fixed"}, unlessGiven("limit", 7, Limits{0, 8}, "Seen so")}}},
      .wires = {{"irq[*]", "first.input[*]"}, {"second.output", "first.input[1]"}},
      .make = kt::make<Board>};
}

TEST(ComponentType, BuildsChildrenWithForcedAndChangedDefaults) {
  const ComponentType type = boardType();
  auto board = type.instantiate(
      "board", nullptr,
      {{"size", "3"}, {"first.limit", "9"}, {"first.muted", "true"}, {"second.title", "mine"}});
  auto& first = static_cast<Gate&>(*board->findChild("first"));
  auto& second = static_cast<Gate&>(*board->findChild("second"));
  EXPECT_EQ(first.limit, 6u) << "the parent's value wins over the user's";
  EXPECT_TRUE(first.muted);
  EXPECT_EQ(first.title, "gate");
  EXPECT_EQ(second.title, "fixed");
  EXPECT_EQ(second.limit, 7u);
  EXPECT_EQ(second.getHierarchicalName(), "board.second");

  EXPECT_EQ(
      static_cast<Gate&>(*type.instantiate("board", nullptr, {{"size", "300"}})->findChild("first")).limit,
      10u)
      << "clamped to the child's range";

  auto described = describeInstances(type);
  ASSERT_EQ(described.size(), 3u);
  EXPECT_EQ(described[0].parameters[0].defaultValue.text, "0x4");
  EXPECT_EQ(described[0].parameters[0].id(), 0x1000007Fu);
  ASSERT_EQ(described[1].parameters.size(), 2u) << "forced ones are hidden";
  EXPECT_EQ(described[2].path, "second");
  EXPECT_EQ(described[2].parameters[0].defaultValue.number, 7);
  EXPECT_EQ(described[2].parameters[0].description, "Seen so");
}

TEST(ComponentType, ConnectsPortsFunctionsAndRegisters) {
  const ComponentType type = boardType();
  auto board = type.instantiate("board");
  auto& first = static_cast<Gate&>(*board->findChild("first"));
  static_cast<Signal*>(board->lookupPort("irq", 2))->drive(true);
  static_cast<Gate&>(*board->findChild("second")).output.drive(false);
  EXPECT_EQ(first.seen, "2+1-");

  const Register& doubled = Gate::type().registers[1];
  first.limit = 4;
  EXPECT_EQ(doubled.read(first), 8u);
  EXPECT_FALSE(doubled.access.write);

  const Register& level = Gate::type().registers[2];
  first.reset(0);
  level.write(first, 0xFFFE);
  EXPECT_EQ(level.read(first), 0x3Eu) << "only the lowest four bits can be written";
  EXPECT_EQ(static_cast<ValueState*>(first.lookupPort("level"))->getValue(), 0x3Eu);
}

TEST(ComponentType, FaultsInATableNameTheirRow) {
  const struct {
    Wire wire;
    const char* part;
  } cases[] = {
      {{"irq[0]", "first.inptu[0]"}, "board: there is no port \"first.inptu[0]\" to connect to"},
      {{"irq[0..4]", "first.input[*]"}, "board: there is no port \"irq[3]\" to connect from"},
      {{"first.output", &Gate::doubled},
       "board: no single behaviour of the port \"board.first.output\" fits"},
  };
  for (const auto& [wire, part] : cases) {
    ComponentType type = boardType();
    type.wires = {wire};
    try {
      type.instantiate("board");
      ADD_FAILURE() << part;
    } catch (const std::runtime_error& error) {
      EXPECT_TRUE(std::string(error.what()).starts_with(part)) << error.what();
    }
  }
}

}  // namespace
}  // namespace kt
