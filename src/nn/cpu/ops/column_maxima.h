// Maxima over windows: first down the columns that the windows cover, then along them.
#pragma once

#include <algorithm>

#include "platform/memory.h"

template <typename Element>
class column_maxima {
 public:
  // For `outputs` windows of columns. False without memory.
  [[nodiscard]] bool create(int kernel, int stride, int before, int extent, int outputs) {
    kernel_ = kernel;
    stride_ = stride;
    outputs_ = outputs;
    covered_ = int64_t{outputs - 1} * stride + kernel;
    first_ = std::clamp<int64_t>(before, 0, covered_);
    end_ = std::clamp<int64_t>(int64_t{extent} + before, first_, covered_);
    skipped_ = first_ - before;
    return columns_.Allocate(covered_);
  }

  void start(Element lowest) { std::fill_n(columns_.get(), covered_, lowest); }

  // A row of inputs. What isn't a number counts as `takes_nan` says.
  template <bool takes_nan = false>
  void add(const Element* row) {
    Element* const to = columns_.get() + first_;
    const Element* from = row + skipped_;
    const auto count = static_cast<int>(end_ - first_);
    for (int x = 0; x < count; ++x) to[x] = larger<takes_nan>(from[x], to[x]);
  }

  // Windows beside the input get its nearest column.
  void repeat_edges() {
    if (first_ == end_) return;
    Element* const columns = columns_.get();
    std::fill(columns, columns + first_, columns[first_]);
    std::fill(columns + end_, columns + covered_, columns[end_ - 1]);
  }

  template <bool takes_nan = false>
  void finish(Element* to) const {
    for (int k = 0; k < kernel_; ++k) {
      const Element* from = columns_.get() + k;
      const auto take = [&](auto step) {
        if (k == 0) {
          for (int x = 0; x < outputs_; ++x) to[x] = from[int64_t{x} * step];
        } else {
          for (int x = 0; x < outputs_; ++x) {
            to[x] = larger<takes_nan>(from[int64_t{x} * step], to[x]);
          }
        }
      };
      // The compiler makes vector code where it knows the step.
      if (stride_ == 1) {
        take(std::integral_constant<int, 1>{});
      } else if (stride_ == 2) {
        take(std::integral_constant<int, 2>{});
      } else {
        take(stride_);
      }
    }
  }

 private:
  template <bool takes_nan>
  static Element larger(Element x, Element best) {
    if constexpr (takes_nan) return x > best || x != x ? x : best;
    return x > best ? x : best;
  }

  int kernel_ = 0, stride_ = 0, outputs_ = 0;
  int64_t covered_ = 0;          // columns, from the first window's on
  int64_t first_ = 0, end_ = 0;  // those that exist
  int64_t skipped_ = 0;          // inputs before the first window
  Scratch<Element> columns_;
};
