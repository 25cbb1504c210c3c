#include "trace/event_source.h"

#include <gtest/gtest.h>

#include <sstream>

#include "trace/bypass.h"
#include "trace/component_trace.h"

namespace kt {
namespace {

using Bytes = std::span<const uint8_t>;
using Mixed = EventSource<uint32_t, std::string_view, int16_t, Bytes, bool>;

struct Fixture : testing::Test {
  Mixed source{"MIXED",
               "Every kind of field",
               {{"STATE", "State", {{2, "IDLE"}, {0, "OFF"}}},
                {"REASON", "Reason", 8},
                {"DELTA", "Difference"},
                {"DATA", "Data", 3},
                {"DONE", "Whether it is done"}}};
  static constexpr uint8_t kData[] = {10, 255, 0, 7};
  void fire(uint32_t state = 2) { source.fire(state, "a long reason", -2, kData, true); }
};

/// Keeps the records that a listener gets.
struct Log {
  static void add(void* user, const KTEventClass& eventClass, const uint8_t* record) {
    static_cast<Log*>(user)->records.emplace_back(record, record + eventClass.recordSize());
  }
  std::vector<std::vector<uint8_t>> records;
};

TEST_F(Fixture, RecordsHoldTheChosenFields) {
  KTEventClass& all = source.eventClassFor(~0u);
  EXPECT_EQ(&source.eventClassFor(~0u), &all);
  EXPECT_EQ(all.recordSize(), 2 + 4 + (2 + 8) + 2 + (2 + 3) + 1u);
  EXPECT_EQ(all.fieldOffset(1), 8u);

  KTEventClass& some = source.eventClassFor(0b10110);
  EXPECT_EQ(some.classFieldPosition("DELTA"), 1u);
  EXPECT_EQ(some.classFieldPosition("STATE"), KTEventClass::kNotFound);

  Log everything, chosen, nothing;
  all.registerCallback(&Log::add, &everything);
  some.registerCallback(&Log::add, &chosen);
  source.eventClassFor(0).registerCallback(&Log::add, &nothing);
  fire();

  ASSERT_EQ(everything.records.size(), 1u);
  const uint8_t* record = everything.records[0].data();
  EXPECT_EQ(record[0] | record[1] << 8, all.classId());
  EXPECT_EQ(all.fieldValue(0, record).number, 2u);
  EXPECT_EQ(all.fieldValue(1, record).data, "a long ");
  EXPECT_EQ(record[15], 0);
  EXPECT_EQ(static_cast<int64_t>(all.fieldValue(2, record).number), -2);
  EXPECT_EQ(all.fieldValue(3, record).data, std::string_view("\n\xFF\0", 3));
  EXPECT_EQ(all.fieldValue(4, record).number, 1u);

  ASSERT_EQ(chosen.records.size(), 1u);
  EXPECT_EQ(chosen.records[0].size(), 2 + (2 + 8) + 2 + 1u);
  EXPECT_EQ(chosen.records[0].back(), 1);
  ASSERT_EQ(nothing.records.size(), 1u);
  EXPECT_EQ(nothing.records[0].size(), 2u);
}

TEST_F(Fixture, IsActiveWhileSomebodyListens) {
  std::vector<bool> changes;
  source.activationChanged = [&](bool active) { changes.push_back(active); };
  EXPECT_FALSE(source.isActive());

  uint64_t count = 0;
  Log log;
  source.attachCounter(count);
  source.eventClassFor(1).registerCallback(&Log::add, &log);
  fire();
  EXPECT_TRUE(source.detachCounter(count));
  EXPECT_FALSE(source.detachCounter(count));
  fire();
  EXPECT_TRUE(source.isActive());
  EXPECT_TRUE(source.eventClassFor(1).unregisterCallback(&Log::add, &log));
  EXPECT_FALSE(source.eventClassFor(1).unregisterCallback(&Log::add, &log));
  fire();

  EXPECT_EQ(count, 1u);
  EXPECT_EQ(log.records.size(), 2u);
  EXPECT_EQ(changes, (std::vector{true, false}));
}

TEST_F(Fixture, CounterExpiresWithItsLastEvent) {
  struct Counter : EventCounter {
    void counterExpired() override { ++expired; }
    int expired = 0;
  } armed, idle;
  armed.value = idle.value = -3;
  armed.armed = true;
  source.attachCounter(armed);
  source.attachCounter(idle);
  for (int i = 0; i < 2; ++i) fire();
  EXPECT_EQ(armed.expired, 0);
  for (int i = 0; i < 2; ++i) fire();
  EXPECT_EQ(armed.expired, 1);
  EXPECT_EQ(idle.expired, 0);
}

// A listener that leaves and fires the same source again must not affect the listeners after it.
TEST_F(Fixture, ListenersMayFireAndLeave) {
  struct Again {
    static void fireAgain(void* user, const KTEventClass& eventClass, const uint8_t*) {
      auto& self = *static_cast<Again*>(user);
      const_cast<KTEventClass&>(eventClass).unregisterCallback(&fireAgain, user);
      self.fixture.fire(7);
    }
    Fixture& fixture;
  } again{*this};
  Log log;
  KTEventClass& states = source.eventClassFor(1);
  states.registerCallback(&Again::fireAgain, &again);
  states.registerCallback(&Log::add, &log);
  fire(1);
  ASSERT_EQ(log.records.size(), 2u);
  EXPECT_EQ(states.fieldValue(0, log.records[0].data()).number, 7u);
  EXPECT_EQ(states.fieldValue(0, log.records[1].data()).number, 1u);
}

TEST_F(Fixture, TextNeedsAMaximumSize) {
  EXPECT_THROW((EventSource<std::string_view>{"X", "", {{"TEXT", ""}}}), std::invalid_argument);
}

TEST_F(Fixture, BypassPrintsEachEvent) {
  EventSource<> bare{"BARE", "No fields"};
  EventSource<Bytes, double> block{"BLOCK", "", {{"DATA", "", 16}, {"SHARE", ""}}};
  ComponentTrace trace({"board.mon", "Monitor", "1.0"});
  trace.registerEventSource(source);

  const struct {
    int format;
    const char* text;
  } cases[] = {
      {0,
       "board.mon.MIXED: STATE: 0x2 REASON: a long reason DELTA: 0xfffffffffffffffe DATA[3]: 0a:ff:00 DONE: Y\n"
       "board.mon.MIXED: STATE: 0x9 REASON: a long reason DELTA: 0xfffffffffffffffe DATA[3]: 0a:ff:00 DONE: Y\n"
       "<UNKNOWN COMPONENT>.BARE: \n"
       "<UNKNOWN COMPONENT>.BLOCK: DATA[4]: 0a:ff:00:07 SHARE: 0.25\n"},
      {1,
       "board.mon.MIXED: STATE: IDLE REASON: a long reason DELTA: 0xfffffffffffffffe DATA[3]: 0a:ff:00 DONE: Y\n"
       "board.mon.MIXED: STATE: ?0x9 REASON: a long reason DELTA: 0xfffffffffffffffe DATA[3]: 0a:ff:00 DONE: Y\n"
       "BARE: \n"
       "BLOCK: DATA[4]: 0a:ff:00:07 SHARE: 0.25\n"},
  };
  for (const auto& [format, text] : cases) {
    std::ostringstream out;
    BypassTraceConsumer consumer(out, format);
    for (EventSourceBase* each :
         {static_cast<EventSourceBase*>(&source), static_cast<EventSourceBase*>(&bare),
          static_cast<EventSourceBase*>(&block)}) {
      each->setBypassConsumer(&consumer);
    }
    fire(2);
    fire(9);
    bare.fire();
    block.fire(kData, 0.25);
    EXPECT_EQ(out.str(), text);
    for (EventSourceBase* each :
         {static_cast<EventSourceBase*>(&source), static_cast<EventSourceBase*>(&bare),
          static_cast<EventSourceBase*>(&block)}) {
      each->setBypassConsumer(nullptr);
    }
  }
}

TEST(ComponentTrace, OffersSourcesByNameAndIndex) {
  EventSource<> zeta{"ZETA", ""}, alpha{"ALPHA", ""}, hidden{"BETA", ""};
  ComponentTrace trace;
  {
    EventSource<> gone{"AAA", ""};
    trace.registerEventSource(gone);
  }
  trace.registerEventSource(zeta);
  trace.registerEventSource(alpha);
  unsetenv("QUARNEL_SHOW_HIDDEN_TRACE_SOURCES");
  trace.registerHiddenEventSource(hidden);
  EXPECT_EQ(trace.sourceCount(), 2u);
  EXPECT_EQ(&trace.sourceByIndex(0), &alpha);
  EXPECT_EQ(zeta.indexInComponent(), 1u);
  EXPECT_EQ(hidden.indexInComponent(), KTEventClass::kNotFound);
  EXPECT_EQ(trace.sourceByName("BETA"), &hidden);
  EXPECT_EQ(trace.sourceByName("GAMMA"), nullptr);

  setenv("QUARNEL_SHOW_HIDDEN_TRACE_SOURCES", "0x1", 1);
  trace.registerHiddenEventSource(hidden);
  unsetenv("QUARNEL_SHOW_HIDDEN_TRACE_SOURCES");
  EXPECT_EQ(hidden.indexInComponent(), 1u);

  EXPECT_EQ(trace.ObtainInterface("ComponentTraceInterface1", 2, nullptr), &trace);
  EXPECT_EQ(trace.ObtainInterface("ComponentTraceInterface1", 3, nullptr), nullptr);
}

}  // namespace
}  // namespace kt
