// Runs one kernel of the networks on the machine's OpenCL driver.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "nn/opencl/kernel_registry.h"
#include "platform/opencl.h"
#include "support/guarded_array.h"

// How a device keeps tensors.
struct TensorForm {
  const char* name;
  bool images, halves;
};
inline constexpr TensorForm kTensorForms[] = {{"_image", true, false},
                                              {"_image_half", true, true},
                                              {"_buffer", false, false},
                                              {"_buffer_half", false, true}};

struct Extents {
  int n = 1, c = 1, d = 1, h = 1, w = 1;
};

// An activation: rows and planes are padded to 4 elements and rows.
struct Tensor {
  explicit Tensor(Extents extents, float fill = 0)
      : size(extents), values(size_t(planes()) * plane(), fill) {}

  int row() const { return (size.w + 3) / 4 * 4; }
  int plane() const { return row() * ((size.h + 3) / 4 * 4); }
  int planes() const { return size.n * size.c * size.d; }
  float& at(int plane_number, int y, int x) {
    return values[size_t(plane_number) * plane() + size_t(y) * row() + x];
  }
  const float& at(int plane_number, int y, int x) const {
    return const_cast<Tensor*>(this)->at(plane_number, y, x);
  }
  const float& at(int n, int c, int d, int y, int x) const {
    return at((n * size.c + c) * size.d + d, y, x);
  }

  Extents size;
  std::vector<float> values;
};
// Small numbers that halves hold exactly; columns beyond the width hold huge ones.
Tensor NoiseTensor(Extents extents, int seed = 1);

// Compares what belongs to the tensors; halves may differ by their last bit.
testing::AssertionResult SameTensors(const Tensor& expected, const Tensor& actual,
                                     const TensorForm& form, double tolerance = 1e-5);

// Constants of a layer: rows of `channels` groups of `taps` elements.
struct WeightTable {
  int rows, channels, taps;
  std::vector<float> values;

  int row(const TensorForm& form) const {
    return form.images && taps > 1 ? (taps + 3) / 4 * 4 : taps;
  }
  int plane(const TensorForm& form) const { return row(form) * channels; }
  float at(int r, int c, int t) const { return values[(size_t(r) * channels + c) * taps + t]; }
};
WeightTable NoiseWeights(int rows, int channels, int taps, int seed = 2);

// One launch. Arguments are given in the kernel's order.
class KernelRun {
 public:
  KernelRun(const std::string& kernel, const TensorForm& form, int entry = 0);
  ~KernelRun();
  KernelRun(const KernelRun&) = delete;
  KernelRun& operator=(const KernelRun&) = delete;

  KernelRun& Image(const Tensor& source);  // a buffer where the form says so
  KernelRun& Image(Tensor* target);        // read back after the run
  KernelRun& Image(const WeightTable& weights);
  KernelRun& Rows(Tensor* planes);  // a 2-D image, each plane one of its rows
  KernelRun& Table(std::vector<float>* target, int width);  // the same, rows of `width`
  KernelRun& Buffer(std::vector<float> source);             // always a buffer, padded to 4 elements
  KernelRun& Buffer(std::vector<float>* target);
  // Element type and kind of the tensors that follow, when not the kernel's.
  KernelRun& Holding(const TensorForm& form) {
    form_ = form;
    return *this;
  }
  KernelRun& Bytes(void* data, size_t size);  // a buffer without conversion, read back
  KernelRun& Shape(std::vector<int> words, size_t count);
  KernelRun& Value(const void* value, size_t size);
  KernelRun& Value(float value) { return Value(&value, sizeof value); }
  KernelRun& Value(int value) { return Value(&value, sizeof value); }
  KernelRun& Local(size_t bytes) { return Value(nullptr, bytes); }

  // Work size in elements. False when the driver refused anything.
  bool Run(Extents size, std::vector<size_t> group = {});

 private:
  void Add(cl_mem memory);
  // Makes memory of `values` in the form's element type.
  void Add(const std::vector<float>& values, const cl_image_desc* image,
           std::vector<float>* target);

  TensorForm form_;
  const kernel_binary* binary_;
  int entry_;
  cl_program program_ = nullptr;
  cl_kernel kernel_ = nullptr;
  cl_uint next_ = 0;
  bool sound_ = true;
  std::vector<std::unique_ptr<GuardedArray<uint8_t>>> guarded_;
  std::vector<cl_mem> memory_;
  std::vector<std::function<bool()>> read_back_;
};

// What layers do to a result at last: slopes below 0, a limit above.
inline double Activated(double value, double slope, double limit) {
  return value < 0 ? value * slope : std::min(value, limit);
}

// Runs `launch` in every form on a target full of numbers and compares. What it leaves
// beyond the width doesn't count.
void ExpectInEveryForm(const Tensor& expected,
                       const std::function<bool(const TensorForm&, Tensor* actual)>& launch,
                       double tolerance = 1e-5);
// The tensor's values, computed element by element.
Tensor Computed(Extents size, const std::function<double(int n, int c, int d, int y, int x)>& f);
