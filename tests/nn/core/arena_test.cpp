#include "nn/core/arena.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "support/test_plane.h"

namespace {

// An arena with a network's header, so that pools and arrays have a home.
class ArenaTest : public testing::Test {
 protected:
  ArenaTest() : buffer_(1024) {
    net_ = kelp_arena_init(buffer_.data(), 8192);
    header_ = kelp_arena_alloc(net_, sizeof(kelp_net) - 8);
  }
  const kelp_free_block& free_block(uint32_t i) const {
    return object_at<kelp_free_block>(net_, net_->arena_size)[-1 - static_cast<int>(i)];
  }

  std::vector<uint64_t> buffer_;
  kelp_net* net_;
  kelp_ref header_;
};

TEST(Arena, KeepsItsTopBlock) {
  std::vector<uint64_t> buffer(13);
  kelp_net* net = kelp_arena_init(buffer.data(), 100);
  ASSERT_EQ(net->arena_size, 96u);
  EXPECT_EQ(kelp_arena_alloc(net, 80), 0u);
  EXPECT_EQ(kelp_arena_alloc(net, 72), 8u);
  const auto* last = object_at<kelp_free_block>(net, 88);
  EXPECT_EQ(last->offset, 80u);
  EXPECT_EQ(last->size, 8u);
  EXPECT_EQ(kelp_arena_init(buffer.data(), 16), nullptr);
}

TEST_F(ArenaTest, JoinsWhatComesBack) {
  const kelp_free_block before = free_block(0);
  const kelp_ref a = kelp_arena_alloc(net_, 16), b = kelp_arena_alloc(net_, 9),
                 c = kelp_arena_alloc(net_, 16);
  kelp_arena_free(net_, a, 16);
  EXPECT_EQ(net_->free_count, 2u);
  kelp_arena_free(net_, c, 16);
  EXPECT_EQ(net_->free_count, 2u);
  kelp_arena_free(net_, b, 9);
  EXPECT_EQ(net_->free_count, 1u);
  EXPECT_EQ(free_block(0).offset, before.offset);
  EXPECT_EQ(free_block(0).size, before.size);
}

TEST_F(ArenaTest, RandomUseNeverOverlaps) {
  Noise noise(1);
  std::map<kelp_ref, uint32_t> live;
  for (int step = 0; step < 5000; ++step) {
    if (live.empty() || noise.Below(5) < 3) {
      const uint32_t bytes = 1 + noise.Below(200);
      const kelp_ref ref = kelp_arena_alloc(net_, bytes);
      if (!ref) continue;
      const auto next = live.lower_bound(ref);
      EXPECT_TRUE(next == live.end() || ref + bytes <= next->first);
      EXPECT_TRUE(next == live.begin() || std::prev(next)->first + std::prev(next)->second <= ref);
      live[ref] = bytes;
    } else {
      const auto victim = std::next(live.begin(), noise.Below(static_cast<int>(live.size())));
      kelp_arena_free(net_, victim->first, victim->second);
      live.erase(victim);
    }
    for (uint32_t i = 0; i + 1 < net_->free_count; ++i) {
      ASSERT_LT(free_block(i).offset + free_block(i).size, free_block(i + 1).offset);
    }
    const kelp_free_block& top = free_block(net_->free_count - 1);
    ASSERT_EQ(top.offset + top.size, net_->arena_size - 8 * net_->free_count);
  }
}

TEST_F(ArenaTest, ArraysGrowByHalf) {
  kelp_u32_array& array = net_->tensors;
  kelp_u32_array_init(net_, &array, 0);
  std::vector<uint32_t> capacities;
  for (uint32_t i = 1; i <= 26; ++i) {
    kelp_u32_array_insert(net_, &array, array.count, i);
    if (capacities.empty() || capacities.back() != array.capacity) {
      capacities.push_back(array.capacity);
    }
  }
  EXPECT_EQ(capacities, (std::vector<uint32_t>{1, 2, 4, 7, 11, 17, 26}));
  kelp_u32_array_insert(net_, &array, 0, 0);  // only makes room
  EXPECT_EQ(array.count, 26u);
  EXPECT_EQ(array.capacity, 40u);
  kelp_u32_array_insert(net_, &array, 28, 5);
  kelp_u32_array_remove(net_, &array, 0);
  EXPECT_EQ(array.count, 25u);
  EXPECT_EQ(element(net_, array, 0), 2u);
  EXPECT_TRUE(kelp_u32_array_contains(net_, array, 26));
  kelp_u32_array_release(net_, &array);
  EXPECT_EQ(array.items, 0u);
}

TEST_F(ArenaTest, PoolsHandOutOffsets) {
  constexpr kelp_ref pool = offsetof(kelp_net, work_pool);
  kelp_pool_init(net_, pool, 8, 64);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 6), 8u);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 16), 16u);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 40), 32u);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 4), 0u);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 0xFFFFFFFF), 0u);
  kelp_pool_free(net_, pool, 8, 6);
  kelp_pool_free(net_, pool, 32, 40);
  kelp_pool_free(net_, pool, 16, 16);
  EXPECT_EQ(net_->work_pool.count, 1u);
  EXPECT_EQ(kelp_pool_alloc(net_, pool, 64), 8u);
}

}  // namespace
