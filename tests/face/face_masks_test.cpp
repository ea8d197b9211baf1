#include "face/face_masks.h"

#include "support/test_plane.h"

namespace {

TEST(HasLargeMaskRegion, CountsOnlyTheLargestFullRegion) {
  struct {
    int pixels, level;
    int64_t large;
  } const cases[] = {{99, 255, 0}, {100, 255, 0}, {101, 255, 1}, {150, 128, 0}};
  for (const auto& test : cases) {
    TestImage mask(40, 30, QVL_PAF_GRAY);
    mask.Fill([&](int, int x, int y) {
      const int index = (y - 5) * 10 + x - 5;
      return x >= 5 && x < 15 && y >= 5 && index < test.pixels ? test.level : 0;
    });
    int64_t large = -1;
    EXPECT_EQ(HasLargeMaskRegion(nullptr, mask.get(), 100, &large), QHDR_OK);
    EXPECT_EQ(large, test.large) << test.pixels << " of " << test.level;
  }
}

struct Faces {
  QHDR_FACE list = {1, orientation, rects};
  int32_t orientation[kMaxFaces] = {2};
  Rect rects[kMaxFaces] = {{80, 80, 240, 240}};
};

TEST(BuildFaceAndPortraitMasks, TakesTheCallersFaces) {
  TestImage mask(160, 120, QVL_PAF_GRAY), empty(160, 120, QVL_PAF_GRAY);
  Faces given;
  for (FaceSource source : {FaceSource::kCaller, FaceSource::kDetected}) {
    Faces found;
    found.list.count = 0;
    EXPECT_EQ(BuildFaceAndPortraitMasks(nullptr, nullptr, nullptr, 4, &given.list, &found.list,
                                        mask.get(), mask.get(), source, nullptr),
              QHDR_OK);
    ASSERT_EQ(found.list.count, 1);
    EXPECT_EQ(found.orientation[0], 2);
    EXPECT_EQ(found.rects[0].right, 240);
    EXPECT_TRUE(SameImages(empty, mask));
  }
}

// A face of 40 x 40 small pixels, all portrait, of which `differing` rows moved.
TEST(RefineDiffMapByFaces, MasksFacesThatMoved) {
  for (const auto& [differing, masked] : {std::pair{10, false}, {11, true}}) {
    TestImage small(160, 120, QVL_PAF_YUV444P), portrait(160, 120, QVL_PAF_GRAY),
        diff(160, 120, QVL_PAF_GRAY), soft(160, 120, QVL_PAF_GRAY), binary(160, 120, QVL_PAF_GRAY);
    portrait.Fill([](int, int x, int) { return x < 80 ? 255 : 0; });
    diff.Fill([&](int, int, int y) { return y >= 20 && y < 20 + differing ? 255 : 0; });
    Faces faces;
    EXPECT_EQ(RefineDiffMapByFaces(nullptr, small.get(), portrait.get(), soft.get(), binary.get(),
                                   diff.get(), &faces.list, 4),
              QHDR_OK);
    EXPECT_EQ(binary.bytes(0).at(40, 40), masked ? 255 : 0);
    EXPECT_EQ(binary.bytes(0).at(100, 40), 0);
    EXPECT_EQ(soft.bytes(0).at(40, 40) > 200, masked);
  }
}

}  // namespace
