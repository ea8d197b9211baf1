// Follows the corners of a reference image into other images.
//
// A tracker is used by one thread at a time. Only creation allocates memory.
#pragma once

#include <cstdint>

#include "image/image.h"
#include "image/plane_view.h"
#include "registration/corners.h"

constexpr int kMaxPyramidLevels = 4;
constexpr int kMaxFrameSlots = 8;

// What tracking into one image left: for each feature its position there and the
// Hamming distance of its two descriptors. A lost feature has distance -1 and its
// reference position.
struct FrameSlot {
  PlaneView<uint8_t> levels[kMaxPyramidLevels];
  float* x;
  float* y;
  int32_t* distance;
};

struct FeatureTracker {
  int levelCount;
  int slotCount;
  int maxFeatures;
  int count;  // features found
  // Where tracking starts: how far the frame is known to be shifted. At first not at all.
  int startX;
  int startY;
  float* x;  // their positions in the reference
  float* y;
  FeatureDescriptor* descriptors;
  FeatureDescriptor* frameDescriptors;  // of the image tracked last
  PlaneView<uint8_t> reference[kMaxPyramidLevels];
  PlaneView<int8_t> gradientX[kMaxPyramidLevels];
  PlaneView<int8_t> gradientY[kMaxPyramidLevels];
  FrameSlot slots[kMaxFrameSlots];
};

// Finds up to maxFeatures corners in plane 0 of the image, spread over a grid as DetectCorners
// does. Copies the positions to outX and outY unless one is null. A flat or tiny image has none.
// Returns null when the image is, or without memory.
FeatureTracker* CreateFeatureTracker(const Image* image, int gridColumns, int gridRows, int perCell,
                                     int maxFeatures, float* outX, float* outY);

// The same for `slots` images (1 to 8) whose results are kept side by side.
FeatureTracker* CreateFeatureTrackerN(const Image* image, int gridColumns, int gridRows,
                                      int perCell, int maxFeatures, int slots, float* outX,
                                      float* outY);

void DestroyFeatureTracker(FeatureTracker* tracker);

// Follows the features into plane 0 of an image as large as the reference, leaves
// the result in slot 0 and copies the positions to outX and outY unless one is null.
// With `adopt` the image becomes the reference for later calls. Returns how many
// features were found again.
int TrackFeatures(FeatureTracker* tracker, const Image* image, float* outX, float* outY,
                  bool adopt);

// The same into any slot. Adopts only when the tracker has a single one.
int TrackFeaturesN(FeatureTracker* tracker, const Image* image, float* outX, float* outY, int slot,
                   bool adopt);
