#include "registration/transform.h"

#include <cmath>

#include "image/plane_ops.h"

GlobalTransform ScaleUpTransform(const GlobalTransform& transform, int factor) {
  GlobalTransform scaled = transform;
  for (double& shift : scaled.t) shift *= factor;
  for (double& tilt : scaled.p) tilt /= factor;
  return scaled;
}

GlobalTransform Chain(const GlobalTransform& first, const GlobalTransform& second) {
  using Matrix = double[3][3];
  const auto fill = [](const GlobalTransform& from, Matrix& to) {
    for (int i = 0; i < 2; ++i) {
      to[i][0] = from.A[i][0];
      to[i][1] = from.A[i][1];
      to[i][2] = from.t[i];
      to[2][i] = -from.p[i];
    }
    to[2][2] = 1;
  };
  Matrix a, b, product;
  fill(first, a);
  fill(second, b);
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      product[i][j] = b[i][0] * a[0][j] + b[i][1] * a[1][j] + b[i][2] * a[2][j];
    }
  }
  const double scale = product[2][2];
  GlobalTransform chained;
  for (int i = 0; i < 2; ++i) {
    chained.A[i][0] = product[i][0] / scale;
    chained.A[i][1] = product[i][1] / scale;
    chained.t[i] = product[i][2] / scale;
    chained.p[i] = -product[2][i] / scale;
  }
  return chained;
}

void TransformToBlockOffsets(const GlobalTransform& transform, OffsetMap* map) {
  constexpr double kSmallestDepth = 1e-10;
  const int blockSize = map->blockSize();
  int32_t* offX = map->x();
  int32_t* offY = map->y();
  for (int row = 0; row < map->rows(); ++row) {
    const double y = row * blockSize + blockSize / 2;
    for (int column = 0; column < map->columns(); ++column) {
      const double x = column * blockSize + blockSize / 2;
      double depth = transform.Depth(x, y);
      if (std::abs(depth) < kSmallestDepth) depth = kSmallestDepth;
      const GlobalTransform::Point point = transform.Map(x, y, depth);
      *offX++ = RoundToInt(static_cast<float>(point.x - x));
      *offY++ = RoundToInt(static_cast<float>(point.y - y));
    }
  }
}
