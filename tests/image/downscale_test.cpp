#include "image/downscale.h"

#include <algorithm>

#include "support/test_plane.h"

namespace {

int Sample(TestImage& image, int plane, int x, int y) {
  return FindFormat(image->format)->sampleBytes == 2 ? Row<uint16_t>(*image, plane, y)[x]
                                                     : Row<uint8_t>(*image, plane, y)[x];
}

struct Downscaling {
  const char* name;
  uint32_t src, dst;
  int factor;
  int lumaRound, lumaShift, chromaRound, chromaShift;
};

constexpr Downscaling kDownscalings[] = {
    {"GrayBy2", 0x701, 0x701, 2, 2, 2, 0, 0},
    {"GrayBy4", 0x701, 0x701, 4, 2, 2, 0, 0},
    {"GrayBy8", 0x701, 0x701, 8, 8, 4, 0, 0},
    {"GrayFromColour", 0x604, 0x701, 4, 2, 2, 0, 0},
    {"GrayFromNv21", 0x802, 0x701, 8, 8, 4, 0, 0},
    {"GrayFrom16BitsBy2", 0xC13, 0x701, 2, 8, 4, 0, 0},
    {"GrayFrom10BitsBy4", 0xF02, 0x701, 4, 8, 4, 0, 0},
    {"GrayFrom10BitsBy8", 0xF02, 0x701, 8, 32, 6, 0, 0},
    {"ColourBy2", 0x604, 0x604, 2, 2, 2, 2, 2},
    {"ColourBy4", 0x604, 0x604, 4, 2, 2, 2, 2},
    {"ColourFromNv12By4", 0x801, 0x604, 4, 2, 2, 2, 2},
    {"ColourFromNv21By8", 0x802, 0x604, 8, 8, 4, 2, 2},
    {"ColourFromNv12By16", 0x801, 0x604, 16, 8, 4, 2, 2},
    {"ColourFrom10BitsBy4", 0xF02, 0x604, 4, 2, 4, 2, 4},
    {"ColourFrom10BitsBy8", 0xF02, 0x604, 8, 8, 6, 2, 4},
    {"Gray16By2", 0xF02, 0xC13, 2, 2, 2, 0, 0},
    {"Gray16By8", 0xF02, 0xC13, 8, 8, 4, 0, 0},
    {"Colour16By4", 0xF02, 0x1001, 4, 2, 2, 2, 2},
    {"Colour16By16", 0xF02, 0x1001, 16, 8, 4, 2, 2},
};

int Tap(int position, int size) { return position < size ? position : size - 2; }

// One pixel of the result, straight from the rules.
int Expected(const Downscaling& how, TestImage& src, int plane, int x, int y) {
  const bool pairs = plane > 0 && FindFormat(how.src)->planes == 2;
  const int taps = how.factor < 8 || pairs ? 2 : 4;
  const int step = how.factor / taps;
  const int member = pairs && (plane == 2) != (how.src == 0x802) ? 1 : 0;
  int sum = plane > 0 ? how.chromaRound : how.lumaRound;
  for (int j = 0; j < taps; ++j) {
    const int row = Tap(y * how.factor + j * step, src->height);
    for (int i = 0; i < taps; ++i) {
      const int column = Tap(Tap(x * how.factor, src->width) + i * step, src->width);
      sum += Sample(src, pairs ? 1 : plane, column + member, pairs ? row / 2 : row);
    }
  }
  return std::min(sum >> (plane > 0 ? how.chromaShift : how.lumaShift),
                  FindFormat(how.dst)->sampleBytes == 1 ? 255 : 1023);
}

TEST(DownscaleImage, AveragesItsSamples) {
  for (const Downscaling& how : kDownscalings) {
    SCOPED_TRACE(how.name);
    TestImage src(150, 106, how.src);
    src.FillNoise(1, FindFormat(how.src)->sampleBytes == 2 ? 1024 : 256);
    const int width = DownscaledSize(150, how.factor), height = DownscaledSize(106, how.factor);
    TestImage dst(width, height, how.dst), expected(width, height, how.dst);
    expected.Fill([&](int plane, int x, int y) { return Expected(how, src, plane, x, y); });
    ASSERT_EQ(DownscaleImage(src.get(), dst.get(), how.factor, nullptr), QHDR_OK);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

TEST(DownscaleImage, SaturatesWhiteOf10Bits) {
  TestImage src(32, 32, QVL_PAF_P010_LSB), gray(8, 8, QVL_PAF_GRAY), colour(8, 8, QVL_PAF_YUV444P);
  src.Fill([](int, int, int) { return 1023; });
  ASSERT_EQ(DownscaleImage(src.get(), gray.get(), 4, nullptr), QHDR_OK);
  ASSERT_EQ(DownscaleImage(src.get(), colour.get(), 4, nullptr), QHDR_OK);
  EXPECT_EQ(Sample(gray, 0, 7, 7), 255);
  EXPECT_EQ(Sample(colour, 2, 7, 7), 255);
}

// The chroma of an odd last column or row is that of its neighbour.
TEST(DownscaleImage, StaysInsideOddFrames) {
  TestImage src(37, 33, QVL_PAF_NV12), dst(10, 10, QVL_PAF_YUV444P);
  src.Fill([](int plane, int x, int) { return plane == 0 ? 50 : x % 2 ? 200 : 100; });
  ASSERT_EQ(DownscaleImage(src.get(), dst.get(), 4, nullptr), QHDR_OK);
  TestImage expected(10, 10, QVL_PAF_YUV444P);
  expected.Fill([](int plane, int, int) { return plane == 0 ? 50 : plane * 100; });
  EXPECT_TRUE(SameImages(expected, dst));
}

TEST(DownscaleImage, CopiesAtFactor1) {
  TestImage src(37, 21, QVL_PAF_NV21), dst(38, 22, QVL_PAF_GRAY), expected(38, 22, QVL_PAF_GRAY);
  src.FillNoise(3, 256);
  expected.Fill(
      [&](int, int x, int y) { return src.bytes(0).at(std::min(x, 36), std::min(y, 20)); });
  ASSERT_EQ(DownscaleImage(src.get(), dst.get(), 1, nullptr), QHDR_OK);
  EXPECT_TRUE(SameImages(expected, dst));
}

TEST(DownscaleImage, RepeatsTheEdgesOfARectangle) {
  const Rect rect = {40, 24, 81, 60};
  const Rect computed = {8, 4, 22, 16};
  for (uint32_t format : {QVL_PAF_YUV444P, QVL_PAF_YUV444P16}) {
    SCOPED_TRACE(format);
    TestImage src(128, 96, format == QVL_PAF_YUV444P ? QVL_PAF_NV12 : QVL_PAF_P010_LSB);
    src.FillNoise(4, 256);
    TestImage whole(32, 24, format), part(32, 24, format), expected(32, 24, format);
    ASSERT_EQ(DownscaleImage(src.get(), whole.get(), 4, nullptr), QHDR_OK);
    ASSERT_EQ(DownscaleImage(src.get(), part.get(), 4, &rect), QHDR_OK);
    expected.Fill([&](int plane, int x, int y) {
      return Sample(whole, plane, std::clamp(x, computed.left, computed.right - 1),
                    std::clamp(y, computed.top, computed.bottom - 1));
    });
    EXPECT_TRUE(SameImages(expected, part));
  }
}

TEST(DownscaleImage, RefusesWithoutWriting) {
  const struct {
    uint32_t src, dst;
    int width, height, factor, code;
  } kCases[] = {
      {0x801, 0x604, 10, 7, 8, QHDR_ERR_INVALID_PARAM},
      {0x801, 0x604, 9, 8, 8, QHDR_ERR_INVALID_PARAM},
      {0x701, 0x701, 26, 20, 3, QHDR_ERR_UNSUPPORTED},
      {0x701, 0x701, 6, 4, 16, QHDR_ERR_UNSUPPORTED},
      {0x801, 0x604, 38, 30, 2, QHDR_ERR_UNSUPPORTED},
      {0x604, 0xC13, 20, 16, 4, QHDR_ERR_UNSUPPORTED},
      {0x701, 0x701, 76, 60, 0, QHDR_ERR_UNSUPPORTED},
  };
  for (const auto& refused : kCases) {
    SCOPED_TRACE(refused.factor);
    TestImage src(76, 60, refused.src);
    src.FillNoise(5, 256);
    TestImage dst(refused.width, refused.height, refused.dst);
    TestImage untouched(refused.width, refused.height, refused.dst);
    EXPECT_EQ(DownscaleImage(src.get(), dst.get(), refused.factor, nullptr), refused.code);
    EXPECT_TRUE(SameImages(untouched, dst));
  }
}

TEST(BlockMean, DividesCutBlocksByTheirFullSize) {
  TestPlane<uint8_t> src(53, 39);
  src.FillNoise(6, 256);
  for (int k = 0; k <= 4; ++k) {
    SCOPED_TRACE(k);
    // One block more than the source has.
    const int width = (53 >> k) + 2, height = (39 >> k) + 2;
    TestPlane<uint8_t> dst(width, height), expected(width, height);
    TestPlane<uint16_t> wide(width, height);
    expected.Fill([&](int x, int y) {
      int sum = k > 0 ? 1 << (2 * k - 1) : 0;
      for (int j = y << k; j < std::min((y + 1) << k, 39); ++j) {
        for (int i = x << k; i < std::min((x + 1) << k, 53); ++i) sum += src.at(i, j);
      }
      return sum >> (2 * k);
    });
    BlockMeanU8(src.data(), 53, 39, src.pitch(), dst.data(), width, height, dst.pitch(), k);
    EXPECT_TRUE(SamePixels(expected, dst));
    BlockMeanU8ToU16(src.data(), 53, 39, src.pitch(), wide.data(), width, height, wide.pitch(), k);
    TestPlane<uint16_t> expectedWide(width, height);
    expectedWide.Fill([&](int x, int y) { return expected.at(x, y); });
    EXPECT_TRUE(SamePixels(expectedWide, wide));
  }
}

}  // namespace
