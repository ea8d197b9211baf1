#include "nn/opencl/operator.h"

#include <algorithm>
#include <bit>

#include "nn/opencl/transfer.h"

void ocl_owned_tensor::release() {
  delete memory_of(get());
  forget();
}

kelp_tensor& ocl_call::find(const kelp_ref_list& list, uint32_t i) {
  kelp_tensor* tensor = tensor_at(net, list, list.count == 1 ? 0 : i);
  complete_ = complete_ && tensor;
  return tensor ? *tensor : none_;
}

bool ocl_call::fits() {
  for (const kelp_ref_list* list : {&layer.inputs, &layer.outputs}) {
    for (uint32_t i = 0; i < list->count; ++i) {
      if (!fits_memory(*tensor_at(net, *list, i))) return false;
    }
  }
  return true;
}

ocl_pitch memory_pitch(const kelp_tensor& tensor) {
  const ocl_pitches pitches = device_pitches(tensor);
  return {int32_t(pitches.row), int32_t(pitches.plane)};
}

ocl_arguments& ocl_arguments::tensor_memory(ocl_memory* memory) {
  return object(memory ? memory->handle() : nullptr);
}

ocl_arguments& ocl_arguments::buffer(const kelp_tensor& tensor) {
  ocl_memory* memory = memory_of(tensor);
  return object(memory ? memory->buffer_handle() : nullptr);
}

ocl_arguments& ocl_arguments::object(cl_mem handle) {
  if (handle) return value(handle);
  valid_ = false;
  return *this;
}

uint32_t ocl_arguments::cover(int32_t w, int32_t h, int32_t d, int32_t c, int32_t n) {
  const bool positive = std::min({w, h, c}) > 0 && std::min(d, n) >= 0;
  return valid_ && positive && set_work_size(kernel_, w, h, d, c, n) ? kelp_ok : kelp_bad_argument;
}

uint32_t set_reducing_group(kernel_handle* kernel, int64_t count, uint32_t most) {
  const uint64_t wanted = std::clamp<int64_t>(count / 4, 1, most);
  const uint32_t size =
      std::min<uint32_t>(uint32_t(std::bit_floor(wanted)), max_work_group(*kernel));
  kernel->local[0] = size;
  kernel->local[1] = kernel->local[2] = 1;
  return size;
}
