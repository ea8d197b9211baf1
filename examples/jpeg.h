// JPEG files to and from two-plane frames.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qel_hdr.h"

// An NV12 picture that owns its pixels.
struct Photo {
  QVL_OFFSCREEN image = {};
  std::vector<uint8_t> pixels;

  Photo(int width, int height);
  Photo(Photo&&) = default;
  Photo& operator=(Photo&&) = default;
};

// Both throw std::runtime_error with a message for the user.
Photo ReadJpeg(const std::string& path);
void WriteJpeg(const std::string& path, const Photo& photo);
