#include "face/people_masks.h"

#include "support/reference_picture.h"
#include "support/test_plane.h"
#include "tiny_model.h"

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
    EXPECT_EQ(HasLargeMaskRegion(mask.get(), 100, &large), QHDR_OK);
    EXPECT_EQ(large, test.large) << test.pixels << " of " << test.level;
  }
}

struct Faces : FaceArrays {
  explicit Faces(int count = 0) {
    list.count = count;
    std::fill_n(orientation, kMaxFaces, 2);
    std::fill_n(rects, kMaxFaces, Rect{80, 80, 240, 240});
  }
};

// The reference picture as a frame with even sides, four times as large; gray below it.
class PortraitFrame : public TestImage {
 public:
  PortraitFrame() : TestImage(1280, 1600, QVL_PAF_NV21) {
    ReferencePicture picture;
    Fill([&](int plane, int x, int y) {
      return plane == 1 || y >= 1280 ? 128 : picture.Luma(x / 4, y / 4);
    });
  }
};

TEST(BuildFaceAndPortraitMasks, TakesFacesFromWhereItIsTold) {
  PortraitFrame frame;
  TestImage gray(1280, 1600, QVL_PAF_NV21), untouched(320, 400, QVL_PAF_GRAY);
  gray.Fill([](int, int x, int) { return 100 + x / 64; });
  const struct {
    FaceSource source;
    TestImage& frame;
    int given;     // the caller's faces; -1 for a null list
    int count;     // -1 when the list stays as it was
    bool callers;  // whose the first face is
  } cases[] = {{FaceSource::kDetected, frame, 1, 1, false},
               {FaceSource::kDetected, gray, 1, 1, true},
               {FaceSource::kDetected, gray, -1, 0, false},
               {FaceSource::kCallerFirst, frame, 1, 1, true},
               {FaceSource::kCallerFirst, frame, 0, 1, false},
               {FaceSource::kDetectedOnly, gray, 1, 0, false},
               {FaceSource::kCaller, frame, 1, 1, true},
               {FaceSource::kCaller, frame, 12, 10, true},
               {FaceSource::kCaller, frame, 0, 0, false},
               {FaceSource::kCaller, frame, -1, -1, false}};
  BrightnessModel model;
  ModelRunner* runner = model.MakeRunner();
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Faces given(c.given), found(-1);
    TestImage mask(320, 400, QVL_PAF_GRAY);
    EXPECT_EQ(
        BuildFaceAndPortraitMasks(c.frame.get(), nullptr, 4, c.given < 0 ? nullptr : &given.list,
                                  &found.list, mask.get(), c.source, runner),
        QHDR_OK);
    ASSERT_EQ(found.list.count, c.count);
    EXPECT_EQ(!SameImages(untouched, mask), c.count > 0);
    if (c.count > 0) {
      EXPECT_EQ(found.orientation[0], c.callers ? 2 : 1);
    }
  }
}

TEST(BuildFaceAndPortraitMasks, CoversThePerson) {
  PortraitFrame frame;
  TestImage mask(320, 400, QVL_PAF_GRAY);
  Faces found;
  ASSERT_EQ(BuildFaceAndPortraitMasks(frame.get(), nullptr, 4, nullptr, &found.list, mask.get(),
                                      FaceSource::kDetected, nullptr),
            QHDR_OK);
  ASSERT_EQ(found.list.count, 1);
  const Rect& face = found.rects[0];
  EXPECT_EQ(face.left % 2 + face.top % 2 + face.right % 2 + face.bottom % 2, 0);
  EXPECT_GT(mask.bytes(0).at((face.left + face.right) / 8, (face.top + face.bottom) / 8), 200);
  EXPECT_LT(mask.bytes(0).at(8, 390), 60);
}

TEST(BuildFaceAndPortraitMasks, RefusesOtherSourcesAndCopies) {
  TestImage frame(640, 480, QVL_PAF_NV21), small(160, 120, QVL_PAF_NV21);
  Faces faces;
  EXPECT_EQ(BuildFaceAndPortraitMasks(frame.get(), small.get(), 4, nullptr, &faces.list, nullptr,
                                      FaceSource::kDetected, nullptr),
            QHDR_ERR_UNSUPPORTED);
  EXPECT_EQ(BuildFaceAndPortraitMasks(frame.get(), nullptr, 4, nullptr, &faces.list, nullptr,
                                      static_cast<FaceSource>(4), nullptr),
            QHDR_ERR_UNSUPPORTED);
}

// A face of 40 x 40 small pixels, all portrait, of which `differing` rows moved.
TEST(RefineDiffMapByFaces, MasksFacesThatMoved) {
  for (const int differing : {10, 11}) {
    const bool masked = differing > 10;
    TestImage small(160, 120, QVL_PAF_YUV444P), portrait(160, 120, QVL_PAF_GRAY),
        diff(160, 120, QVL_PAF_GRAY), soft(160, 120, QVL_PAF_GRAY), binary(160, 120, QVL_PAF_GRAY);
    portrait.Fill([](int, int x, int) { return x < 80 ? 255 : 0; });
    diff.Fill([&](int, int, int y) { return y >= 20 && y < 20 + differing ? 255 : 0; });
    Faces faces(1);
    EXPECT_EQ(RefineDiffMapByFaces(small.get(), portrait.get(), soft.get(), binary.get(),
                                   diff.get(), &faces.list, 4),
              QHDR_OK);
    EXPECT_EQ(binary.bytes(0).at(40, 40), masked ? 255 : 0);
    EXPECT_EQ(binary.bytes(0).at(100, 40), 0);
    EXPECT_EQ(soft.bytes(0).at(40, 40) > 200, masked);
  }
}

}  // namespace
