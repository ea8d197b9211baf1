#include "registration/feature_tracker.h"

#include <cmath>
#include <memory>

#include "platform/memory_testing.h"
#include "support/hdr_scene.h"
#include "support/test_plane.h"

namespace {

struct Destroy {
  void operator()(FeatureTracker* tracker) const { DestroyFeatureTracker(tracker); }
};
using TrackerPtr = std::unique_ptr<FeatureTracker, Destroy>;

constexpr int kWidth = 640;
constexpr int kHeight = 480;

// The scene seen from (shiftX, shiftY).
void Draw(TestImage* image, double shiftX, double shiftY) {
  static const HdrScene scene(kWidth, kHeight);
  scene.Render({.shiftX = shiftX, .shiftY = shiftY}, image->get());
}

TEST(FeatureTracker, SpreadsFeaturesOverTheGrid) {
  TestImage image(kWidth, kHeight, QVL_PAF_NV12);
  Draw(&image, 0, 0);
  float x[64], y[64];
  // The larger count goes along the longer side, whatever the order.
  const TrackerPtr tracker(CreateFeatureTracker(image.get(), 4, 5, 2, 64, x, y));
  ASSERT_TRUE(tracker);
  EXPECT_GT(tracker->count, 25);
  EXPECT_LE(tracker->count, 40);
  int inCell[4][5] = {};
  for (int i = 0; i < tracker->count; ++i) {
    EXPECT_EQ(x[i], tracker->x[i]);
    ASSERT_TRUE(x[i] >= 10 && x[i] < kWidth - 10 && y[i] >= 10 && y[i] < kHeight - 10);
    ++inCell[static_cast<int>(y[i] - 10) / 115][static_cast<int>(x[i] - 10) / 124];
  }
  for (const auto& row : inCell) {
    for (int count : row) EXPECT_LE(count, 2);
  }

  const TrackerPtr full(CreateFeatureTracker(image.get(), 4, 5, 2, 7, nullptr, nullptr));
  EXPECT_EQ(full->count, 7);
}

// Worked out by a slow program that shares no code with the library.
TEST(FeatureTracker, ScoresAndDescribesToTheBit) {
  constexpr int kCorners[][2] = {{20, 22}, {20, 28}, {10, 20}, {46, 23}, {31, 18},
                                 {37, 19}, {63, 11}, {68, 49}, {19, 41}, {22, 35},
                                 {61, 45}, {42, 34}, {51, 34}, {37, 48}};
  constexpr FeatureDescriptor kFirst = {
      {0x9f415f7d10a2bcc9, 0x83f6cb34df397e5e, 0x41dacef3ed4a88d9, 0x9f968f84dc79517f}};
  constexpr FeatureDescriptor kLast = {
      {0xbc9ae372d862b5b0, 0x61bb718e39ab355f, 0x4e5db8b650e0b92f, 0xf2496c9fc533b04f}};
  TestImage image(80, 60, QVL_PAF_GRAY);
  image.FillNoise(11, 256);
  const TrackerPtr tracker(CreateFeatureTracker(image.get(), 3, 2, 3, 14, nullptr, nullptr));
  ASSERT_EQ(tracker->count, 14);
  for (int i = 0; i < 14; ++i) {
    EXPECT_EQ(tracker->x[i], kCorners[i][0]);
    EXPECT_EQ(tracker->y[i], kCorners[i][1]);
  }
  for (int i = 0; i < 4; ++i) {
    EXPECT_EQ(tracker->descriptors[0].bits[i], kFirst.bits[i]);
    EXPECT_EQ(tracker->descriptors[13].bits[i], kLast.bits[i]);
  }
}

TEST(FeatureTracker, FollowsMotionBetweenPixels) {
  TestImage reference(kWidth, kHeight, QVL_PAF_NV12), frame(kWidth, kHeight, QVL_PAF_NV12);
  Draw(&reference, 0, 0);
  const TrackerPtr tracker(
      CreateFeatureTrackerN(reference.get(), 5, 4, 5, 128, 2, nullptr, nullptr));
  ASSERT_TRUE(tracker);

  // The reference itself: nothing moves or differs.
  const int found = TrackFeatures(tracker.get(), reference.get(), nullptr, nullptr, false);
  EXPECT_GT(found, tracker->count * 9 / 10);
  for (int i = 0; i < tracker->count; ++i) {
    EXPECT_LE(tracker->slots[0].distance[i], 0);
    EXPECT_EQ(tracker->slots[0].x[i], tracker->x[i]);
  }

  Draw(&frame, 14.5, -6.25);
  float x[128], y[128];
  EXPECT_GT(TrackFeaturesN(tracker.get(), frame.get(), x, y, 1, false), tracker->count * 3 / 4);
  int right = 0;
  for (int i = 0; i < tracker->count; ++i) {
    const int distance = tracker->slots[1].distance[i];
    if (distance < 0) {
      EXPECT_EQ(x[i], tracker->x[i]);
    } else if (distance <= 44) {
      right += std::abs(x[i] - tracker->x[i] + 14.5) < 0.15 &&
               std::abs(y[i] - tracker->y[i] - 6.25) < 0.15;
    }
  }
  EXPECT_GT(right, tracker->count * 3 / 4);
}

TEST(FeatureTracker, AdoptsAFrameAsReference) {
  TestImage reference(kWidth, kHeight, QVL_PAF_NV12), frame(kWidth, kHeight, QVL_PAF_NV12);
  Draw(&reference, 0, 0);
  Draw(&frame, 5, 4);
  const TrackerPtr tracker(CreateFeatureTracker(reference.get(), 5, 4, 5, 128, nullptr, nullptr));
  ASSERT_TRUE(tracker);
  const float before = tracker->x[0];
  ASSERT_GT(TrackFeatures(tracker.get(), frame.get(), nullptr, nullptr, true), 30);
  EXPECT_NEAR(tracker->x[0], before - 5, 0.2);
  ASSERT_GT(TrackFeatures(tracker.get(), frame.get(), nullptr, nullptr, false), 30);
  for (int i = 0; i < tracker->count; ++i) {
    if (tracker->slots[0].distance[i] < 0) continue;
    EXPECT_NEAR(tracker->slots[0].x[i], tracker->x[i], 0.6);
  }
}

TEST(FeatureTracker, CopesWithNothingToFollow) {
  const int64_t blocks = LiveBlockCount();
  EXPECT_EQ(CreateFeatureTracker(nullptr, 5, 4, 5, 128, nullptr, nullptr), nullptr);
  EXPECT_EQ(TrackFeatures(nullptr, nullptr, nullptr, nullptr, false), 0);
  TestImage image(kWidth, kHeight, QVL_PAF_NV12);
  for (int slots : {0, 9}) {
    EXPECT_EQ(CreateFeatureTrackerN(image.get(), 5, 4, 5, 128, slots, nullptr, nullptr), nullptr);
  }
  const auto create = [](TestImage& from) {
    return TrackerPtr(CreateFeatureTracker(from.get(), 5, 4, 5, 128, nullptr, nullptr));
  };
  FailAllocation(1);
  while (!create(image)) {
    static int failing = 1;
    EXPECT_EQ(LiveBlockCount(), blocks);
    FailAllocation(++failing);
  }
  EXPECT_TRUE(FailAllocation(0));

  // Flat, and too small for the border that features keep.
  for (int side : {1, 5, 20, 21, 60}) {
    TestImage flat(side, side + 3, QVL_PAF_GRAY);
    const TrackerPtr tracker = create(flat);
    ASSERT_TRUE(tracker);
    EXPECT_EQ(tracker->count, 0);
    EXPECT_EQ(TrackFeatures(tracker.get(), flat.get(), nullptr, nullptr, false), 0);
  }
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
