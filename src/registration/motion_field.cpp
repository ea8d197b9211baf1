#include "registration/motion_field.h"

#include <algorithm>
#include <bit>

#include "image/row_bands.h"
#include "registration/patch_flow_regularise.h"
#include "registration/patch_flow_search.h"

namespace {

// Fills the plane with the rectangle, grown by `margin` on every side. Outside src
// its nearest samples count.
void CopyRectWithMargin(const LumaView& src, const Rect& rect, int margin, PaddedPlane* dst) {
  ForRowBands(dst->height(), RowsPerBand(dst->width()), [&](int top, int bottom) {
    const int left = rect.left - margin;
    const int first = std::clamp(-left, 0, dst->width());
    const int end = std::clamp(src.width - left, first, dst->width());
    for (int y = top; y < bottom; ++y) {
      const uint8_t* in = src.nearestRow(rect.top - margin + y);
      uint8_t* out = dst->at(0, y);
      std::fill(out, out + first, in[0]);
      if (first < end) std::copy(in + left + first, in + left + end, out + first);
      std::fill(out + end, out + dst->width(), in[src.width - 1]);
    }
  });
  dst->RepeatEdges();
}

// Cells on the border start without motion: nothing beyond them confirms any.
void ClearOuterRing(FlowGrid* flow) {
  const int lastColumn = flow->width() - 1;
  const int lastRow = flow->height() - 1;
  for (int column = 0; column <= lastColumn; ++column) {
    flow->Set(column, 0, {0, 0});
    flow->Set(column, lastRow, {0, 0});
  }
  for (int row = 0; row <= lastRow; ++row) {
    flow->Set(0, row, {0, 0});
    flow->Set(lastColumn, row, {0, 0});
  }
}

}  // namespace

int CalcMotionField(const Image* ref, const Image* cur, OffsetMap* map, const Rect* rect,
                    int levels, int finestLevel, int margin) {
  const Rect area = rect ? *rect : Rect{0, 0, ref->width, ref->height};
  const int width = Width(area);
  const int height = Height(area);
  if (width < 1 || height < 1) return QHDR_ERR_INVALID_PARAM;
  if (finestLevel < 0 || finestLevel > kMaxFlowLevel ||
      map->blockSize() != kPatchSide << finestLevel) {
    return QHDR_ERR_UNSUPPORTED;
  }
  // By default the coarsest level's shorter side has 32 to 63 samples.
  const int shorter = std::min(width, height);
  const int automatic = std::bit_width(static_cast<unsigned>(shorter)) - 6;
  const int coarsest = std::clamp(levels ? levels : automatic, finestLevel, kMaxFlowLevel);

  FlowLevel pictures[kMaxFlowLevel + 1];
  for (int l = 0; l <= coarsest; ++l) {
    FlowLevel& level = pictures[l];
    if (l == 0) {
      QHDR_TRY(level.ref.Create(width, height));
      CopyRectWithMargin(LumaOf(*ref), area, 0, &level.ref);
      QHDR_TRY(level.cur.Create(width + 2 * margin, height + 2 * margin));
      CopyRectWithMargin(LumaOf(*cur), area, margin, &level.cur);
    } else {
      QHDR_TRY(level.ref.CreateHalf(pictures[l - 1].ref.view()));
      QHDR_TRY(level.cur.CreateHalf(pictures[l - 1].cur.view()));
    }
    level.origin = level.cur.at(0, 0);
    level.margin = static_cast<float>((2 * margin) >> l) / 2;
    // The last cells may hang over the picture's edge.
    QHDR_TRY(level.flow.Create((level.ref.width() + kPatchSide - 1) / kPatchSide,
                               (level.ref.height() + kPatchSide - 1) / kPatchSide));
  }

  pictures[coarsest].flow.Clear();
  for (int l = coarsest; l >= finestLevel; --l) {
    FlowLevel* level = &pictures[l];
    PatchGradients gradients;
    QHDR_TRY(gradients.Create(level->ref, level->flow.width(), level->flow.height()));
    SearchLevel(level, gradients, std::max(l, 2), nullptr);
    if (l == finestLevel) break;
    if (l == finestLevel + 1) QHDR_TRY(MedianFlow3x3(&level->flow, 6));
    QHDR_TRY(RegulariseLevelFlow(level, l));
    UpsampleFlow2x(level->flow, &pictures[l - 1].flow);
    ClearOuterRing(&pictures[l - 1].flow);
  }
  FlowGrid& finest = pictures[finestLevel].flow;
  QHDR_TRY(MedianFlow3x3(&finest, 2));
  WriteOffsetMap(finest, static_cast<float>(1 << finestLevel), map);
  return QHDR_OK;
}
