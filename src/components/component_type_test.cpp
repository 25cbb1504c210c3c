#include "components/component_type.h"

#include <gtest/gtest.h>

#include "components/view/client.h"
#include "foundations/text.h"
#include "framework/ports.h"

namespace kt {
namespace {

/// Records the calls of its inputs.
class Gate final : public WroughtComponent {
 public:
  static const ComponentType& type();
  using WroughtComponent::WroughtComponent;

  void input(uint32_t index, Signal::State state) {
    last = state;
    seen += std::to_string(index) + (state == Signal::State::Set ? "+" : "-");
  }
  uint64_t doubled() { return limit * 2; }

  std::array<Signal, 3> inputs;
  Signal output;
  uint32_t limit = 0;
  bool muted = false;
  Signal::State last = Signal::State::Clear;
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
                     {.writable = 0x0F, .atReset = 0x35}},
                    {0x0C, "LAST", &Gate::last, "The last state of an input"}},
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

TEST(ComponentType, BuildsChildrenWithFixedValuesAndOtherDefaults) {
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
  ASSERT_EQ(described[1].parameters.size(), 2u) << "fixed parameters are hidden";
  EXPECT_EQ(described[2].path, "second");
  EXPECT_EQ(described[2].parameters[0].defaultValue.number, 7);
  EXPECT_EQ(described[2].parameters[0].description, "Seen so");
}

eslapi::KUMO& viewOf(Component& component) {
  KUMOMap views;
  component.populateKUMOMap(views, "");
  return dynamic_cast<eslapi::KUMO&>(*views.at(component.getName()));
}

eslapi::KUMOParameterValue_t number(const char* name, int64_t value = 0) {
  return {.parameterID = parameterId(name), .dataType = eslapi::KUMO_PARAM_INT, .intValue = value};
}

TEST(ComponentType, ShowsDebuggersTheSettingsOfItsParent) {
  const ComponentType type = boardType();
  auto board = type.instantiate("board");
  auto& second = static_cast<Gate&>(*board->findChild("second"));
  eslapi::KUMO& view = viewOf(second);
  EXPECT_EQ(eslapi::obtain<eslapi::KUMO>(&second.trace), &view) << "for plug-ins that follow its trace";

  const auto shown = eslapi::readList<eslapi::KUMOParameterInfo_t>(
      [&](auto... page) { return view.KUMOGetParameters(page...); });
  ASSERT_EQ(shown.size(), 2u) << "the parent has fixed the title";
  EXPECT_EQ(shown[0].defaultValue, 7);
  EXPECT_EQ(shown[0].description, "Seen so");

  eslapi::KUMOFactoryErrorMessage_t error;
  auto limit = number("limit", 10);
  ASSERT_EQ(view.KUMOSetParameters(1, &limit, &error), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(second.limit, 8u) << "within the parent's limits";
  EXPECT_EQ(limit.intValue, 8) << "the debugger gets the actual value";
  auto size = number("size", 0x100000003);
  ASSERT_EQ(viewOf(*board).KUMOSetParameters(1, &size, &error), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(size.intValue, 3) << "as much as the board can hold";

  eslapi::KUMOParameterValue_t title{.parameterID = parameterId("title"),
                                     .dataType = eslapi::KUMO_PARAM_STRING};
  uint32_t count = 0;
  ASSERT_EQ(view.KUMOGetParameterValues(1, &count, &title), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(title.stringValue, "fixed") << "it can still be read by its id";

  auto wrong = number("title");
  testing::internal::CaptureStdout();
  EXPECT_EQ(view.KUMOGetParameterValues(1, &count, &wrong), eslapi::KUMO_STATUS_GeneralError);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            formatText("error: Component__Gate::parameter_read_func: undefined parameter id '0x%08x'\n",
                       parameterId("title")));
}

TEST(ComponentType, MayFixItsParametersAndShowLess) {
  ComponentType type = Gate::type();
  type.firstParameterId = 1;
  auto gate = type.instantiate("gate");
  eslapi::KUMO& view = viewOf(*gate);
  eslapi::KUMOParameterInfo_t muted;
  ASSERT_EQ(view.KUMOGetParameterInfo("muted", &muted), eslapi::KUMO_STATUS_OK);
  EXPECT_EQ(muted.id, 2u);
  EXPECT_EQ(muted.maxValue, 1);
  eslapi::KUMOFactoryErrorMessage_t error;
  eslapi::KUMOParameterValue_t limit{.parameterID = 1, .dataType = eslapi::KUMO_PARAM_INT, .intValue = 3};
  EXPECT_EQ(view.KUMOSetParameters(1, &limit, &error), eslapi::KUMO_STATUS_IllegalArgument);
  EXPECT_EQ(static_cast<Gate&>(*gate).limit, 5u);

  ComponentType board = boardType();
  board.children[1].type = &type;
  type.exposure = Exposure::Traces;
  EXPECT_EQ(describeInstances(board).size(), 2u);
}

TEST(ComponentType, HasPropertiesThatPluginsAskFor) {
  ComponentType type = Gate::type();
  type.properties = {{"hidden", "1"}};
  auto gate = type.instantiate("gate");
  const struct {
    const char* command;
    eslapi::KUMOReturn_t status;
    const char* text;
  } cases[] = {{"GetProperty:component_name", eslapi::KUMO_STATUS_OK, "Gate"},
               {"GetProperty:hidden", eslapi::KUMO_STATUS_OK, "1"},
               {"GetProperty:package", eslapi::KUMO_STATUS_OK, ""},
               {"GetProperty:colour", eslapi::KUMO_STATUS_GeneralError, ""}};
  for (const auto& [command, status, text] : cases) {
    char answer[32] = "?";
    EXPECT_EQ(viewOf(*gate).KUMOXfaceBypass(64, command, sizeof answer, answer), status) << command;
    EXPECT_STREQ(answer, text);
  }
}

TEST(ComponentType, ChecksTheDomainsOfThreadsThatItAsksFor) {
  ComponentType type = Gate::type();
  type.properties = {{"mtdomains_tool_config", "tool($missing)"}, {"mtdomains", "a(x), $limit(y)"}};
  auto gate = type.instantiate("gate", nullptr, {{"limit", "4"}});
  std::string heard;
  gate->control().message.addBinding(
      [&](const std::string& text, int level) { heard += std::to_string(level) + text; });
  gate->configure({});
  gate->init();
  EXPECT_EQ(heard,
            "-1gate: Couldn't substitute parameters into mtdomains_tool_config:-\n"
            "    tool($missing)\n"
            "          ^--- HERE\n");
  gate->reset(0);
  EXPECT_TRUE(heard.ends_with("-2Shutting down due to prior errors.")) << heard;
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
  const auto wire = [](Wire row) { return [row](ComponentType& board) { board.wires = {row}; }; };
  const auto set = [](Setting row) {
    return [row](ComponentType& board) { board.children[1].settings = {row}; };
  };
  const struct {
    std::function<void(ComponentType&)> spoil;
    const char* part;
  } cases[] = {
      {wire({"irq[0]", "first.inptu[0]"}), "board: there is no port \"first.inptu[0]\" to connect to"},
      {wire({"irq[0..4]", "first.input[*]"}), "board: there is no port \"irq[3]\" to connect from"},
      {wire({"irq[2..0]", "first.input[*]"}), "board: there is no port \"irq[2..0]\" to connect from"},
      {wire({"clock", "clock"}), "board: the port \"board.clock\" is connected to itself"},
      {wire({"first.output", &Gate::doubled}),
       "board: no single behaviour of the port \"board.first.output\" fits"},
      {wire({"first.output", "clock"}),
       "board: the port \"board.first.output\", a kt::Signal, doesn't fit \"board.clock\", a kt::ClockSignal"},
      {[](ComponentType& board) { board.children[1].name = "first"; },
       "board: there are two children \"first\""},
      {set({"limti", 7}), "board: there is no parameter \"second.limti\" to set"},
      {[](ComponentType& board) { board.make = nullptr; }, "board: the type \"Board\" has no `make`"},
  };
  for (const auto& [spoil, part] : cases) {
    ComponentType type = boardType();
    type.ports.push_back(ownPort<ClockSignal>("clock"));
    spoil(type);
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
