#include "merge/rect_motion.h"

#include <algorithm>

#include "registration/motion_field.h"
#include "registration/motion_warp.h"
#include "registration/transform.h"

namespace {

constexpr int kBlock = 16;

}  // namespace

RectMotion::RectMotion(const Rect& rect, int frameWidth, int frameHeight)
    : rect_(rect),
      columns_(OffsetMapSize(Width(rect), kBlock)),
      rows_(OffsetMapSize(Height(rect), kBlock)),
      frameColumns_(OffsetMapSize(frameWidth, kBlock)),
      frameRows_(OffsetMapSize(frameHeight, kBlock)) {}

int RectMotion::Measure(const Image* wanted, const Image* moved) {
  const size_t blocks = size_t(columns_) * rows_, frameBlocks = size_t(frameColumns_) * frameRows_;
  if (!x_.Allocate(blocks) || !y_.Allocate(blocks) || !frameX_.Allocate(frameBlocks) ||
      !frameY_.Allocate(frameBlocks)) {
    return QHDR_ERR_NO_MEMORY;
  }
  QHDR_TRY(CalcMotionField(wanted, moved, x_.get(), y_.get(), kBlock, 1, nullptr, 0, 1, 16));

  std::fill_n(frameX_.get(), frameBlocks, 0);
  std::fill_n(frameY_.get(), frameBlocks, 0);
  // The rectangle starts on a block of the frame, but its map may reach one further.
  const int left = rect_.left / kBlock, top = rect_.top / kBlock;
  const int columns = std::min(columns_, frameColumns_ - left);
  const int rows = std::min(rows_, frameRows_ - top);
  for (int row = 0; row < rows; ++row) {
    const size_t from = size_t(row) * columns_, to = size_t(top + row) * frameColumns_ + left;
    std::copy_n(&x_[from], columns, &frameX_[to]);
    std::copy_n(&y_[from], columns, &frameY_[to]);
  }
  return QHDR_OK;
}

int RectMotion::Warp(Image* frame, Image* work, Image* crop) const {
  QHDR_TRY(WarpByMotionField(frame, work, frameX_.get(), frameY_.get(), kBlock, &rect_));
  return CopyImageRect(crop, nullptr, work, &rect_);
}
