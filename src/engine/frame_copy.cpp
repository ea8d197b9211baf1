#include "engine/frame_copy.h"

#include <algorithm>

#include "image/format.h"

namespace {

void RepeatLastColumn(Image* frame, int plane, int rows, int sampleBytes, int distance) {
  const int last = (frame->width - 1) * sampleBytes;
  for (int y = 0; y < rows; ++y) {
    uint8_t* row = Row<uint8_t>(*frame, plane, y);
    std::copy_n(row + last - distance * sampleBytes, sampleBytes, row + last);
  }
}

}  // namespace

Rect CentreWindow(const Image& image, int width, int height) {
  const int left = (image.width - width) / 2 & ~1, top = (image.height - height) / 2 & ~1;
  return {left, top, left + width, top + height};
}

void CopyCentre(const Image& frame, Image* copy) {
  constexpr uint16_t kWhite = 1023;
  const Rect window = CentreWindow(frame, copy->width, copy->height);
  const bool tenBit = IsTenBitFrame(copy->format);
  const int sampleBytes = FindFormat(copy->format)->sampleBytes;
  const int bytes = copy->width * sampleBytes, skipped = window.left * sampleBytes;
  for (int k = 0; k < 2; ++k) {
    const int top = window.top >> k;
    const int rows = copy->height >> k;
    if (!tenBit) {
      CopyPlane(copy->plane[k], copy->pitch[k], Row<uint8_t>(frame, k, top) + skipped,
                frame.pitch[k], bytes, rows);
      continue;
    }
    for (int y = 0; y < rows; ++y) {
      const uint16_t* __restrict from = Row<uint16_t>(frame, k, top + y) + window.left;
      uint16_t* __restrict to = Row<uint16_t>(*copy, k, y);
      for (int x = 0; x < copy->width; ++x) to[x] = std::min(from[x], kWhite);
    }
  }
}

void RepeatOddEdges(Image* frame) {
  const int sampleBytes = FindFormat(frame->format)->sampleBytes;
  if (frame->width % 2 != 0) {
    RepeatLastColumn(frame, 0, frame->height & ~1, sampleBytes, 1);
    RepeatLastColumn(frame, 1, frame->height / 2, sampleBytes, 2);
  }
  if (frame->height % 2 != 0) {
    const int last = frame->height - 1;
    std::copy_n(Row<uint8_t>(*frame, 0, last - 1), frame->width * sampleBytes,
                Row<uint8_t>(*frame, 0, last));
  }
}
