#include "registration/pair_brightness.h"

#include <utility>

#include "image/histogram.h"
#include "image/lookup_table.h"

int MatchPairBrightness(const Image** ref, const Image** frame, LumaStatistics ofRef,
                        LumaStatistics ofFrame, Image** matched) {
  QHDR_TRY(CreateImage(matched, (*ref)->width, (*ref)->height, QVL_PAF_GRAY));

  const Image** darker = frame;
  if (ofRef.mean < ofFrame.mean) {
    darker = ref;
    std::swap(ofRef, ofFrame);
  }
  uint8_t lut[256];
  MatchHistLut(ofFrame.histogram, ofRef.histogram, lut);
  const Image& source = **darker;
  const Image& target = **matched;
  AdjustImgByTable(source.plane[0], target.width, target.height, source.pitch[0], target.plane[0],
                   target.pitch[0], lut);
  *darker = *matched;
  return QHDR_OK;
}
