#include "merge/ghosts/rect_motion.h"

#include <algorithm>

#include "registration/motion_field.h"
#include "registration/motion_warp.h"

RectMotion::RectMotion(const Rect& rect, int frameWidth, int frameHeight)
    : rect_(rect), frameWidth_(frameWidth), frameHeight_(frameHeight) {}

int RectMotion::Measure(const Image* wanted, const Image* moved) {
  QHDR_TRY(crop_.Create(Width(rect_), Height(rect_)));
  QHDR_TRY(frame_.Create(frameWidth_, frameHeight_));
  QHDR_TRY(CalcMotionField(wanted, moved, &crop_, nullptr, 0, 1, 16));

  // The rectangle starts on a block of the frame, but its map may reach one further.
  const int block = frame_.blockSize();
  const int left = rect_.left / block, top = rect_.top / block;
  const int columns = std::min(crop_.columns(), frame_.columns() - left);
  const int rows = std::min(crop_.rows(), frame_.rows() - top);
  for (int row = 0; row < rows; ++row) {
    const size_t from = size_t(row) * crop_.columns();
    const size_t to = size_t(top + row) * frame_.columns() + left;
    std::copy_n(crop_.x() + from, columns, frame_.x() + to);
    std::copy_n(crop_.y() + from, columns, frame_.y() + to);
  }
  return QHDR_OK;
}

int RectMotion::Warp(Image* frame, Image* work, Image* crop) const {
  QHDR_TRY(WarpByMotionField(frame, work, frame_, &rect_));
  return CopyImageRect(crop, nullptr, work, &rect_);
}
