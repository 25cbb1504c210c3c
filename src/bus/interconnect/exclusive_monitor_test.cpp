#include "bus/interconnect/exclusive_monitor.h"

#include <gtest/gtest.h>

#include "bus/bus_slave.h"
#include "bus/far_atomic.h"
#include "bus/masters/transaction_generator.h"
#include "bus/test_event_log.h"
#include "components/checkpoint.h"
#include "foundations/test_folder.h"

namespace tq {
namespace {

/// Two masters that share a memory behind the monitors.
struct Shared final : kt::WroughtComponent {
  static std::unique_ptr<kt::WroughtComponent> create(kt::Params params) {
    static const kt::ComponentType type{.name = "Shared",
                                        .children = {{"master0", BusMaster::type()},
                                                     {"master1", BusMaster::type()},
                                                     {"monitor", TQBusExclusiveMonitor::type()},
                                                     {"ram", BusSlave::type(), {{"size", 0x4000}}}},
                                        .wires = {{"master0.tqbus_m", "monitor.tqbus_s"},
                                                  {"master1.tqbus_m", "monitor.tqbus_s"},
                                                  {"monitor.tqbus_m", "ram.tqbus_s"},
                                                  {&Shared::control0, "master0.control"},
                                                  {&Shared::control1, "master1.control"},
                                                  {&Shared::ram, "ram.control"}},
                                        .make = kt::make<Shared>};
    return type.instantiate("shared", nullptr, std::move(params));
  }
  using WroughtComponent::WroughtComponent;

  void onBuilt() override { ram.setAccess(0, 0x4000, accessType::ReadWrite, accessMode::Memory); }

  TransactionMasterControl control0, control1;
  BusSlaveControl ram;
};

/// One access of a story: by which master, what kind, where, and whether it succeeds.
struct Step {
  int master;
  enum What { Load, Store, PlainStore, Atomic, MapChange, Save, Restore } what;
  uint64_t address = 0;
  bool succeeds = true;
  int width = 4;
};
constexpr auto Load = Step::Load, Store = Step::Store, PlainStore = Step::PlainStore, Atomic = Step::Atomic,
               MapChange = Step::MapChange, Save = Step::Save, Restore = Step::Restore;

struct Story {
  const char* title;
  kt::Params params;
  std::vector<Step> steps;
  friend void PrintTo(const Story& story, std::ostream* out) { *out << story.title; }
};

class ExclusiveMonitor : public testing::TestWithParam<Story> {};

TEST_P(ExclusiveMonitor, Decides) {
  kt::Params params;
  for (const auto& [name, value] : GetParam().params) params["monitor." + name] = value;
  auto board = Shared::create(params);
  auto& shared = static_cast<Shared&>(*board);
  TransactionMasterControl* controls[] = {&shared.control0, &shared.control1};
  std::unique_ptr<TransactionGenerator> plain[2], exclusive[2];
  for (int master : {0, 1}) {
    plain[master].reset(controls[master]->createTransactionGenerator());
    exclusive[master].reset(controls[master]->createTransactionGenerator());
    plain[master]->setMasterId(master);
    exclusive[master]->setMasterId(master);
    exclusive[master]->setExclusive(true);
  }

  slave_config_t config{.atomicsServed = true};
  shared.ram.configure(&config);
  auto& monitor = dynamic_cast<kt::WroughtComponent&>(*board->findChild("monitor"));
  test::EventLog log(monitor, "GLOBAL_MONITOR"), transactions(monitor, "MONITOR_TRANSACTION");
  const kt::TestFolder folder;
  const cp::Files files(folder.path, "monitor");

  uint32_t number = 0;
  for (const Step& step : GetParam().steps) {
    SCOPED_TRACE("step " + std::to_string(++number));
    if (step.what == MapChange) {
      shared.ram.setAccess(step.address, step.address + 0x1000, accessType::ReadWrite, accessMode::Memory);
      continue;
    }
    if (step.what == Save || step.what == Restore) {
      auto& checkpoint = *eslapi::obtain<cp::Checkpoint>(&monitor.trace);
      EXPECT_EQ(step.what == Save ? checkpoint.save(files) : checkpoint.restore(files), "");
      continue;
    }
    if (step.what == Atomic) {
      std::unique_ptr<RandomContextTransactionGenerator> any(
          controls[step.master]->createRandomContextTransactionGenerator());
      auto add = far_atomic::Operation::of<uint32_t>(far_atomic::far_atomic_op_t::Add, 1);
      log.take(), transactions.take();
      EXPECT_TRUE(any->atomic(plain[step.master]->attributes(), step.address, add));
      EXPECT_TRUE(transactions.take().back().ends_with("RESPONSE=1"));
      const auto events = log.take();
      ASSERT_EQ(events.size(), step.succeeds);
      for (const std::string& event : events) EXPECT_TRUE(event.ends_with("TRIGGER=7")) << event;
      continue;
    }
    uint32_t value = number;
    auto& bus = step.what == PlainStore ? *plain[step.master] : *exclusive[step.master];
    const int widthCode = std::countr_zero(unsigned(step.width));
    if (step.what == Load) {
      EXPECT_EQ(bus.readBurst(step.address, &value, widthCode, 1), step.succeeds);
      continue;
    }
    uint32_t before = 0, after = 0;
    plain[0]->read32(step.address & ~3, before, true);
    EXPECT_EQ(step.what == PlainStore && step.width == 4 ? bus.write32(step.address, value)
                                                         : bus.writeBurst(step.address, &value, widthCode, 1),
              step.succeeds);
    EXPECT_EQ(bus.lastResult() == Tx_Result::EXABORT, !step.succeeds);
    plain[0]->read32(step.address & ~3, after, true);
    EXPECT_EQ(before != after, step.succeeds);
  }
}

INSTANTIATE_TEST_SUITE_P(
    Stories, ExclusiveMonitor,
    testing::Values(
        Story{"AStoreNeedsALoad",
              {},
              {{0, Store, 0x100, false}, {0, Load, 0x100}, {0, Store, 0x100}, {0, Store, 0x100, false}}},
        Story{"TheFirstStoreWins",
              {},
              {{0, Load, 0x100}, {1, Load, 0x100}, {1, Store, 0x100}, {0, Store, 0x100, false}}},
        Story{"AChangeOfTheBusMapDoesNotMatter",
              {},
              {{0, PlainStore, 0x100}, {0, Load, 0x100}, {0, MapChange, 0}, {0, Store, 0x100}}},
        Story{"APlainStoreOfAnotherMasterClears",
              {},
              {{1, PlainStore, 0x100},
               {1, PlainStore, 0x104},
               {0, Load, 0x100},
               {1, PlainStore, 0x100},
               {0, Store, 0x100, false}}},
        Story{"APlainStoreClearsWhatACheckpointHasRestored",
              {},
              {{0, Load, 0x100},
               {0, Save},
               {0, Store, 0x100},
               {1, PlainStore, 0x100},
               {0, Restore},
               {1, PlainStore, 0x100},
               {0, Store, 0x100, false}}},
        Story{"AnAtomicOperationClears",
              {},
              {{0, Load, 0x100}, {1, Atomic, 0x104, false}, {1, Atomic, 0x100}, {0, Store, 0x100, false}}},
        Story{"APlainStoreNextToTheGranuleDoesNotClear",
              {},
              {{1, PlainStore, 0x104}, {0, Load, 0x100}, {1, PlainStore, 0x104}, {0, Store, 0x100}}},
        Story{"OwnPlainStoresDoNotClear",
              {},
              {{0, PlainStore, 0x100}, {0, Load, 0x100}, {0, PlainStore, 0x100}, {0, Store, 0x100}}},
        Story{"MonitoredOwnPlainStoresClear",
              {{"monitor_non_excl_stores", "1"}},
              {{0, PlainStore, 0x100}, {0, Load, 0x100}, {0, PlainStore, 0x100}, {0, Store, 0x100, false}}},
        Story{"AnExclusiveStoreElsewhereClears",
              {},
              {{0, Load, 0x100}, {0, Store, 0x200, false}, {0, Store, 0x100, false}}},
        Story{"AnExclusiveStoreElsewhereCanKeepTheMonitor",
              {{"clear_on_strex_address_mismatch", "0"}},
              {{0, Load, 0x100}, {0, Store, 0x200, false}, {0, Store, 0x100}}},
        Story{"AGranuleIsMonitoredAsAWhole",
              {{"log2_granule_size", "4"}},
              {{0, Load, 0x1004}, {1, Load, 0x1000}, {0, Store, 0x100C}, {1, Store, 0x1000, false}}},
        Story{"TheWidthMayMatter",
              {{"match_access_width", "1"}},
              {{0, Load, 0x100}, {0, Store, 0x100, false, 2}, {0, Load, 0x100}, {0, Store, 0x100}}},
        Story{"OneMonitorForTwoMasters",
              {{"number_of_monitors", "1"}},
              {{0, Load, 0x100}, {1, Load, 0x200}, {0, Store, 0x100, false}, {1, Store, 0x200}}}),
    [](const auto& info) { return info.param.title; });

}  // namespace
}  // namespace tq
