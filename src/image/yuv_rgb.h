// Full-range BT.601 in fixed point, for one pixel of any bit depth.
#pragma once

struct Bgr {
  int b;
  int g;
  int r;
};

// u and v count from neutral. The channels may leave the range of the samples.
inline Bgr YuvToBgr(int y, int u, int v) {
  const int luma = (y << 15) + (1 << 14);
  return {(luma + 58065 * u) >> 15, (luma - 11277 * u - 23401 * v) >> 15, (luma + 45941 * v) >> 15};
}
