// What CPU operators share: scratch memory, tensor geometry, coordinate tables.
#pragma once

#include <algorithm>

#include "nn/core/objects.h"

// Heap blocks aligned to 16 bytes; null without memory.
void* kelp_aligned_alloc(uint64_t bytes);
void kelp_aligned_free(void* block);

// Takes one block from an area (`avail` bytes from `area` on), or from the heap
// when there is no area (both 0). Null when it doesn't fit. An area serves once.
void* kelp_scratch_alloc(uint64_t bytes, int32_t* avail, uint64_t* area);
void kelp_scratch_free(void* block, uint64_t from_area);

// One entry of a bilinear resampling table.
struct kelp_resize_coord {
  int32_t first, second;
  int32_t fraction;  // of the second, in fixed point
};
// Entries for `count` outputs of a source of `length` samples; scale is their
// quotient.
void kelp_resize_coord_table(int32_t length, int32_t count, kelp_resize_coord* table, int frac_bits,
                             float scale);

// Where the elements of a buffer lie: distances in elements.
struct kelp_strides {
  int64_t n, c, d, h, w;
};

// Geometry of a CPU tensor, and of a caller's buffer with layout 0, 4, 18 or 19.
kelp_strides tensor_strides(const kelp_tensor& tensor);
kelp_strides user_strides(const kelp_binding& user);

inline int64_t round_up(int64_t value, int64_t unit) { return (value + unit - 1) & -unit; }
