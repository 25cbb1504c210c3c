#include "foundations/write_snooper.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

/// Stands for another thread that writes to a page as soon as it can.
static void (*volatile whenWritable)() = nullptr;

/// Replaces the function of the system library.
extern "C" int mprotect(void* address, size_t size, int protection) noexcept {
  const auto result = static_cast<int>(syscall(SYS_mprotect, address, size, protection));
  if (whenWritable && (protection & PROT_WRITE)) whenWritable();
  return result;
}

namespace kt {
namespace {

struct WriteSnooperTest : testing::Test {
  void SetUp() override { set("1"); }
  void TearDown() override {
    for (const char* name : {"QUARNEL_WRITE_SNOOPER", "QUARNEL_WRITE_SNOOPER_LOG2_SIZE_IN_BYTES"})
      unsetenv(name);
  }
  static void set(const char* mode) { setenv("QUARNEL_WRITE_SNOOPER", mode, 1); }
  volatile uint8_t* page(int index) { return pages.data() + index * pageSize; }
  WriteSnooper::Query watch(int index) { return snooper.watch(pages.data() + index * pageSize + 10); }

  const size_t pageSize = sysconf(_SC_PAGESIZE);
  HostPages pages{16 * pageSize};
  WriteSnooper snooper;
};

TEST_F(WriteSnooperTest, ReportsTheFirstWriteFromAnywhere) {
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
  EXPECT_FALSE(snooper.isWritten(query)) << "it isn't for a page";
  snooper.clear();
  EXPECT_TRUE(snooper.isWritten(neighbour));
  page(1)[0] = 1;
}

TEST_F(WriteSnooperTest, ReportsAWriteDuringTheFaultOfAnother) {
  static WriteSnooperTest* test;
  static WriteSnooper::Query query;
  static volatile bool isSeen;
  test = this;
  query = watch(0);
  isSeen = false;
  whenWritable = [] {
    test->page(0)[1] = 1;
    isSeen = test->snooper.isWritten(query);
  };
  std::atomic_signal_fence(std::memory_order_release);  // the write must come after the query
  page(0)[0] = 1;
  whenWritable = nullptr;
  EXPECT_TRUE(isSeen);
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
  mprotect(pages.data() + pageSize, pageSize, PROT_READ);
  EXPECT_DEATH(page(1)[0] = 1, "");
  EXPECT_DEATH(*reinterpret_cast<volatile int*>(8) = 1, "");
}

}  // namespace
}  // namespace kt
