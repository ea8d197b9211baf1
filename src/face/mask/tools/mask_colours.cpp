#include <algorithm>

#include "face/mask/tools/mask_tools.h"

int qelfmsk_MaskColor(const uint8_t* data, int64_t width, int64_t height, int64_t line,
                      MaskMatch match, uint64_t value, int16_t* colours, FMSK_COLOR_ITEM* items,
                      int64_t itemNum) {
  constexpr int kEdge = 0x4000;
  const int64_t available = std::min<int64_t>(itemNum, kEdge);
  // A merged item's link is the complement of where it leads.
  const auto rootLink = [&](int item) {
    while (items[item].link < 0) item = ~items[item].link & ~kEdge;
    return items[item].link;
  };
  std::fill_n(colours, width * height, int16_t{0});
  int count = 0;
  for (int64_t y = 0; y < height; ++y) {
    int16_t* row = colours + y * width;
    for (int64_t x = 0; x < width; ++x) {
      if (!Matches(match, data[y * line + x], value)) continue;
      const int edge = x == 0 || y == 0 || x == width - 1 || y == height - 1 ? kEdge : 0;
      const int left = x > 0 && row[x - 1] ? rootLink(row[x - 1] - 1) : -1;
      const int upper = y > 0 && row[x - width] ? rootLink(row[x - width] - 1) : -1;
      if (left < 0 && upper < 0) {
        if (count >= available) return kMaskErrArgument;
        items[count] = {1, static_cast<int16_t>(count | edge)};
        row[x] = static_cast<int16_t>(++count);
        continue;
      }
      int survivor = left < 0 ? upper : left, merged = upper < 0 ? left : upper;
      if ((merged & ~kEdge) < (survivor & ~kEdge)) std::swap(survivor, merged);
      FMSK_COLOR_ITEM& item = items[survivor & ~kEdge];
      item.link = static_cast<int16_t>(survivor | (merged & kEdge) | edge);
      ++item.area;
      if (merged != survivor) {
        FMSK_COLOR_ITEM& other = items[merged & ~kEdge];
        item.area = static_cast<uint16_t>(item.area + other.area);
        other.link = static_cast<int16_t>(~item.link);
      }
      row[x] = static_cast<int16_t>((survivor & ~kEdge) + 1);
    }
  }
  for (int k = 0; k < count; ++k) {
    if (items[k].link < 0) items[k] = items[rootLink(k) & ~kEdge];
  }
  return 0;
}
