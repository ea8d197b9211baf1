#include "registration/transform.h"

#include <cmath>

#include "image/plane_ops.h"

GlobalTransform ScaleUpTransform(const GlobalTransform& transform, int factor) {
  GlobalTransform scaled = transform;
  for (double& shift : scaled.t) shift *= factor;
  for (double& tilt : scaled.p) tilt /= factor;
  return scaled;
}

void TransformToBlockOffsets(const GlobalTransform& transform, int32_t* offX, int32_t* offY,
                             int columns, int rows, int blockSize) {
  constexpr double kSmallestDepth = 1e-10;
  for (int row = 0; row < rows; ++row) {
    const double y = row * blockSize + blockSize / 2;
    for (int column = 0; column < columns; ++column) {
      const double x = column * blockSize + blockSize / 2;
      double depth = transform.Depth(x, y);
      if (std::abs(depth) < kSmallestDepth) depth = kSmallestDepth;
      const GlobalTransform::Point point = transform.Map(x, y, depth);
      *offX++ = RoundToInt(static_cast<float>(point.x - x));
      *offY++ = RoundToInt(static_cast<float>(point.y - y));
    }
  }
}
