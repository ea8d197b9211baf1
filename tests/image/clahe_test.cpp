#include "image/clahe.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "image/upscale.h"
#include "platform/memory_testing.h"
#include "platform/workers.h"
#include "support/test_plane.h"

namespace {

constexpr int kLevels = 1024;

struct Weights {
  int first, second, firstWeight;
};

Weights FindWeights(int i, int tileSize, int tiles) {
  const float f = float(i) / float(tileSize) - 0.5f;
  if (f < 0) return {0, 1, tileSize};
  if (f >= tiles - 1) return {tiles - 2, tiles - 1, 0};
  const int first = int(f);
  return {first, first + 1, int((first + 1 - f) * tileSize)};
}

// Pixel by pixel from the definition, for 10 bits.
void Reference(TestImage& src, TestImage& dst, const TestPlane<uint8_t>& mask, int tiles) {
  const int width = src->width, height = src->height;
  const int tileW = width / tiles, tileH = height / tiles, pixels = tileW * tileH;
  const auto sample = [&](int x, int y) {
    return std::min<int>(Row<uint16_t>(*src, 0, y)[x], 1023);
  };
  std::vector<std::vector<int64_t>> tables;
  for (int t = 0; t < tiles * tiles; ++t) {
    std::vector<int64_t> hist(kLevels);
    for (int y = 0; y < tileH; ++y) {
      for (int x = 0; x < tileW; ++x) {
        ++hist[sample(t % tiles * tileW + x, t / tiles * tileH + y)];
      }
    }
    const int64_t limit = int64_t(float(pixels / kLevels) * 0.5f + 0.5f);
    int64_t excess = 0, sum = 0;
    for (int64_t& count : hist) {
      excess += std::max<int64_t>(count - limit, 0);
      count = std::min(count, limit);
    }
    for (int64_t& count : hist) {
      sum += count + excess / kLevels;
      count = (sum * kLevels + pixels / 2) / pixels;
    }
    tables.push_back(hist);
  }
  dst.Fill([&](int, int x, int y) {
    const Weights c = FindWeights(x, tileW, tiles), r = FindWeights(y, tileH, tiles);
    const int v = sample(x, y);
    const auto row = [&](int tileRow) {
      return tables[tileRow * tiles + c.first][v] * c.firstWeight +
             tables[tileRow * tiles + c.second][v] * (tileW - c.firstWeight);
    };
    const int64_t equalised =
        (row(r.first) * r.firstWeight + row(r.second) * (tileH - r.firstWeight) + pixels / 2) /
        pixels;
    const int k = std::clamp(v - 256, 0, 256);
    const int64_t blend = ((256 - k) * v + k * equalised + 128) >> 8;
    const int m = mask.at(x, y);
    return std::clamp<int>((m * v + (256 - m) * blend + 128) >> 8, 0, 1023);
  });
}

TEST(Clahe, AgreesWithItsDefinition) {
  constexpr int kWidth = 203, kHeight = 181, kTiles = 3;
  TestImage src(kWidth, kHeight, QVL_PAF_P010_LSB), dst(kWidth, kHeight, QVL_PAF_P010_LSB, 32);
  TestImage mask(52, 46, QVL_PAF_GRAY), expected(kWidth, kHeight, QVL_PAF_P010_LSB, 32);
  Noise noise(1);
  src.Fill([&](int, int x, int y) { return x + 3 * y + noise.Below(400); });  // up to 1144
  mask.Fill([](int, int x, int) { return x < 20 ? 0 : 5 * x; });
  TestPlane<uint8_t> fullMask(kWidth, kHeight);
  ScaleCopyPlane(fullMask.data(), kWidth, kHeight, fullMask.pitch(), mask->plane[0], 52, 46,
                 mask->pitch[0], nullptr, 2);
  Reference(src, expected, fullMask, kTiles);
  for (const int workers : {1, 8}) {
    SetWorkerCount(workers);
    ASSERT_EQ(CLAHE(src.get(), dst.get(), mask.get(), 2, 10, kTiles), QHDR_OK);
    EXPECT_TRUE(SamePixels(expected.bytes(0), dst.bytes(0))) << workers << " workers";
  }
  SetWorkerCount(0);
  EXPECT_EQ(dst.bytes(1).at(0, 0), 0) << "chroma is not its business";
}

TEST(Clahe, ChangesFlatImagesByTheirBrightness) {
  for (const auto& [level, expected] : {std::pair{600, 577}, std::pair{200, 200}}) {
    TestImage image(640, 480, QVL_PAF_GRAY16), wanted(640, 480, QVL_PAF_GRAY16);
    TestImage mask(160, 120, QVL_PAF_GRAY);
    image.Fill([level = level](int, int, int) { return level; });
    wanted.Fill([expected = expected](int, int, int) { return expected; });
    ASSERT_EQ(CLAHE(image.get(), image.get(), mask.get(), 2, 10, 4), QHDR_OK);
    EXPECT_TRUE(SameImages(wanted, image));
  }
}

TEST(Clahe, ReportsMissingMemoryAndWritesNothing) {
  TestImage image(64, 48, QVL_PAF_GRAY16), before(64, 48, QVL_PAF_GRAY16);
  TestImage mask(16, 12, QVL_PAF_GRAY);
  image.FillNoise(1, 1024);
  before.FillNoise(1, 1024);
  const int64_t blocks = LiveBlockCount();
  for (int n = 1; n <= 6; ++n) {
    FailAllocation(n);
    EXPECT_EQ(CLAHE(image.get(), image.get(), mask.get(), 2, 10, 4), QHDR_ERR_NO_MEMORY);
  }
  EXPECT_TRUE(SameImages(before, image));
  EXPECT_EQ(LiveBlockCount(), blocks);
}

}  // namespace
