#include "image/convert.h"

#include <algorithm>
#include <array>

#include "support/test_plane.h"

namespace {

// The matrix in its own words: full-range BT.601, scaled by 2^15.
std::array<int, 3> Bgr(int y, int u, int v, int bits) {
  const int centre = 1 << (bits - 1), white = (1 << bits) - 1;
  const auto channel = [&](int uFactor, int vFactor) {
    const int sum = y * 32768 + uFactor * (u - centre) + vFactor * (v - centre);
    return std::clamp((sum + 16384) >> 15, 0, white);
  };
  return {channel(58065, 0), channel(-11277, -23401), channel(0, 45941)};
}

template <typename Sample>
void ExpectBgr(TestImage& src, TestImage& dst, int bits) {
  const bool planar = src->plane[2] != nullptr;
  const int vFirst = src->format == QVL_PAF_NV21;
  for (int y = 0; y < src->height; ++y) {
    const int pairRow = std::min(y / 2, src->height / 2 - 1);
    for (int x = 0; x < src->width; ++x) {
      const int pair = x & ~1;
      const int u =
          planar ? Row<Sample>(*src, 1, y)[x] : Row<Sample>(*src, 1, pairRow)[pair + vFirst];
      const int v =
          planar ? Row<Sample>(*src, 2, y)[x] : Row<Sample>(*src, 1, pairRow)[pair + 1 - vFirst];
      const std::array<int, 3> expected = Bgr(Row<Sample>(*src, 0, y)[x], u, v, bits);
      const Sample* actual = Row<Sample>(*dst, 0, y) + 3 * x;
      for (int k = 0; k < 3; ++k) ASSERT_EQ(actual[k], expected[k]) << x << ", " << y;
    }
  }
  EXPECT_TRUE(dst.bytes(0).GuardsIntact());
}

TEST(Convert, YuvToBgr) {
  for (uint32_t format : {QVL_PAF_YUV444P, QVL_PAF_NV12, QVL_PAF_NV21}) {
    SCOPED_TRACE(format);
    TestImage src(1058, 7, format), dst(1058, 7, QVL_PAF_BGR24);
    src.FillNoise(1, 256);
    (format == QVL_PAF_YUV444P ? YUV444ToBGR24 : NV12ToBGR24)(src.get(), dst.get());
    ExpectBgr<uint8_t>(src, dst, 8);
  }
  TestImage src(50, 6, QVL_PAF_P010_LSB), dst(50, 6, QVL_PAF_BGR48);
  src.FillNoise(2, 1024);
  YUV16ToBGR48(src.get(), dst.get(), 10);
  ExpectBgr<uint16_t>(src, dst, 10);
}

TEST(Convert, Yuv444ToNv21) {
  TestImage src(38, 9, QVL_PAF_YUV444P), dst(38, 9, QVL_PAF_NV21), expected(38, 9, QVL_PAF_NV21);
  src.FillNoise(1, 256);
  expected.Fill([&](int plane, int x, int y) {
    if (plane == 0) return +src.bytes(0).at(x, y);
    const TestPlane<uint8_t>& from = src.bytes(x % 2 ? 1 : 2);
    const int left = x & ~1;
    return (from.at(left, 2 * y) + from.at(left + 1, 2 * y) + from.at(left, 2 * y + 1) +
            from.at(left + 1, 2 * y + 1) + 2) >>
           2;
  });
  YUV444ToNV21(src.get(), dst.get());
  EXPECT_TRUE(SameImages(expected, dst));
}

TEST(Convert, SwapUVOrder) {
  TestImage src(38, 9, QVL_PAF_NV12), dst(38, 9, QVL_PAF_NV21), expected(38, 9, QVL_PAF_NV21);
  src.FillNoise(1, 256);
  expected.Fill([&](int plane, int x, int y) { return src.bytes(plane).at(x ^ plane, y); });
  SwapUVOrder(src.get(), dst.get());
  EXPECT_TRUE(SameImages(expected, dst));
}

TEST(Convert, TenBitLayoutsInPlace) {
  TestImage image(37, 9, QVL_PAF_P010_MSB), low(37, 9, QVL_PAF_P010_LSB),
      high(37, 9, QVL_PAF_P010_MSB);
  const auto value = [](int plane, int x, int y) { return (x * 97 + y * 31 + plane * 500) % 1024; };
  low.Fill(value);
  high.Fill([&](int plane, int x, int y) { return value(plane, x, y) << 6; });
  image.Fill([&](int plane, int x, int y) { return value(plane, x, y) << 6 | 0x2A; });
  P010MsbToLsb(image.get(), image.get());
  EXPECT_TRUE(SameImages(low, image));
  P010LsbToMsb(image.get(), image.get());
  EXPECT_TRUE(SameImages(high, image));
}

}  // namespace
