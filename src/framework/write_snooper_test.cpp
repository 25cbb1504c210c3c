#include "framework/write_snooper.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <thread>

namespace kt {
namespace {

struct WriteSnooperTest : testing::Test {
  void SetUp() override { set("1"); }
  void TearDown() override {
    for (const char* name : {"QUARNEL_WRITE_SNOOPER", "QUARNEL_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES"})
      unsetenv(name);
  }
  static void set(const char* mode) { setenv("QUARNEL_WRITE_SNOOPER", mode, 1); }
  volatile uint8_t* page(int index) { return pages.data() + index * 4096; }
  WriteSnooper::Query watch(int index) { return snooper.watch(pages.data() + index * 4096 + 10); }

  HostPages pages{16 * 4096};
  WriteSnooper snooper;
};

TEST_F(WriteSnooperTest, TellsOfTheFirstWriteWhoeverMadeIt) {
  WriteSnooper::Query query = watch(0), other = watch(0), neighbour = watch(1);
  EXPECT_EQ(page(0)[5], 0);
  EXPECT_FALSE(snooper.isWritten(query));
  std::thread([&] { page(0)[5] = 1; }).join();
  EXPECT_TRUE(snooper.isWritten(query) && snooper.isWritten(other));
  EXPECT_FALSE(snooper.isWritten(neighbour));
  page(0)[6] = 2;
  snooper.rewatch(query, pages.data());
  EXPECT_FALSE(snooper.isWritten(query));
  page(0)[6] = 3;
  EXPECT_TRUE(snooper.isWritten(query));
  snooper.rewatch(query, nullptr);
  EXPECT_FALSE(snooper.isWritten(query)) << "it is for no page";
  snooper.clear();
  EXPECT_TRUE(snooper.isWritten(neighbour));
  page(1)[0] = 1;
}

/// Whoever writes while another one's fault is being dealt with finds the page writable.
TEST_F(WriteSnooperTest, TellsOfEveryOneOfTwoWriters) {
  constexpr int kRounds = 10'000;
  std::atomic<int> round = 0, written = 0, missed = 0;
  WriteSnooper::Query query;
  const auto write = [&](int writer) {
    for (int i = 1; i <= kRounds; ++i) {
      while (round < i) std::this_thread::yield();
      page(0)[writer] = static_cast<uint8_t>(i);
      if (!snooper.isWritten(query)) ++missed;
      ++written;
    }
  };
  std::thread first(write, 0), second(write, 1);
  for (int i = 1; i <= kRounds; ++i) {
    query = watch(0);
    round = i;
    while (written < 2 * i) std::this_thread::yield();
  }
  first.join();
  second.join();
  EXPECT_EQ(missed, 0);
}

TEST_F(WriteSnooperTest, SurvivesManyWritersWhilePagesShareASlot) {
  setenv("QUARNEL_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES", "4", 1);
  const auto first = watch(0), second = watch(1);
  EXPECT_TRUE(snooper.isWritten(first));
  EXPECT_FALSE(snooper.isWritten(second));
  std::atomic<bool> isDone = false;
  std::vector<std::thread> writers;
  for (int writer = 0; writer < 4; ++writer) {
    writers.emplace_back([&, writer] {
      for (int i = 0; !isDone; ++i) page(i % 4)[writer] = static_cast<uint8_t>(i);
    });
  }
  for (int i = 0; i < 5000; ++i) watch(i % 4);
  isDone = true;
  for (auto& writer : writers) writer.join();
}

TEST_F(WriteSnooperTest, ProtectsNothingWhileItIsOff) {
  for (const char* mode : {"0", "4", "1x", ""}) {
    set(mode);
    WriteSnooper off;
    testing::internal::CaptureStderr();
    const auto query = off.watch(pages.data());
    const std::string text = testing::internal::GetCapturedStderr();
    EXPECT_EQ(text,
              std::string("WARNING: Environment variable 'QUARNEL_WRITE_SNOOPER' set to '") + mode +
                  (std::string(mode) == "0" ? "'\nThe functionality this enables is deprecated.\n"
                                            : "'\nThis value is unsupported.  Values 0..3 are supported.\n"));
    EXPECT_TRUE(off.isWritten(query));
    EXPECT_FALSE(off.enable(1));
  }
}

TEST_F(WriteSnooperTest, LeavesOtherFaultsToOthers) {
  watch(0);
  mprotect(pages.data() + 4096, 4096, PROT_READ);
  EXPECT_DEATH(page(1)[0] = 1, "");
  EXPECT_DEATH(*reinterpret_cast<volatile int*>(8) = 1, "");
}

}  // namespace
}  // namespace kt
