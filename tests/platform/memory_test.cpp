#include "platform/memory.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/memory_testing.h"

namespace {

TEST(Memory, CountsBlocksAndFailsOnRequest) {
  const int64_t before = LiveBlockCount();
  FailAllocation(2);
  void* first = MMemAlloc(nullptr, 100);
  EXPECT_NE(first, nullptr);
  EXPECT_EQ(MMemAlloc(nullptr, 100), nullptr);
  void* third = MMemAlloc(nullptr, 100);
  EXPECT_NE(third, nullptr);
  EXPECT_EQ(MMemAlloc(nullptr, -1), nullptr);
  EXPECT_EQ(LiveBlockCount(), before + 2);
  MMemFree(nullptr, first);
  MMemFree(nullptr, third);
  MMemFree(nullptr, nullptr);
  EXPECT_EQ(LiveBlockCount(), before);
}

TEST(Memory, ManagerUsesItsBufferThenTheHeap) {
  std::vector<char> buffer(4096);
  const auto inside = [&](void* block) {
    return block >= buffer.data() && block < buffer.data() + buffer.size();
  };
  EXPECT_EQ(MMemMgrCreate(buffer.data(), 16), nullptr);
  void* manager = MMemMgrCreate(buffer.data(), static_cast<int64_t>(buffer.size()));
  ASSERT_NE(manager, nullptr);
  for (int round = 0; round < 3; ++round) {  // all blocks back: the buffer serves again
    void* fits = MMemAlloc(manager, 3000);
    void* overflows = MMemAlloc(manager, 3000);
    EXPECT_TRUE(inside(fits));
    ASSERT_NE(overflows, nullptr);
    EXPECT_FALSE(inside(overflows));
    MMemSet(fits, 7, 3000);
    MMemCpy(overflows, fits, 3000);
    EXPECT_EQ(static_cast<char*>(overflows)[2999], 7);
    MMemFree(manager, overflows);
    MMemFree(manager, fits);
  }
  MMemMgrDestroy(manager);
}

}  // namespace
