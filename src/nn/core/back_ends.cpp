// The one place that names the back ends.
#include <cstdlib>
#include <iterator>

#include "nn/core/device_testing.h"

extern const kelp_back_end kelp_cpu_back_end;
extern const kelp_back_end kelp_dsp_back_end;
extern const kelp_back_end kelp_vpu_back_end;
extern const kelp_back_end kelp_vk_back_end;
extern const kelp_back_end kelp_ocl_back_end;

namespace {

const kelp_back_end* table[] = {
    &kelp_cpu_back_end,
    &kelp_dsp_back_end,
    &kelp_vpu_back_end,
    &kelp_vk_back_end,
    &kelp_ocl_back_end,
    nullptr,  // a test's
};

}  // namespace

void kelp_set_test_back_end(const kelp_back_end* back_end) { *(std::end(table) - 1) = back_end; }

std::span<const kelp_back_end* const> kelp_back_ends() {
  return {table, std::size(table) - (*(std::end(table) - 1) == nullptr)};
}

const kelp_back_end* kelp_find_back_end(uint32_t key) {
  for (const kelp_back_end* back_end : kelp_back_ends()) {
    if (back_end->key == key) return back_end;
  }
  return nullptr;
}

uint32_t kelp_find_op(const kelp_back_end& back_end, uint32_t kind, uint32_t serves) {
  for (const kelp_type_row& row : back_end.types) {
    if (row.family == kelp_family::op && row.kind == kind && (row.serves & serves)) return row.code;
  }
  return 0;
}

void kelp_free_image(const kelp_back_end& back_end, void* image) {
  if (back_end.free_image) {
    back_end.free_image(image);
  } else {
    std::free(image);
  }
}
