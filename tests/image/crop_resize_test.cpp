#include "image/crop_resize.h"

#include <algorithm>

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

// The cubic's weights for the samples around a position, `f` 1024ths behind the second.
struct Cubic {
  Cubic(int sum, bool exact) : sum(sum), exact(exact) {}

  int near(int f) const {
    if (f == 1024) return 0;
    if (exact && f < 512) return sum - far(f) - near(1024 - f) - far(1024 - f);
    if (exact && f == 512) return sum / 2 - far(512);
    const float t = f / 1024.0f;
    return static_cast<int>(sum * (t * (t * (1.5f * t - 2.5f)) + 1) + 0.5f);
  }
  int far(int f) const {
    if (f == 1024) return 0;
    const float u = 1 + f / 1024.0f;
    return static_cast<int>(sum * (u * (u * (2.5f - 0.5f * u) - 4) + 2) + 0.5f);
  }

  // The weighted sum around destination index i.
  template <typename Value>
  int64_t Around(int i, int srcStart, int srcSize, int dstSize, Value&& value) const {
    const float ratio = static_cast<float>(srcSize) / static_cast<float>(dstSize);
    const float place = ratio * i + srcStart;
    const int at = static_cast<int>(place);
    const int f = static_cast<int>((place - at) * 1024 + 0.5f);
    return far(f) * value(at - 1) + near(f) * value(at) + near(1024 - f) * value(at + 1) +
           far(1024 - f) * value(at + 2);
  }

  int sum;
  bool exact;
};

struct Resize {
  const char* name;
  int width, height;  // of the result; the source has 60 x 44
  Rect rect;
};

constexpr Resize kResizes[] = {
    {"WholeLarger", 97, 70, {0, 0, 60, 44}},        {"WholeSmaller", 31, 20, {0, 0, 0, 0}},
    {"TwiceAsWideOnly", 120, 87, {0, 0, 60, 44}},   {"CropLarger", 100, 90, {7, 3, 40, 33}},
    {"CropTwiceAsLarge", 60, 40, {40, 24, 60, 44}}, {"CropToAFewRows", 24, 5, {0, 0, 60, 43}},
};

template <typename Sample>
void ExpectBicubic(uint32_t format) {
  constexpr bool kWide = sizeof(Sample) == 2;
  constexpr int kWhite = kWide ? 1023 : 255, kShift = kWide ? 18 : 22;
  TestImage src(60, 44, format);
  // Mostly black and white, so that the cubic overshoots.
  Noise noise(1);
  src.Fill([&](int, int, int) { return std::clamp(noise.Below(3 * kWhite) - kWhite, 0, kWhite); });
  for (const Resize& test : kResizes) {
    SCOPED_TRACE(test.name);
    const bool whole = test.rect.left == 0 && test.rect.top == 0 && test.rect.bottom != 43;
    const Rect rect = whole ? Rect{0, 0, 60, 44} : test.rect;
    const Cubic cubic(kWide ? 512 : 2048, !whole);
    TestImage dst(test.width, test.height, format), expected(test.width, test.height, format);
    expected.Fill([&](int plane, int x, int y) -> int {
      if (plane != 0) return 0;
      const int64_t sum = cubic.Around(y, rect.top, Height(rect), test.height, [&](int row) {
        return cubic.Around(x, rect.left, Width(rect), test.width, [&](int column) {
          return Row<Sample>(*src, 0, std::clamp(row, 0, 43))[std::clamp(column, 0, 59)];
        });
      });
      return static_cast<int>(
          std::clamp<int64_t>((sum + (1 << (kShift - 1))) >> kShift, 0, kWhite));
    });
    EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &test.rect, 1), QHDR_OK);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

TEST(ResizeImageMT, IsBicubic) {
  ExpectBicubic<uint8_t>(QVL_PAF_NV12);
  ExpectBicubic<uint16_t>(QVL_PAF_P010_LSB);
}

// Four neighbours of a line, the nearest one standing in for those outside.
template <typename Line>
int Midpoint(Line&& line, int i, int count, int white) {
  const auto at = [&](int k) { return line(std::clamp(k, 0, count - 1)); };
  return std::clamp((9 * (at(i) + at(i + 1)) - at(i - 1) - at(i + 2) + 8) >> 4, 0, white);
}

template <typename Sample>
void ExpectDoubled(uint32_t format, int white, int height) {
  TestImage src(23, height, format), dst(46, 2 * height, format), expected(46, 2 * height, format);
  src.FillNoise(2, white + 1);
  const auto doubled = [&](int x, int row) {
    const Sample* line = Row<Sample>(*src, 0, row);
    return x % 2 ? Midpoint([&](int i) { return line[i]; }, x / 2, 23, white) : line[x / 2];
  };
  expected.Fill([&](int plane, int x, int y) {
    if (plane != 0) return 0;
    if (y % 2 == 0) return +doubled(x, y / 2);
    return Midpoint([&](int row) { return doubled(x, row); }, y / 2, height, white);
  });
  const Rect all = {0, 0, 0, 0};
  EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &all, 1), QHDR_OK);
  EXPECT_TRUE(SameImages(expected, dst));
}

TEST(ResizeImageMT, DoublesExactly) {
  ExpectDoubled<uint8_t>(QVL_PAF_GRAY, 255, 37);
  ExpectDoubled<uint8_t>(QVL_PAF_GRAY, 255, 5);
  ExpectDoubled<uint16_t>(QVL_PAF_P010_LSB, 1023, 1025);  // more bands
}

TEST(ResizeImageMT, CopiesWhatKeepsItsSize) {
  for (uint32_t format : {QVL_PAF_GRAY, QVL_PAF_P010_LSB}) {
    TestImage src(20, 16, format), dst(4, 4, format), expected(4, 4, format);
    src.FillNoise(3, 256);
    const Rect rect = {7, 5, 11, 9};
    const int bytes = FindFormat(format)->sampleBytes;
    for (int y = 0; y < 4; ++y) {
      std::copy_n(src.bytes(0).row(5 + y) + 7 * bytes, 4 * bytes, expected.bytes(0).row(y));
    }
    EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &rect, 1), QHDR_OK);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

TEST(ResizeImageMT, TakesSamplesBeyondWhiteForWhite) {
  TestImage src(20, 16, QVL_PAF_P010_LSB), dst(30, 24, QVL_PAF_P010_LSB);
  src.Fill([](int, int, int) { return 65535; });
  const Rect all = {};
  ASSERT_EQ(ResizeImageMT(src.get(), dst.get(), &all, 1), QHDR_OK);
  for (int y = 0; y < 24; ++y) {
    for (int x = 0; x < 30; ++x) ASSERT_EQ(Row<uint16_t>(*dst, 0, y)[x], 1023);
  }
}

TEST(ResizeImageMT, RefusesWithoutWriting) {
  TestImage src(20, 16, QVL_PAF_GRAY), colour(20, 16, QVL_PAF_YUV444P), dst(12, 12, QVL_PAF_GRAY),
      untouched(12, 12, QVL_PAF_GRAY);
  src.FillNoise(4, 256);
  const Rect all = {0, 0, 20, 16}, narrow = {3, 0, 7, 16}, outside = {9, 0, 21, 12};
  EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), nullptr, 1), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &all, 0), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &narrow, 1), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(ResizeImageMT(src.get(), dst.get(), &outside, 1), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(ResizeImageMT(colour.get(), dst.get(), &all, 1), QHDR_OK);
  const int64_t blocks = LiveBlockCount();
  for (int failing = 1;; ++failing) {
    TestImage unused(12, 12, QVL_PAF_GRAY);
    FailAllocation(failing);
    const int code = ResizeImageMT(src.get(), unused.get(), &all, 1);
    if (FailAllocation(0)) break;   // it needs no more allocations than that
    if (code == QHDR_OK) continue;  // only the pool was missing
    EXPECT_EQ(code, QHDR_ERR_NO_MEMORY);
    EXPECT_TRUE(SameImages(untouched, unused));
  }
  EXPECT_EQ(LiveBlockCount(), blocks);
  EXPECT_TRUE(SameImages(untouched, dst));
}

}  // namespace
