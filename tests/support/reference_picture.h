// The photograph of a face that the networks were checked with.
#pragma once

#include <cmath>
#include <cstdint>
#include <fstream>
#include <string>

#include "support/test_plane.h"

// 320 x 320 pixels, BGR24. The man's face is upright.
class ReferencePicture : public TestImage {
 public:
  ReferencePicture() : TestImage(kSide, kSide, QVL_PAF_BGR24) {
    std::ifstream file(std::string(MODELS_FOLDER) + "/reference/detector0_in.f32",
                       std::ios::binary);
    constexpr float kMeans[] = {123.68f, 116.78f, 103.94f};
    for (int c = 0; c < 3; ++c) {
      for (int y = 0; y < kSide; ++y) {
        float row[kSide] = {};
        file.read(reinterpret_cast<char*>(row), sizeof(row));
        for (int x = 0; x < kSide; ++x) {
          bytes(0).at(3 * x + c, y) =
              static_cast<uint8_t>(std::lround(row[x] / 0.017f + kMeans[c]));
        }
      }
    }
  }

  int Luma(int x, int y) {
    const uint8_t* bgr = bytes(0).row(y) + 3 * x;
    return (29 * bgr[0] + 150 * bgr[1] + 77 * bgr[2]) >> 8;
  }

  static constexpr int kSide = 320;
};
