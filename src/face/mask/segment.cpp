/*
 * Segments a face crop with a network whose input size is fixed. FaceSeg_SegmentCrop has
 * ResampleCrop bring the crop to that size, lets the network write a small mask, drops minor
 * regions with KeepLargeRegions, and resamples the rest to the size of the caller's mask. The
 * caller's pixels are written in that last step, so an earlier failure leaves them as they were.
 */
#include "face/mask/segment.h"

#include <algorithm>
#include <cmath>

#include "face/mask/mask.h"
#include "face/mask/regions.h"
#include "platform/memory.h"

namespace {

// 2 to the 11th, so a row's weight times a column's is at most 2 to the 22nd, which the shift in
// ResampleCrop takes out. Even 255 times that, 1069547520, fits an int.
constexpr int kWhole = 2048;

// Two neighbouring rows or columns that a sample of the network's input lies between.
struct Place {
  int first;
  int second;
  int weight;  // of the first, of kWhole

  Place() = default;
  Place(int i, int size) {
    const float scale = static_cast<float>(size) / kFaceSegSize;
    // Maps the sample's centre to the crop: at twice the network's size, sample 10 falls on 10.5 *
    // 2 - 0.5 = 20.5, halfway between 20 and 21. In a smaller crop the ends can fall outside:
    // -0.25 gives a part of 2560, which the clamp makes 2048, so first counts alone.
    const auto at = static_cast<float>(std::fma(i + 0.5, double{scale}, -0.5));
    first = std::clamp(static_cast<int>(at), 0, std::max(size - 2, 0));
    second = std::min(first + 1, size - 1);
    const float part = (1 - (at - static_cast<float>(first))) * kWhole;
    weight = std::clamp(static_cast<int>(part), 0, kWhole);
  }
};

}  // namespace

void ResampleCrop(const Image& crop, FMSK_IMAGE* out) {
  Place columns[kFaceSegSize];
  for (int x = 0; x < kFaceSegSize; ++x) columns[x] = Place(x, crop.width);
  for (int y = 0; y < kFaceSegSize; ++y) {
    const Place row(y, crop.height);
    const uint8_t* upper = Row<uint8_t>(crop, 0, row.first);
    const uint8_t* lower = Row<uint8_t>(crop, 0, row.second);
    uint8_t* to = out->pPixel[0] + int64_t{y} * out->dwImgLine[0];
    for (const Place& column : columns) {
      for (int c = 0; c < 3; ++c) {
        const auto along = [&](const uint8_t* line) {
          return line[3 * column.first + c] * column.weight +
                 line[3 * column.second + c] * (kWhole - column.weight);
        };
        *to++ = static_cast<uint8_t>(
            (along(upper) * row.weight + along(lower) * (kWhole - row.weight)) >> 22);
      }
    }
  }
}

int KeepLargeRegions(FMSK_MASK* mask) {
  FMSK_LABIMG labels = {};
  QHDR_TRY(qelfmsk_Create_Labimg(&labels, kFaceSegSize, kFaceSegSize));
  FMSK_COMPONENT* regions = nullptr;
  int32_t count = 0;
  // No early return on failure, as regions and labels still have to be released below. With too
  // many regions to tell apart, count stays 0 and the mask as it is.
  const int result = qelfmsk_GetConnective_label(mask, &labels, &regions, &count);
  if (result == 0 && count > 1) {
    int largest = 0;
    for (int k = 0; k < count; ++k) largest = std::max(largest, regions[k].i32Area);
    for (int y = 0; y < kFaceSegSize; ++y) {
      const int32_t* label = labels.pi32Label + y * labels.imgLine;
      uint8_t* row = RowOf(*mask, y);
      for (int x = 0; x < kFaceSegSize; ++x) {
        // With a largest area of 100, a region of 20 goes and one of 21 stays. The mask's
        // outermost pixels have the label 0 and are left alone.
        if (label[x] != 0 && !(regions[label[x] - 1].i32Area > 0.2 * largest)) row[x] = 0;
      }
    }
  }
  MMemFree(nullptr, regions);
  qelfmsk_Release_Labimg(&labels);
  return result;
}

int FaceSeg_SegmentCrop(TaskExecutor* executor, const Image* crop, Image* mask) {
  if (!crop || crop->format != QVL_PAF_BGR24) return QHDR_ERR_INVALID_PARAM;
  MaskImageGuard input;
  MaskGuard small;
  QHDR_TRY(input.Create(kFmskBgr, kFaceSegSize, kFaceSegSize));
  QHDR_TRY(small.Create(kFaceSegSize, kFaceSegSize));
  ResampleCrop(*crop, input.get());

  FMSK_IMAGE view = {};
  qelfmsk_MaskToImg(small.get(), &view);
  const Image inputImage = QFMS_TransInterImgToQVL(input.get());
  // Shares the pixels of small through view, so the network writes straight into small.
  Image smallImage = QFMS_TransInterImgToQVL(&view);
  QHDR_TRY(FaceSegNet_Run(executor, &inputImage, &smallImage, nullptr));
  QHDR_TRY(KeepLargeRegions(small.get()));

  FMSK_MASK whole = {};
  qelfmsk_ImgToMask(QFMS_TransQVLToInterImg(mask), &whole);
  return qelfmsk_MaskResize_zqv(small.get(), &whole);
}
