#include "image/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <future>
#include <vector>

#include "platform/memory_testing.h"
#include "platform/system.h"
#include "platform/system_testing.h"
#include "support/test_plane.h"

namespace {

void Count(void* counter) { ++*static_cast<std::atomic<int>*>(counter); }

struct Gate {
  std::promise<void> entered, opened;
};

void PassGate(void* argument) {
  auto* gate = static_cast<Gate*>(argument);
  gate->entered.set_value();
  gate->opened.get_future().wait();
}

TEST(TaskPool, RunsTasksAndIsWaitedForInAnyOrder) {
  const int64_t blocks = LiveBlockCount();
  TaskPool* pool = Pool_Create(3);
  ASSERT_NE(pool, nullptr);
  std::atomic<int> counter = 0;
  for (int round = 1; round <= 3; ++round) {
    std::vector<int> ids;
    for (int i = 0; i < 32; ++i) ids.push_back(Pool_Post(pool, Count, &counter));
    for (auto id = ids.rbegin(); id != ids.rend(); ++id) EXPECT_EQ(Pool_Wait(pool, *id), 0);
    EXPECT_EQ(counter, 32 * round);
  }
  EXPECT_EQ(Pool_Destroy(pool), 0);
  EXPECT_EQ(LiveBlockCount(), blocks);
}

TEST(TaskPool, Refuses33rdTaskInTheQueue) {
  TaskPool* pool = Pool_Create(1);
  ASSERT_NE(pool, nullptr);
  EXPECT_EQ(Pool_ThreadCount(pool), 1u);
  Gate gate;
  Pool_Post(pool, PassGate, &gate);
  gate.entered.get_future().wait();
  std::atomic<int> counter = 0;
  for (int i = 0; i < 32; ++i) EXPECT_GE(Pool_Post(pool, Count, &counter), 0);
  EXPECT_EQ(Pool_Post(pool, Count, &counter), -4);
  gate.opened.set_value();
  EXPECT_EQ(Pool_Destroy(pool), 0);
}

TEST(TaskPool, RefusesNullAndMissingMemory) {
  EXPECT_EQ(Pool_Post(nullptr, Count, nullptr), -1);
  EXPECT_EQ(Pool_Wait(nullptr, 0), -1);
  EXPECT_EQ(Pool_Destroy(nullptr), -1);
  EXPECT_EQ(Exec_Destroy(nullptr, nullptr), -1);
  for (int n = 1; n <= 2; ++n) {
    const int64_t blocks = LiveBlockCount();
    FailAllocation(n);
    EXPECT_EQ(Exec_Create(nullptr), nullptr);
    EXPECT_EQ(LiveBlockCount(), blocks);
  }
}

TEST(TaskExecutor, MultipliesMatricesInOrderOfTheSum) {
  TaskExecutor* executor = Exec_Create(nullptr);
  ASSERT_NE(executor, nullptr);
  constexpr int K = 9, N = 37;
  for (const int M : {1, 3, 70}) {
    Noise noise(M);
    std::vector<float> A(M * K), B(K * N), D(M * N, NAN);
    for (float& value : A) value = noise.Below(2000) / 999.0f - 1;
    for (float& value : B) value = noise.Below(2000) / 999.0f - 1;
    ASSERT_EQ(Exec_Sgemm(executor, A.data(), B.data(), D.data(), M, K, N), 0);
    for (int i = 0; i < M * N; ++i) {
      float sum = 0;
      for (int k = 0; k < K; ++k) sum = std::fma(B[k * N + i % N], A[i / N * K + k], sum);
      ASSERT_EQ(D[i], sum) << "element " << i << " of " << M << " rows";
    }
  }
  float value = 0;
  EXPECT_EQ(Exec_Sgemm(executor, &value, nullptr, &value, 1, 1, 1), -1);
  EXPECT_EQ(Exec_Destroy(nullptr, executor), 0);
}

// The machine's own processors are never touched: the files are the test's.
TEST(TaskExecutor, SwitchesProcessorsOnAndBack) {
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "pool_cpus";
  const int last = std::min(ConfiguredProcessors(), 16) - 1;
  const auto file = [&](int i) { return folder / ("cpu" + std::to_string(i)) / "online"; };
  const auto state = [&] { return std::ifstream(file(last)).get(); };
  for (int i = 0; i <= last; ++i) {
    std::filesystem::create_directories(file(i).parent_path());
    std::ofstream(file(i)) << (i == last ? '0' : '1');
  }
  SetProcessorFolderForTest(folder.c_str());
  TaskExecutor* executor = Exec_Create(nullptr);
  EXPECT_EQ(state(), '1');
  Exec_Destroy(nullptr, executor);
  EXPECT_EQ(state(), '0');
  SetProcessorFolderForTest(nullptr);
  std::filesystem::remove_all(folder);
}

}  // namespace
