/*
 * Checks how images are laid out in memory, created and copied. A table gives the pitches and row
 * counts expected for each format at an odd size, and the creation test also follows the plane
 * pointers through the buffer. The copy tests build the expected image byte by byte from the
 * format's plane description. Refused calls must leave their outputs, and the number of live
 * blocks where it is checked, unchanged.
 */
#include "image/image.h"

#include "platform/memory_testing.h"
#include "support/test_plane.h"

namespace {

// Pitches are in bytes, and absent planes have zeros. For 0x601, the 641 luma bytes are padded to
// 644, while chroma halves round down to 320 bytes and 240 rows. For 0x201, 641 * 3 = 1923 becomes
// 1924.
struct Layout {
  uint32_t format;
  int pitch[3];
  int rows[3];
};

// 641 x 481, so that every rounding shows.
constexpr Layout kLayouts[] = {
    {0x201, {1924, 0, 0}, {481, 0, 0}},
    {0x2FF, {1924, 0, 0}, {481, 0, 0}},
    {0x401, {1924, 0, 0}, {481, 0, 0}},
    {0x404, {1924, 0, 0}, {481, 0, 0}},
    {0x501, {1284, 0, 0}, {481, 0, 0}},
    {0x508, {1284, 0, 0}, {481, 0, 0}},
    {0x601, {644, 320, 320}, {481, 240, 240}},
    {0x605, {644, 320, 320}, {481, 240, 240}},
    {0x602, {644, 644, 644}, {481, 240, 240}},
    {0x606, {644, 644, 644}, {481, 240, 240}},
    {0x603, {644, 320, 320}, {481, 481, 481}},
    {0x607, {644, 320, 320}, {481, 481, 481}},
    {0x604, {644, 644, 644}, {481, 481, 481}},
    {0x608, {644, 644, 644}, {481, 481, 481}},
    {0x701, {644, 0, 0}, {481, 0, 0}},
    {0x801, {644, 644, 0}, {481, 240, 0}},
    {0x802, {644, 644, 0}, {481, 240, 0}},
    {0x803, {644, 644, 0}, {481, 481, 0}},
    {0xC13, {1284, 0, 0}, {481, 0, 0}},
    {0xD05, {1284, 0, 0}, {481, 0, 0}},
    {0xF01, {1284, 1284, 0}, {481, 240, 0}},
    {0xF02, {1284, 1284, 0}, {481, 240, 0}},
    {0x1001, {1284, 1284, 1284}, {481, 481, 481}},
    {0x1102, {3848, 0, 0}, {481, 0, 0}},
};

TEST(CreateImage, LaysOutEveryFormat) {
  for (const Layout& layout : kLayouts) {
    SCOPED_TRACE(layout.format);
    ImageGuard image;
    ASSERT_EQ(CreateImage(image.out(), 641, 481, layout.format), QHDR_OK);
    Image record = {};
    int32_t rows[3];
    ASSERT_EQ(CalcPlaneLayout(&record, 641, 481, layout.format, rows), QHDR_OK);
    uint8_t* expected = image->plane[0];
    for (int k = 0; k < 3; ++k) {
      EXPECT_EQ(image->pitch[k], layout.pitch[k]);
      EXPECT_EQ(rows[k], layout.rows[k]);
      EXPECT_EQ(image->plane[k], layout.rows[k] ? expected : nullptr);
      // Planes follow one another without a gap, each starting rows times pitch bytes after the
      // one before.
      expected += rows[k] * image->pitch[k];
    }
  }
}

TEST(CreateImage, RefusesWhatItCannotMake) {
  const int64_t blocks = LiveBlockCount();
  Image* image = nullptr;
  for (uint32_t format : {0x702, 0x804, 0xE83, 0xF03, 0x301, 0x609, 0x405, 0, 0x1201}) {
    EXPECT_EQ(CreateImage(&image, 64, 64, format), QHDR_ERR_UNSUPPORTED) << format;
    EXPECT_EQ(image, nullptr);
  }
  // The pixels would take 40000 * 40000 * 2 = 3.2 billion bytes, more than a signed 32-bit size
  // can hold.
  EXPECT_EQ(CreateImage(&image, 40000, 40000, QVL_PAF_GRAY16), QHDR_ERR_NO_MEMORY);
  // Creation allocates twice. When the second allocation fails the first block must be released,
  // which the final block count verifies.
  for (int failing : {1, 2}) {
    FailAllocation(failing);
    EXPECT_EQ(CreateImage(&image, 64, 64, QVL_PAF_NV12), QHDR_ERR_NO_MEMORY);
    EXPECT_EQ(image, nullptr);
  }
  EXPECT_EQ(LiveBlockCount(), blocks);
}

TEST(CopyImageRect, MovesOnlyTheRectangle) {
  // Both rectangles are 10 x 7 but start at different, partly odd positions, so the rounding of
  // subsampled planes matters.
  const Rect to = {3, 5, 13, 12};
  const Rect from = {7, 2, 17, 9};
  for (uint32_t format :
       {0x302, 0x401, 0x501, 0x601, 0x602, 0x603, 0x604, 0x701, 0x801, 0x803, 0xD05, 0xF01}) {
    SCOPED_TRACE(format);
    TestImage src(21, 15, format), dst(21, 15, format), expected(21, 15, format);
    src.FillNoise(1, 256);
    dst.FillNoise(2, 256);
    expected.FillNoise(2, 256);
    const FormatInfo* info = FindFormat(format);
    for (int k = 0; k < info->planes; ++k) {
      const PlaneInfo& plane = info->plane[k];
      for (int y = 0; y < 7 / plane.yShare; ++y) {
        for (int x = 0; x < 10 / plane.xShare * plane.unitBytes; ++x) {
          // Dividing before multiplying keeps the offset on a whole unit. With xShare 2 and
          // unitBytes 2, column 3 starts at byte 3 / 2 * 2 = 2, not in the middle of a pair.
          expected.bytes(k).at(3 / plane.xShare * plane.unitBytes + x, 5 / plane.yShare + y) =
              src.bytes(k).at(7 / plane.xShare * plane.unitBytes + x, 2 / plane.yShare + y);
        }
      }
    }
    EXPECT_EQ(CopyImageRect(dst.get(), &to, src.get(), &from), QHDR_OK);
    EXPECT_TRUE(SameImages(expected, dst));
  }
}

TEST(CopyImageRect, RefusesWithoutWriting) {
  TestImage src(20, 16, QVL_PAF_NV12), dst(20, 16, QVL_PAF_NV12), nv21(20, 16, QVL_PAF_NV21),
      untouched(20, 16, QVL_PAF_NV12), gray16(20, 16, QVL_PAF_GRAY16);
  src.FillNoise(1, 256);
  // The first is one column wider than the image. The second is paired below with a null source
  // rectangle and refused, whereas the empty one is valid and copies nothing.
  const Rect outside = {0, 0, 21, 4}, small = {0, 0, 8, 4}, empty = {0, 0, 0, 10};
  EXPECT_EQ(CopyImage(nullptr, src.get()), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(CopyImage(nv21.get(), src.get()), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(CopyImageRect(dst.get(), &outside, src.get(), &outside), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(CopyImageRect(dst.get(), &small, src.get(), nullptr), QHDR_ERR_INVALID_PARAM);
  EXPECT_EQ(CopyImageRect(dst.get(), &empty, src.get(), &empty), QHDR_OK);
  EXPECT_EQ(CopyImage(gray16.get(), gray16.get()), QHDR_ERR_UNSUPPORTED);
  EXPECT_TRUE(SameImages(untouched, dst));
}

}  // namespace
