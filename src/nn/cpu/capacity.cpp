/*
 * Works out how many bytes a tensor needs from its extents and alignments, and holds that against
 * the room of its buffer. One pass over the net clears the capacities and raises each to the
 * largest need among the tensors with the same data value; the other recomputes the sizes and
 * compares. The second relies on what the first noted, so noting has to succeed before any check.
 * Both skip tensors without data and detection lists without a limit.
 */
#include "nn/cpu/capacity.h"

#include <algorithm>

#include "nn/core/catalogue.h"
#include "nn/cpu/environment.h"

namespace {

// Detections without a limit have no height and take no memory. Only output layers
// may read them.
bool is_unlimited_list(kelp_net* net, const kelp_tensor& tensor) {
  if (tensor.dims.h != -1) return false;
  bool detected = false;
  for (uint32_t i = 0; i < net->layers.count; ++i) {
    const kelp_ref ref = element(net, net->layers, i);
    const auto* layer = object_at<kelp_layer>(net, ref);
    detected |= type_of<kelp_layer_type>(net, ref)->kind == kind_detection &&
                tensor_at(net, layer->outputs, 0) == &tensor;
    for (uint32_t k = 0; k < layer->inputs.count; ++k) {
      if (tensor_at(net, layer->inputs, k) == &tensor) return false;
    }
  }
  return detected;
}

template <typename Function>
uint32_t for_each_buffer(kelp_net* net, Function&& visit) {
  for (uint32_t i = 0; i < net->tensors.count; ++i) {
    auto* tensor = object_at<kelp_tensor>(net, element(net, net->tensors, i));
    if (tensor->data == 0 || is_unlimited_list(net, *tensor)) continue;
    if (const uint32_t status = visit(*tensor)) return status;
  }
  return kelp_ok;
}

// Saturates well above every size that is accepted.
uint64_t times(uint64_t a, uint64_t b) {
  // A chained factor a stays near 2^32 at most and b is cut to 2^31, so the product fits in 64
  // bits.
  return std::min(a * std::min(b, uint64_t{1} << 31), uint64_t{1} << 32);
}

uint64_t round_up(uint64_t value, uint64_t unit) {
  return unit > 1 && unit <= 4096 ? (value + unit - 1) / unit * unit : value;
}

}  // namespace

uint64_t kelp_tensor_bytes(const kelp_tensor& tensor) {
  const kelp_dims& d = tensor.dims;
  if (std::min({d.n, d.c, d.h, d.w, d.d}) < 1) return 0;
  // The first and third alignments are only set where a device arranges the tensor.
  const uint64_t n = d.n, c = round_up(d.c, tensor.align[2]), h = d.h;
  const uint64_t w = round_up(d.w, tensor.align[0]);
  uint64_t elements;
  if (has_five_axes(tensor.layout)) {
    elements = times(times(times(round_up(w, std::max(tensor.pack, 4u)), h), d.d), c);
  } else if (element_bytes(tensor.dtype) == 4) {
    // Four-byte elements align the whole w * h plane, others each row: 5 x 3 with an alignment of
    // 4 takes 16 elements here, but 8 * 3 = 24 in the branch below.
    elements = times(round_up(times(w, h), tensor.align[1]), times(c, d.d));
  } else {
    elements = times(times(round_up(w, tensor.align[3]), h), times(c, d.d));
  }
  const uint64_t bytes = times(times(elements, n), element_bytes(tensor.dtype));
  return bytes > UINT32_MAX ? 0 : bytes;
}

uint32_t kelp_note_capacities(kelp_net* net) {
  // Tensors that share a buffer get the largest need of them all.
  const auto grow_to = [&](uint32_t buffer, uint32_t bytes) {
    return for_each_buffer(net, [&](kelp_tensor& tensor) -> uint32_t {
      if (tensor.data == buffer) tensor.capacity = std::max(tensor.capacity, bytes);
      return kelp_ok;
    });
  };
  // Clearing comes first, since grow_to takes a maximum and would keep the values of an earlier
  // call.
  static_cast<void>(for_each_buffer(net, [](kelp_tensor& tensor) -> uint32_t {
    tensor.capacity = 0;
    return kelp_ok;
  }));
  return for_each_buffer(net, [&](kelp_tensor& tensor) -> uint32_t {
    const uint64_t bytes = kelp_tensor_bytes(tensor);
    if (bytes == 0) return kelp_bad_argument;
    // Sizes past 32 bits have become 0 and returned above, so the cast below loses nothing.
    if (!kelp_cpu_plan_holds(net, tensor.data, bytes)) return kelp_mismatch;
    return grow_to(tensor.data, static_cast<uint32_t>(bytes));
  });
}

uint32_t kelp_check_capacities(kelp_net* net) {
  return for_each_buffer(net, [](kelp_tensor& tensor) -> uint32_t {
    const uint64_t bytes = kelp_tensor_bytes(tensor);
    return bytes == 0 || bytes > tensor.capacity ? kelp_bad_argument : kelp_ok;
  });
}
