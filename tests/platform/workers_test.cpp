#include "platform/workers.h"

#include <gtest/gtest.h>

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

TEST(Workers, ThreadEntryRunsAndFreesItsClosure) {
  bool ran = false;
  EXPECT_EQ(ThreadEntry(new std::function<void()>([&] { ran = true; })), nullptr);
  EXPECT_TRUE(ran);
  EXPECT_EQ(ThreadEntry(nullptr), nullptr);
}

}  // namespace
