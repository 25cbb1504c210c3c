#include "trace/subscription.h"

#include <gtest/gtest.h>

#include <optional>
#include <string>

namespace kt {
namespace {

TEST(TraceSubscription, GetsTheFieldsThatItNamesInTheirOrderThere) {
  using Bytes = std::span<const uint8_t>;
  EventSource<uint16_t, std::string_view, double, Bytes, int8_t> source{
      "ALL", "", {{"ID", ""}, {"TEXT", "", 20}, {"SHARE", ""}, {"DATA", "", 4}, {"DELTA", ""}}};
  const uint8_t data[] = {7, 8};
  std::string log;
  double sum = 0;
  {
    const TraceSubscription reversed(source, {"DELTA", "DATA", "SHARE", "TEXT"},
                                     [&](int delta, Bytes bytes, double share, std::string_view text) {
                                       log += std::to_string(delta) + " " + std::to_string(bytes[1]) + " " +
                                              std::to_string(share) + " " + std::string(text) + "\n";
                                     });
    const TraceSubscription numbers(source, {"ID", "DELTA", "SHARE"},
                                    [&](double id, float delta, float share) { sum = id + delta + share; });
    source.fire(1, "one", 0.5, data, -3);
  }
  EXPECT_FALSE(source.isActive());
  source.fire(2, "two", 0, data, 0);
  EXPECT_EQ(log, "-3 8 0.500000 one\n");
  EXPECT_EQ(sum, 1 - 3 + 0.5);

  EXPECT_THROW(TraceSubscription(source, {"NAME"}, [](int) {}), std::invalid_argument);
  EXPECT_THROW(TraceSubscription(source, {"TEXT"}, [](int) {}), std::invalid_argument);
  EXPECT_THROW(TraceSubscription(source, {"ID"}, [](std::string_view) {}), std::invalid_argument);
  EXPECT_FALSE(source.isActive());
}

TEST(TraceSubscription, CanEndWhenItIsCalled) {
  EventSource<int> source{"STEP", "", {{"NUMBER", ""}}};
  std::string log;
  std::optional<TraceSubscription> first;
  first.emplace(source, TraceSubscription::Fields{"NUMBER"}, [&, name = std::string(40, '.')](int number) {
    first.reset();
    log += name + std::to_string(number);
  });
  source.fire(1);
  source.fire(2);
  EXPECT_EQ(log, std::string(40, '.') + "1");
  EXPECT_FALSE(source.isActive());
}

}  // namespace
}  // namespace kt
