// Planes and images for tests: repeatable noise, padded pitches, and guard bytes
// that show writes outside the pixels.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <vector>

#include "image/format.h"
#include "image/image.h"

// Small repeatable generator, the same on every machine.
class Noise {
 public:
  explicit Noise(uint32_t seed) : state_(seed * 2654435761u + 1) {}
  uint32_t Next() {
    state_ ^= state_ << 13;
    state_ ^= state_ >> 17;
    return state_ ^= state_ << 5;
  }
  int Below(int limit) { return static_cast<int>(uint64_t{Next()} * limit >> 32); }

 private:
  uint32_t state_;
};

// A plane whose pitch is larger than its width. Padding and the lines around the
// plane hold a guard value.
template <typename T>
class TestPlane {
 public:
  static constexpr T kGuard = static_cast<T>(0xA5A5A5A5);

  TestPlane(int width, int height, int padding = 5)
      : width_(width),
        height_(height),
        pitch_(width + padding),
        data_(static_cast<size_t>(pitch_) * (height + 2 * kGuardRows), kGuard) {
    for (int y = 0; y < height; ++y) std::fill_n(row(y), width, T{});
  }

  int width() const { return width_; }
  int height() const { return height_; }
  int pitch() const { return pitch_; }  // in samples
  T* data() { return row(0); }
  T* row(int y) { return data_.data() + static_cast<ptrdiff_t>(pitch_) * (y + kGuardRows); }
  const T* row(int y) const { return const_cast<TestPlane*>(this)->row(y); }
  T& at(int x, int y) { return row(y)[x]; }
  T at(int x, int y) const { return row(y)[x]; }

  // Fills the pixels with values from 0 to limit - 1.
  TestPlane& FillNoise(uint32_t seed, int limit) {
    Noise noise(seed);
    return Fill([&](int, int) { return noise.Below(limit); });
  }
  template <typename Function>
  TestPlane& Fill(Function&& value) {
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) at(x, y) = static_cast<T>(value(x, y));
    }
    return *this;
  }

  bool GuardsIntact() const {
    for (size_t i = 0; i < data_.size(); ++i) {
      const int y = static_cast<int>(i / pitch_) - kGuardRows;
      const bool pixel = y >= 0 && y < height_ && static_cast<int>(i % pitch_) < width_;
      if (!pixel && data_[i] != kGuard) return false;
    }
    return true;
  }

 private:
  static constexpr int kGuardRows = 2;
  int width_, height_, pitch_;
  std::vector<T> data_;
};

// Compares two planes; a failure names the first pixel that differs by more than
// the tolerance.
template <typename T>
testing::AssertionResult SamePixels(const TestPlane<T>& expected, const TestPlane<T>& actual,
                                    double tolerance = 0) {
  if (expected.width() != actual.width() || expected.height() != actual.height()) {
    return testing::AssertionFailure() << "sizes differ";
  }
  for (int y = 0; y < expected.height(); ++y) {
    for (int x = 0; x < expected.width(); ++x) {
      const double difference = double(expected.at(x, y)) - double(actual.at(x, y));
      if (!(difference <= tolerance && difference >= -tolerance)) {
        return testing::AssertionFailure() << "pixel (" << x << ", " << y << "): expected "
                                           << +expected.at(x, y) << ", got " << +actual.at(x, y);
      }
    }
  }
  if (!actual.GuardsIntact()) return testing::AssertionFailure() << "written outside the plane";
  return testing::AssertionSuccess();
}

// A sample of an NV12 image that has one colour: Y, U and V.
inline int SampleOf(const int* colour, int plane, int x) { return colour[plane + plane * (x % 2)]; }

// An image in memory of its own, with padded pitches and guard bytes around each
// plane. It wraps its memory: never hand it to ReleaseImage.
class TestImage {
 public:
  TestImage(int width, int height, uint32_t format, int paddingBytes = 12) {
    const FormatInfo* info = FindFormat(format);
    image_.format = format;
    image_.width = width;
    image_.height = height;
    for (int k = 0; k < info->planes; ++k) {
      planes_.emplace_back(LineBytes(info->plane[k], width), height / info->plane[k].yShare,
                           paddingBytes + LineBytes(info->plane[k], width) % 2);
      image_.pitch[k] = planes_[k].pitch();
    }
    for (int k = 0; k < info->planes; ++k) image_.plane[k] = planes_[k].data();
    sampleBytes_ = info->sampleBytes;
  }
  TestImage(const TestImage&) = delete;
  TestImage& operator=(const TestImage&) = delete;

  Image* get() { return &image_; }
  Image& operator*() { return image_; }
  Image* operator->() { return &image_; }
  TestPlane<uint8_t>& bytes(int plane) { return planes_[plane]; }

  // Fills every plane with samples from 0 to limit - 1.
  TestImage& FillNoise(uint32_t seed, int limit) {
    Noise noise(seed);
    return Fill([&](int, int, int) { return noise.Below(limit); });
  }
  // value(plane, x, y) for each sample; x counts samples, not bytes.
  template <typename Function>
  TestImage& Fill(Function&& value) {
    for (size_t k = 0; k < planes_.size(); ++k) {
      for (int y = 0; y < planes_[k].height(); ++y) {
        for (int x = 0; x < planes_[k].width() / sampleBytes_; ++x) {
          const auto sample = static_cast<uint16_t>(value(static_cast<int>(k), x, y));
          std::memcpy(planes_[k].row(y) + x * sampleBytes_, &sample, sampleBytes_);
        }
      }
    }
    return *this;
  }

 private:
  Image image_ = {};
  std::vector<TestPlane<uint8_t>> planes_;
  int sampleBytes_ = 1;
};

inline testing::AssertionResult SameImages(TestImage& expected, TestImage& actual) {
  for (int k = 0; k < 3 && expected->plane[k]; ++k) {
    const auto same = SamePixels(expected.bytes(k), actual.bytes(k));
    if (!same) return testing::AssertionFailure() << "plane " << k << ": " << same.message();
  }
  return testing::AssertionSuccess();
}
