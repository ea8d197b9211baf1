#include "image/box_filter.h"

#include <algorithm>
#include <array>

#include "image/window_sums.h"

namespace {

template <typename Sample>
int Filter(const Sample* src, Sample* dst, int width, int height, int srcPitch, int dstPitch, int r,
           const Rect* rect, int gain, int highest) {
  const Rect area = rect ? *rect : Rect{0, 0, width, height};
  if (IsEmpty(area)) return QHDR_OK;
  const Sample* in = src + int64_t{area.top} * srcPitch + area.left;

  // Windows read pixels that are already filtered when the filter works in place.
  Scratch<Sample> copy;
  const bool inPlace = !dst || dst == src;
  if (inPlace && !copy.Allocate(size_t(Width(area)) * Height(area))) {
    return QHDR_ERR_NO_MEMORY;
  }
  Sample* out = inPlace ? copy.get() : dst + int64_t{area.top} * dstPitch + area.left;
  const int outPitch = inPlace ? Width(area) : dstPitch;

  const int pixels = (2 * r + 1) * (2 * r + 1);
  const int factor = (pixels + (1 << 17)) * gain / (2 * pixels);  // gain / pixels, of 65536
  const auto terms = [=](int y) {
    return [row = in + int64_t{y} * srcPitch](int x) { return std::array<int, 1>{row[x]}; };
  };
  const auto scale = [=](int y, int32_t* const* sums) {
    Sample* row = out + int64_t{y} * outPitch;
    const int32_t* sum = sums[0];
    const int columns = Width(area);
    QHDR_VECTOR_LOOP
    for (int x = 0; x < columns; ++x) {
      row[x] = static_cast<Sample>(std::clamp(sum[x] * factor >> 16, 0, highest));
    }
  };
  QHDR_TRY((ForWindowSums<1, int32_t>(Width(area), Height(area), r, RepeatEdge, terms, scale)));

  if (inPlace) {
    CopyPlane(reinterpret_cast<uint8_t*>(const_cast<Sample*>(in)), srcPitch * sizeof(Sample),
              reinterpret_cast<const uint8_t*>(out), outPitch * sizeof(Sample),
              Width(area) * sizeof(Sample), Height(area));
  }
  return QHDR_OK;
}

}  // namespace

int BoxFilter(const Image* src, Image* dst, int r, const Rect* rect) {
  return BoxFilterU8(src->plane[0], dst ? dst->plane[0] : nullptr, src->width, src->height,
                     src->pitch[0], dst ? dst->pitch[0] : 0, r, rect, 1);
}

int BoxFilterU8(const uint8_t* src, uint8_t* dst, int width, int height, int srcPitch, int dstPitch,
                int r, const Rect* rect, int gain) {
  return Filter(src, dst, width, height, srcPitch, dstPitch, r, rect, gain, 255);
}

int BoxFilterU16(const int16_t* src, int16_t* dst, int width, int height, int srcPitch,
                 int dstPitch, int r, const Rect* rect, int bits, int gain) {
  return Filter(src, dst, width, height, srcPitch, dstPitch, r, rect, gain, 1 << bits);
}
