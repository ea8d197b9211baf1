// How much two pictures show the same texture, whatever their brightness.
#pragma once

#include <cmath>

#include "image/format.h"
#include "image/image.h"

// Correlation of two luma planes inside a rectangle: 1 for the same texture, about 0 for
// unrelated ones. (dx, dy) shifts the place in b.
inline double CorrelateLuma(const Image& a, const Image& b, const Rect& rect, int dx = 0,
                            int dy = 0) {
  const auto sample = [](const Image& image, int x, int y) -> double {
    if (IsTenBitFrame(image.format)) return Row<uint16_t>(image, 0, y)[x];
    return Row<uint8_t>(image, 0, y)[x];
  };
  double n = 0, sumA = 0, sumB = 0, aa = 0, bb = 0, ab = 0;
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (int x = rect.left; x < rect.right; ++x) {
      const double va = sample(a, x, y);
      const double vb = sample(b, x + dx, y + dy);
      ++n, sumA += va, sumB += vb, aa += va * va, bb += vb * vb, ab += va * vb;
    }
  }
  return (n * ab - sumA * sumB) / std::sqrt((n * aa - sumA * sumA) * (n * bb - sumB * sumB) + 1e-9);
}
