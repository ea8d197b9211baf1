#include "platform/workers.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <algorithm>
#include <atomic>
#include <vector>

#include "image/row_bands.h"

namespace {

TEST(Workers, RowBandsCoverEveryRowOnce) {
  for (int workers : {1, 8}) {
    SetWorkerCount(workers);
    for (int height : {0, 1, 7, 8, 9, 1000}) {
      std::vector<std::atomic<int>> visits(height);
      ForRowBands(height, 8, [&](int top, int bottom) {
        EXPECT_EQ(top % 8, 0);
        for (int y = top; y < bottom; ++y) ++visits[y];
      });
      for (const auto& count : visits) EXPECT_EQ(count, 1);
    }
  }
  SetWorkerCount(0);
}

TEST(Workers, AreAsManyAsTheCallersProcessors) {
  cpu_set_t before, one;
  ASSERT_EQ(sched_getaffinity(0, sizeof before, &before), 0);
  EXPECT_EQ(WorkerCount(), std::min(CPU_COUNT(&before), kMaxWorkers));
  CPU_ZERO(&one);
  CPU_SET(sched_getcpu(), &one);
  ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
  EXPECT_EQ(WorkerCount(), 1);
  ASSERT_EQ(sched_setaffinity(0, sizeof before, &before), 0);
}

TEST(Workers, LowestFailingItemWinsAndAllRun) {
  std::atomic<int> ran{0};
  EXPECT_EQ(ForEachItem(50, [&](int i) { return ++ran, i % 10 == 7 ? -i : 0; }), -7);
  EXPECT_EQ(ran, 50);
  EXPECT_EQ(ForEachItem(0, [](int) { return 1; }), 0);
}

TEST(Workers, SideTaskReturnsItsResult) {
  SideTask task;
  EXPECT_EQ(task.Join(), 0);
  task.Start([] { return 42; });
  EXPECT_EQ(task.Join(), 42);
  EXPECT_EQ(task.Join(), 42);
}

TEST(Workers, ThreadEntryRunsItsTask) {
  int ran = 0;
  ThreadTask task = {[](void* context, int index) { *static_cast<int*>(context) = index; }, &ran,
                     7};
  EXPECT_EQ(ThreadEntry(&task), nullptr);
  EXPECT_EQ(ran, 7);
  EXPECT_EQ(ThreadEntry(nullptr), nullptr);
}

TEST(Workers, TheCallerDoesAllWithoutThreads) {
  FailThreadsForTest(true);
  const pthread_t caller = pthread_self();
  std::atomic<int> ran{0};
  const auto run = [&] { return ran += pthread_equal(pthread_self(), caller) != 0; };
  EXPECT_EQ(ForEachItem(9, [&](int) { return run(), 0; }), 0);
  SideTask task;
  task.Start([&] { return run(); });
  EXPECT_EQ(task.Join(), 10);
  FailThreadsForTest(false);
  EXPECT_EQ(ForEachItem(
                9, [&](int) { return run(), 0; }, 1),
            0);
  EXPECT_EQ(ran, 19);
}

}  // namespace
