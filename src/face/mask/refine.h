// Lets the soft edges of a mask follow the edges of a picture.
#pragma once

#include <cstdint>

// Smooths p, guided by I: inside each (2r + 1) x (2r + 1) window the result is close to a
// linear function of the guide. All three planes share a pitch; q may be p.
//   eps  holds back the slope where the guide is nearly flat; at least 1 for sums that fit
// Returns 0, 1 (eps not above 0) or 4, then with q untouched.
[[nodiscard]] int GuidedFilter_U8(const uint8_t* I, const uint8_t* p, uint8_t* q, int64_t pitch,
                                  int64_t w, int64_t h, int64_t r, float eps);

// The mean of a (2r + 1) x (2r + 1) window from its sum, toward zero.
class WindowMean {
 public:
  explicit WindowMean(int r) {
    const int pixels = (2 * r + 1) * (2 * r + 1);
    byteShare_ = (1 << 20) / pixels;
    share_ = 1.0 / pixels;
  }

  // Vector code, unlike a division of integers, and as exact: half a unit more keeps whole
  // quotients from falling short.
  int operator()(int sum) const {
    return static_cast<int>((sum + (sum < 0 ? -0.5 : 0.5)) * share_);
  }
  // Of bytes, around a pixel of row y. Below the first row it may be one less.
  int OfBytes(int sum, int y) const { return y == 0 ? (*this)(sum) : (sum * byteShare_) >> 20; }

 private:
  int byteShare_;
  double share_;
};
