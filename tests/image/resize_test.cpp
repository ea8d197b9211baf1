/*
 * Checks bilinear resizing of gray, BGR and semi-planar images, and the doubling of a line.
 * Centred and FromCorner each turn a result index into two source indices and a weight, and
 * Interpolated blends four samples from one such position per axis. Gray and luma follow the first
 * rule, BGR the second, while chroma uses the near index alone. Other tests cover refused calls
 * and lines whose overshoot is clamped.
 */
#include "image/resize.h"

#include <cmath>

#include "support/test_plane.h"

namespace {

// The rules as they are written down, for one row or column of the result.
struct Position {
  int near, far, weight;  // weight of the far one, of 256
};

// Lines up pixel centres, so a place can fall outside the source. Before its start near and far
// are both 0 and the weight has no effect; at its end far stops at the last pixel. From 4 to 2,
// index 0 has centre 1 and place 0.5, which blends pixels 0 and 1 with weight 128.
Position Centred(int i, int srcSize, int dstSize) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  const float centre = (i + 0.5f) * scale, place = centre - 0.5f;
  const int near = place >= 0 ? static_cast<int>(place) : 0;
  const int far = centre + 0.5f > srcSize - 1 ? srcSize - 1 : static_cast<int>(centre + 0.5f);
  return {near, far, static_cast<int>(std::abs(place - near) * 256)};
}

// Lines up the first pixels and steps in 16.16 fixed point. Places from the last source pixel on
// go back to srcSize - 2 with weight 0; max covers a source of one pixel.
Position FromCorner(int i, int srcSize, int dstSize) {
  int place = i * ((srcSize << 16) / dstSize);
  if (place >= (srcSize - 1) << 16) place = std::max(srcSize - 2, 0) << 16;
  const int near = place >> 16;
  // Shifting the distance to the next pixel, not the place, rounds the weight up: from 2 to 9,
  // index 1 is at 14563, and 256 - (50973 >> 8) is 57, where 14563 >> 8 is 56.
  return {near, std::min(near + 1, srcSize - 1), 256 - ((((near + 1) << 16) - place) >> 8)};
}

template <typename Sample>
int Interpolated(Sample&& sample, Position column, Position row) {
  const auto along = [&](int y) {
    return sample(column.near, y) * (256 - column.weight) + sample(column.far, y) * column.weight;
  };
  // The two weights together scale by 65536, which the shift removes without rounding.
  return (along(row.near) * (256 - row.weight) + along(row.far) * row.weight) >> 16;
}

struct Sizes {
  int srcWidth, srcHeight, dstWidth, dstHeight;
};

constexpr Sizes kSizes[] = {{41, 23, 41, 23}, {41, 23, 20, 11}, {40, 24, 97, 50},
                            {2, 2, 9, 7},     {301, 40, 38, 3}, {33, 35, 34, 33},
                            {4, 4, 2, 2},     {1, 9, 5, 4},     {6, 1, 3, 3}};

TEST(ResizeBilinear, GrayAndBgr) {
  for (const Sizes& size : kSizes) {
    SCOPED_TRACE(testing::Message() << size.srcWidth << " to " << size.dstWidth);
    // Holds 16 bytes per result pixel, which BGR needs; gray is told of 10. The uint16_t elements
    // keep the buffer aligned for 16-bit use.
    std::vector<uint16_t> scratch(8 * size.dstWidth);
    auto* const bytes = reinterpret_cast<uint8_t*>(scratch.data());
    TestPlane<uint8_t> src(3 * size.srcWidth, size.srcHeight);
    src.FillNoise(1, 256);

    TestPlane<uint8_t> gray(size.dstWidth, size.dstHeight), expected(size.dstWidth, size.dstHeight);
    expected.Fill([&](int x, int y) {
      return Interpolated([&](int i, int j) { return src.at(i, j); },
                          Centred(x, size.srcWidth, size.dstWidth),
                          Centred(y, size.srcHeight, size.dstHeight));
    });
    EXPECT_EQ(
        ResizeGrayBilinear(bytes, 10 * size.dstWidth, src.data(), size.srcWidth, size.srcHeight,
                           src.pitch(), gray.data(), size.dstWidth, size.dstHeight, gray.pitch()),
        0);
    EXPECT_TRUE(SamePixels(expected, gray));

    TestPlane<uint8_t> bgr(3 * size.dstWidth, size.dstHeight),
        expectedBgr(3 * size.dstWidth, size.dstHeight);
    expectedBgr.Fill([&](int x, int y) {
      return Interpolated([&](int i, int j) { return src.at(3 * i + x % 3, j); },
                          FromCorner(x / 3, size.srcWidth, size.dstWidth),
                          FromCorner(y, size.srcHeight, size.dstHeight));
    });
    EXPECT_EQ(
        ResizeBGR24Bilinear(bytes, 16 * size.dstWidth, src.data(), size.srcWidth, size.srcHeight,
                            src.pitch(), bgr.data(), size.dstWidth, size.dstHeight, bgr.pitch()),
        0);
    EXPECT_TRUE(SamePixels(expectedBgr, bgr));

    // The full result size is still passed, since it sets the scale, but the scratch size goes by
    // the part's width. For the 2 x 2 result this part has no rows, and the call must still return
    // 0.
    const Rect part = {size.dstWidth / 3, 1, size.dstWidth, size.dstHeight - 1};
    TestPlane<uint8_t> cut(3 * Width(part), Height(part)), expectedCut(cut.width(), cut.height());
    expectedCut.Fill([&](int x, int y) { return bgr.at(3 * part.left + x, part.top + y); });
    EXPECT_EQ(ResizeBGR24BilinearPart(bytes, 16 * Width(part), src.data(), size.srcWidth,
                                      size.srcHeight, src.pitch(), cut.data(), size.dstWidth,
                                      size.dstHeight, cut.pitch(), part),
              0);
    EXPECT_TRUE(SamePixels(expectedCut, cut));
  }
}

TEST(ResizeSemiPlanar, PicksTheNearestChromaPair) {
  constexpr Sizes kFrames[] = {
      {40, 24, 40, 24}, {40, 24, 26, 10}, {38, 22, 96, 51}, {41, 23, 82, 46}};
  for (const Sizes& size : kFrames) {
    SCOPED_TRACE(testing::Message() << size.srcWidth << " to " << size.dstWidth);
    std::vector<uint16_t> scratch(9 * size.dstWidth);
    // Chroma has a pitch of its own.
    TestImage src(size.srcWidth, size.srcHeight, QVL_PAF_NV21);
    TestPlane<uint8_t> chroma(size.srcWidth, size.srcHeight / 2, 50);
    src.FillNoise(1, 256);
    chroma.FillNoise(2, 256);
    src->plane[1] = chroma.data();
    src->pitch[1] = chroma.pitch();
    TestImage dst(size.dstWidth, size.dstHeight, QVL_PAF_NV21),
        expected(size.dstWidth, size.dstHeight, QVL_PAF_NV21);
    expected.Fill([&](int plane, int x, int y) -> int {
      const Position row = Centred(plane == 0 ? y : 2 * y, size.srcHeight, size.dstHeight);
      if (plane == 0) {
        return Interpolated([&](int i, int j) { return src.bytes(0).at(i, j); },
                            Centred(x, size.srcWidth, size.dstWidth), row);
      }
      // Both bytes of a pair must come from one source pair, so the even column decides. From 40
      // to 26, x = 5 uses column 4, which lies at 6.42: pair 3, byte 7. The limits keep to whole
      // pairs when a source size is odd.
      const int pair = Centred(x & ~1, size.srcWidth, size.dstWidth).near / 2;
      return chroma.at(2 * std::min(pair, size.srcWidth / 2 - 1) + x % 2,
                       std::min(row.near / 2, size.srcHeight / 2 - 1));
    });
    EXPECT_EQ(ResizeSemiPlanar(reinterpret_cast<uint8_t*>(scratch.data()), 18 * size.dstWidth,
                               src.get(), dst.get()),
              0);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

TEST(ResizeBilinear, RefusesWithoutWriting) {
  uint16_t scratch[9 * 8];
  auto* const bytes = reinterpret_cast<uint8_t*>(scratch);
  TestImage src(8, 8, QVL_PAF_NV12), dst(8, 8, QVL_PAF_NV12), odd(7, 8, QVL_PAF_NV12),
      untouched(8, 8, QVL_PAF_NV12);
  src.FillNoise(1, 256);
  EXPECT_EQ(ResizeSemiPlanar(nullptr, 18 * 8, src.get(), dst.get()), -1);
  // 18 bytes per result pixel are just enough, so one byte less is refused. Below, gray needs 10
  // and BGR 16.
  EXPECT_EQ(ResizeSemiPlanar(bytes, 18 * 8 - 1, src.get(), dst.get()), -2);
  EXPECT_EQ(ResizeSemiPlanar(bytes, 18 * 8, src.get(), odd.get()), -2);
  const auto resize = [&](auto&& function, const uint8_t* from, int scratchSize) {
    return function(bytes, scratchSize, from, 2, 2, 8, dst->plane[0], 2, 2, 8);
  };
  EXPECT_EQ(resize(ResizeGrayBilinear, nullptr, 20), -1);
  EXPECT_EQ(resize(ResizeGrayBilinear, src->plane[0], 19), -2);
  EXPECT_EQ(resize(ResizeBGR24Bilinear, src->plane[0], 31), -2);
  src->plane[1] = nullptr;
  EXPECT_EQ(ResizeSemiPlanar(bytes, 18 * 8, src.get(), dst.get()), -1);
  EXPECT_TRUE(SameImages(untouched, dst));
}

TEST(Upscale2xLine, OvershootsAreClamped) {
  const struct {
    std::vector<uint8_t> from, to;
  } kLines[] = {
      {{0, 0, 255, 255}, {0, 0, 0, 128, 255, 255, 255, 255}},
      {{0, 255, 0}, {0, 143, 255, 143, 0, 0}},
      {{10, 20, 30, 40, 50, 60}, {10, 14, 20, 25, 30, 35, 40, 45, 50, 56, 60, 61}},
  };
  for (const auto& line : kLines) {
    std::vector<uint8_t> actual(line.to.size());
    Upscale2xLine(line.from.data(), actual.data(), static_cast<int>(actual.size()));
    EXPECT_EQ(actual, line.to);
  }
  // Between the two peaks 18 * 1023 / 16 is about 1151, which has to stop at the given limit
  // although 16 bits could hold it.
  const uint16_t wide[] = {0, 1023, 1023, 0};
  uint16_t actual[8];
  Upscale2xLine(wide, actual, 8, 1023);
  EXPECT_EQ(actual[3], 1023);
}

}  // namespace
