#include "face/face_crop.h"

#include <vector>

#include "support/test_plane.h"

namespace {

constexpr FaceBox kWhole = {0, 0, 1, 1};

using Values = std::vector<float>;

Values Crop(TestImage& image, int width, int height, uint32_t orientation, uint32_t kind,
            const FaceBox& box = kWhole) {
  Values planes((kind == kPlaneGray ? 1 : 3) * width * height, -1.0f);
  EXPECT_EQ(FaceCropToPlanes(*image, planes.data(), width, height, orientation, kind, box), 0);
  return planes;
}

TEST(FaceCropTest, TurnsMirrorsAndStretches) {
  TestImage gray(4, 4, QVL_PAF_GRAY);
  gray.Fill([](int, int x, int y) { return 16 * y + x; });
  // Samples are 0, 2, 32 and 34.
  const Values expected[] = {{0, 15, 240, 255}, {240, 0, 255, 15}, {255, 240, 15, 0},
                             {15, 255, 0, 240}, {15, 0, 255, 240}, {255, 15, 240, 0},
                             {240, 255, 0, 15}, {0, 240, 15, 255}};
  for (uint32_t orientation = 0; orientation < 8; ++orientation) {
    const Values planes = Crop(gray, 2, 2, orientation, kPlaneGray);
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(planes[i], expected[orientation][i], 1e-4);
  }
  // 4 x 2 places become 2 x 4.
  EXPECT_EQ(Crop(gray, 4, 2, 1, kPlanesBgr), (Values{32, 0, 33, 1, 34, 2, 35, 3, 32, 0, 33, 1,
                                                     34, 2, 35, 3, 32, 0, 33, 1, 34, 2, 35, 3}));
}

TEST(FaceCropTest, LeavesPlacesOutsideThePictureBlack) {
  TestImage gray(400, 300, QVL_PAF_GRAY);
  gray.Fill([](int, int x, int) { return 1 + x % 200; });
  const Values left = Crop(gray, 100, 100, 0, kPlanesBgr, {-0.25f, 0, 0.75f, 1});
  EXPECT_EQ(left[24], 0);
  EXPECT_EQ(left[25], 1);
  EXPECT_EQ(left[26], 5);
  const Values right = Crop(gray, 100, 100, 0, kPlanesBgr, {0.5f, 0, 1.5f, 1});
  EXPECT_EQ(right[49], 197);
  EXPECT_EQ(right[50], 0);
  EXPECT_EQ(Crop(gray, 5, 5, 0, kPlaneGray, {1.5f, 0, 2, 1}), Values(25, 0));
  // Turned upside down, only the part inside the picture is stretched.
  const Values turned = Crop(gray, 4, 1, 2, kPlaneGray, {-0.25f, 0, 0.25f, 1});
  EXPECT_EQ(turned, (Values{255, 0, 0, 0}));
}

TEST(FaceCropTest, ReadsEveryFormat) {
  constexpr int kY = 128, kU = 255, kV = 64;
  const Values fromYuv = {255, 131, 38};
  const struct {
    uint32_t format;
    std::vector<int> samples;  // those of a plane, or of a pixel when there is one plane
    Values bgr;
  } cases[] = {
      {0x201, {10, 20, 30}, {10, 20, 30}},
      {0x204, {30, 20, 10}, {10, 20, 30}},
      {0x302, {10, 20, 30, 99}, {10, 20, 30}},
      {0x305, {30, 20, 10, 99}, {10, 20, 30}},
      {0x501, {kY, kU, kY, kV}, fromYuv},
      {0x601, {kY, kU, kV}, fromYuv},
      {0x605, {kY, kV, kU}, fromYuv},
      {0x701, {77}, {77, 77, 77}},
      {0x801, {kY, kU, kV}, fromYuv},
      {0x802, {kY, kV, kU}, fromYuv},
      {0xC02, {1000}, {127.5f, 127.5f, 127.5f}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.format);
    TestImage image(6, 6, c.format == 0x305 ? 0x302 : c.format);
    image->format = c.format;
    const bool pairs = c.format == QVL_PAF_NV12 || c.format == QVL_PAF_NV21;
    image.Fill([&](int plane, int x, int) {
      if (pairs) return c.samples[plane == 0 ? 0 : 1 + x % 2];
      return image->plane[1] ? c.samples[plane] : c.samples[x % c.samples.size()];
    });
    const Values bgr = Crop(image, 3, 2, 0, kPlanesBgr), rgb = Crop(image, 3, 2, 0, kPlanesRgb);
    for (int i = 0; i < 18; ++i) {
      EXPECT_EQ(bgr[i], c.bgr[i / 6]);
      EXPECT_EQ(rgb[i], c.bgr[2 - i / 6]);
    }
    EXPECT_EQ(Crop(image, 3, 2, 0, kPlaneGray), Values(6, 127.5f));
  }

  TestImage other(4, 4, 0x803);
  Values planes(4, 1);
  EXPECT_EQ(FaceCropToPlanes(*other, planes.data(), 2, 2, 0, 3, kWhole), 2);
  EXPECT_EQ(planes, Values(4, 1));
  EXPECT_EQ(FaceCropToPlanes(*other, planes.data(), 2, 2, 0, kPlaneGray, kWhole), 3);
  EXPECT_EQ(planes, Values(4, 0));
}

}  // namespace
