/*
 * Checks sample arithmetic, conversion, mask and float helpers on small planes against rules
 * written out per pixel. Whole planes are compared, so the vector part of a row and its rest have
 * to agree. Converted does this for a plane of one repeated value and hands back what that value
 * became, for tables of cases. The mask tests work in place, so their expected result is computed
 * before the call.
 */
#include "image/plane_ops.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "support/test_plane.h"

namespace {

constexpr int kWidth = 37, kHeight = 5;  // a vector, and a rest

// Fractions are cut towards zero. 2147483520 is the largest float below 2^31; from 2^31 on a plain
// cast would be undefined, so the value has to stop at the limits, and NaN has to give 0.
TEST(SaturateToInt, TurnsEveryFloatIntoAnInteger) {
  const struct {
    float value;
    int32_t expected;
  } cases[] = {{-2.9f, -2},
               {2147483520.0f, 2147483520},
               {2147483648.0f, INT32_MAX},
               {-2147483648.0f, INT32_MIN},
               {-1e30f, INT32_MIN},
               {INFINITY, INT32_MAX},
               {-INFINITY, INT32_MIN},
               {NAN, 0}};
  for (const auto& c : cases) EXPECT_EQ(SaturateToInt(c.value), c.expected) << c.value;
}

TEST(PlaneOps, CombineTwoPlanes) {
  TestPlane<int16_t> a(kWidth, kHeight, 3), b(kWidth, kHeight, 7), sum(kWidth, kHeight),
      wanted(kWidth, kHeight);
  // Noise over all 16 bits makes sums overflow, and they must wrap, not saturate: 30000 + 10000
  // becomes -25536, and taking 10000 off again in place wraps back to 30000.
  a.FillNoise(1, 65536);
  b.FillNoise(2, 65536);
  AddPlaneS16(a.data(), a.pitch(), b.data(), b.pitch(), sum.data(), sum.pitch(), kWidth, kHeight);
  EXPECT_TRUE(SamePixels(wanted.Fill([&](int x, int y) { return a.at(x, y) + b.at(x, y); }), sum));
  SubPlaneS16(sum.data(), sum.pitch(), b.data(), b.pitch(), sum.data(), sum.pitch(), kWidth,
              kHeight);
  EXPECT_TRUE(SamePixels(wanted.Fill([&](int x, int y) { return a.at(x, y); }), sum));

  TestPlane<uint8_t> p(kWidth, kHeight, 3), q(kWidth, kHeight, 7), out(kWidth, kHeight),
      expected(kWidth, kHeight);
  // Small values make zeros frequent and show that a mask sample counts as set when it is not
  // zero: 1 and 2 must give 255, although 1 & 2 is 0.
  p.FillNoise(3, 3);
  q.FillNoise(4, 3);
  const auto check = [&](auto operation, auto rule) {
    operation(p.data(), p.pitch(), q.data(), q.pitch(), out.data(), out.pitch(), kWidth, kHeight);
    expected.Fill([&](int x, int y) { return rule(p.at(x, y), q.at(x, y)); });
    return SamePixels(expected, out);
  };
  EXPECT_TRUE(check(AndMask, [](int v, int w) { return v && w ? 255 : 0; }));
  EXPECT_TRUE(check(AndNotMask, [](int v, int w) { return v && !w ? 255 : 0; }));
  EXPECT_TRUE(check(MaxPlanes, [](int v, int w) { return std::max(v, w); }));
}

// What one sample becomes; a whole plane of it, so that vector code is met.
template <typename Out, typename In, typename Convert>
int Converted(In value, Convert convert) {
  TestPlane<In> src(kWidth, kHeight, 3);
  TestPlane<Out> dst(kWidth, kHeight, 6), expected(kWidth, kHeight, 6);
  src.Fill([=](int, int) { return value; });
  convert(src.data(), kWidth, kHeight, src.pitch(), dst.data(), dst.pitch());
  expected.Fill([&](int, int) { return dst.at(0, 0); });
  EXPECT_TRUE(SamePixels(expected, dst));
  return dst.at(0, 0);
}

TEST(PlaneOps, ConvertSamples) {
  const auto toU8 = [](auto... plane) { S16ToU8RoundShift(plane..., 2); };
  const auto toRange = [](auto... plane) { S16RoundShiftClamp(plane..., 0, 1023, 1); };
  const auto widen = [](auto... plane) { U8ToU16Shift(plane..., 4); };
  const auto shift = [](auto... plane) { S16ShiftLeft(plane..., 4); };
  const auto threshold = [](auto... plane) { ThresholdPlane(plane..., 64); };
  // Right shifts add half a step first: 2 gives (2 + 2) >> 2 = 1, while 1 gives 0. Limits apply
  // after the shift, so 2047 becomes 1024 and then 1023. The left shift of 16-bit samples wraps:
  // 4097 * 16 = 65552 leaves 16. A sample equal to the threshold gives 255.
  const struct {
    int actual, expected;
  } cases[] = {
      {Converted<uint8_t>(int16_t{-3}, toU8), 0},
      {Converted<uint8_t>(int16_t{1}, toU8), 0},
      {Converted<uint8_t>(int16_t{2}, toU8), 1},
      {Converted<uint8_t>(int16_t{1021}, toU8), 255},
      {Converted<int16_t>(int16_t{2047}, toRange), 1023},
      {Converted<int16_t>(int16_t{-3}, toRange), 0},
      {Converted<int16_t>(int16_t{701}, toRange), 351},
      {Converted<uint16_t>(uint8_t{255}, widen), 4080},
      {Converted<int16_t>(int16_t{-5}, shift), -80},
      {Converted<int16_t>(int16_t{4097}, shift), 16},
      {Converted<uint8_t>(uint8_t{63}, threshold), 0},
      {Converted<uint8_t>(uint8_t{64}, threshold), 255},
  };
  for (const auto& c : cases) EXPECT_EQ(c.actual, c.expected) << "case " << &c - cases;
}

TEST(PlaneOps, RoundFloatsHalfAwayFromZero) {
  const auto toInt = [](float value, float factor) {
    return Converted<int32_t>(value, [=](auto... plane) { FloatMapToInt(plane..., factor); });
  };
  EXPECT_EQ(toInt(2.5f, 1), 3);
  EXPECT_EQ(toInt(-2.5f, 1), -3);
  EXPECT_EQ(toInt(2.4999f, 1), 2);
  EXPECT_EQ(toInt(-0.4f, 1), 0);
  // The factor comes before the rounding: 7.5 gives 8, whereas rounding first would give 3 * 3 =
  // 9.
  EXPECT_EQ(toInt(2.5f, 3), 8);
  EXPECT_EQ(toInt(NAN, 1), 0);
  EXPECT_EQ(toInt(-1e20f, 1), INT32_MIN);
  const auto toU8 = [](auto... plane) { FloatToU8(plane..., 1); };
  EXPECT_EQ(Converted<uint8_t>(255.6f, toU8), 255);
  EXPECT_EQ(Converted<uint8_t>(-3.0f, toU8), 0);
  EXPECT_EQ(Converted<uint8_t>(99.5f, toU8), 100);

  // The result goes into the memory of the source, as both sample types have four bytes. The
  // values skip 0: index 9 holds -0.5 and gives -1, index 10 holds 0.5 and gives 1.
  float map[kWidth];
  for (int i = 0; i < kWidth; ++i) map[i] = i - 9.5f;
  FloatMapToInt(map, kWidth, 1, kWidth, reinterpret_cast<int32_t*>(map), kWidth, 1);
  for (int i = 0; i < kWidth; ++i) {
    int32_t value;
    // Copies the bytes, because reading a float object through an int32_t lvalue is undefined.
    std::memcpy(&value, map + i, sizeof value);
    EXPECT_EQ(value, i < 10 ? i - 10 : i - 9);
  }
}

TEST(PlaneOps, ScaleAndSumFloats) {
  float data[] = {1, 1e8f, -1e8f, 0.25f};
  // Floats near 1e8 are 8 apart, so 1 + 1e8 is 1e8 again, and -1e8 leaves 0 for the 0.25 to be
  // added to. Summing in another order could give 1.25.
  EXPECT_EQ(SumFloats(data, 4), 0.25f);  // in this order the 1 is lost
  EXPECT_EQ(SumFloats(data, 0), 0.0f);
  ScaleFloats(data, 3, 2);
  EXPECT_EQ(data[0], 2.0f);
  EXPECT_EQ(data[3], 0.25f);
}

struct SpreadCase {
  const char* name;
  bool dilate;
  int r;
  Rect area;
};

class SpreadMask : public testing::TestWithParam<SpreadCase> {};

TEST_P(SpreadMask, GoesByCityBlockDistanceInsideTheArea) {
  const SpreadCase& c = GetParam();
  constexpr int kSize = 19;
  TestPlane<uint8_t> mask(kSize, kSize), expected(kSize, kSize);
  Noise noise(5);
  // Dilation starts from a few set pixels, erosion from a few clear ones. Set pixels are 3, not
  // 255, so that those rewritten inside the area differ from those left alone outside it.
  mask.Fill([&](int, int) { return (noise.Below(30) == 0) == c.dilate ? 3 : 0; });

  uint32_t changes = 0;
  expected.Fill([&](int x, int y) -> int {
    if (x < c.area.left || x >= c.area.right || y < c.area.top || y >= c.area.bottom) {
      return mask.at(x, y);
    }
    bool near = false;
    for (int v = c.area.top; v < c.area.bottom; ++v) {
      for (int u = c.area.left; u < c.area.right; ++u) {
        // Pixels outside the area do not spread into it, even when they are within r.
        near |= (mask.at(u, v) != 0) == c.dilate && std::abs(u - x) + std::abs(v - y) <= c.r;
      }
    }
    // Counts pixels that turn from clear to set or back; a 3 that becomes 255 is no change.
    changes += near && (mask.at(x, y) != 0) != c.dilate;
    return near == c.dilate ? 255 : 0;
  });
  const auto spread = c.dilate ? DilateMask : ErodeMask;
  EXPECT_EQ(spread(mask.data(), mask.pitch(), kSize, kSize, c.r, &c.area), changes);
  EXPECT_GT(changes, 0u);
  EXPECT_TRUE(SamePixels(expected, mask));
}

INSTANTIATE_TEST_SUITE_P(, SpreadMask,
                         testing::Values(SpreadCase{"Dilate1", true, 1, {0, 0, 19, 19}},
                                         SpreadCase{"Dilate3InRect", true, 3, {2, 4, 17, 18}},
                                         SpreadCase{"Erode2", false, 2, {0, 0, 19, 19}},
                                         SpreadCase{"Erode1InRect", false, 1, {1, 0, 12, 9}}),
                         [](const auto& test) { return test.param.name; });

// Radii of -1, 0 and 254 do nothing, not even turn 3 into 255. With radius 1, places beyond the
// plane's edge do not count as clear, so eroding a full mask reports no change, though it rewrites
// 3 as 255.
TEST(SpreadMaskLimits, IgnoresOtherRadiiAndCountsNoEdge) {
  TestPlane<uint8_t> mask(300, 2), same(300, 2);
  mask.Fill([](int, int) { return 3; });
  same.Fill([](int, int) { return 3; });
  for (const int r : {-1, 0, 254}) {
    EXPECT_EQ(DilateMask(mask.data(), mask.pitch(), 300, 2, r, nullptr), 0u);
  }
  EXPECT_TRUE(SamePixels(same, mask));
  EXPECT_EQ(ErodeMask(mask.data(), mask.pitch(), 300, 2, 1, nullptr), 0u);
  EXPECT_EQ(mask.at(0, 0), 255);
  // The farthest that a distance can reach.
  mask.Fill([](int x, int) { return x == 0; });
  EXPECT_EQ(DilateMask(mask.data(), mask.pitch(), 300, 1, 253, nullptr), 253u);
}

TEST(ReplicateOutsideRect, RepeatsTheNearestPixel) {
  TestPlane<uint8_t> plane(6, 4), expected(6, 4);
  plane.FillNoise(6, 256);
  const Rect rect = {2, 1, 4, 3};
  // Right and bottom are exclusive, so (0, 0) takes pixel (2, 1) and (5, 3) takes pixel (3, 2).
  expected.Fill([&](int x, int y) {
    return plane.at(std::clamp(x, rect.left, rect.right - 1),
                    std::clamp(y, rect.top, rect.bottom - 1));
  });
  ReplicateOutsideRect(plane.data(), 6, 4, plane.pitch(), &rect);
  EXPECT_TRUE(SamePixels(expected, plane));
  // Left equals right, so there is no pixel to repeat; this and a null rectangle must leave the
  // plane as the first call made it.
  const Rect empty = {2, 2, 2, 4};
  ReplicateOutsideRect(plane.data(), 6, 4, plane.pitch(), &empty);
  ReplicateOutsideRect(plane.data(), 6, 4, plane.pitch(), nullptr);
  EXPECT_TRUE(SamePixels(expected, plane));
}

}  // namespace
