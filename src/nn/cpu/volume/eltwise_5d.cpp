// Adds five-dimensional tensors of one shape.
#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

constexpr int32_t operation_sum = 1;
constexpr uint32_t most_quantised_inputs = 8;  // as many weights does a layer hold
constexpr int block = 256;                     // elements that are accumulated at a time

template <typename Element>
const Element* item_of(const op_call& call, uint32_t input, int64_t offset) {
  return reinterpret_cast<const Element*>(tensor_at(call.net, call.layer.inputs, input)->ptr) +
         offset;
}

// More than two inputs are added in pairs, the first half's with the second's. An input
// that shares the output's memory changes places with the first: the first pair is read
// before anything is written.
void add_floats(const op_call& call, int64_t offset, int64_t count) {
  const uint32_t inputs = call.layer.inputs.count, half = inputs / 2;
  float* y = reinterpret_cast<float*>(call.out.ptr) + offset;
  uint32_t shared = 0;
  for (uint32_t k = 0; k < inputs; ++k) {
    if (k != half && item_of<float>(call, k, offset) == y) shared = k;
  }
  const auto input = [&](uint32_t k) {
    return item_of<float>(call, k == 0 ? shared : k == shared ? 0 : k, offset);
  };
  const float *first = input(0), *second = input(half);
  for (int64_t i = 0; i < count; ++i) y[i] = first[i] + (0.0f + second[i]);
  for (uint32_t k = 1; k < half; ++k) {
    const float *a = input(k), *b = input(k + half);
    for (int64_t i = 0; i < count; ++i) y[i] = a[i] + (y[i] + b[i]);
  }
  if (inputs % 2 != 0) {
    const float* last = input(inputs - 1);
    for (int64_t i = 0; i < count; ++i) y[i] += last[i];
  }
}

void add_bytes(const op_call& call, int64_t offset, int64_t count) {
  const auto& p = call.params<kelp_eltwise_params>();
  uint8_t* y = reinterpret_cast<uint8_t*>(call.out.ptr) + offset;
  for (int64_t left = 0; left < count; left += block) {
    const int length = static_cast<int>(std::min<int64_t>(block, count - left));
    int64_t sums[block] = {};
    for (uint32_t k = 0; k < call.layer.inputs.count; ++k) {
      const uint8_t* x = item_of<uint8_t>(call, k, offset + left);
      const int32_t zero = zero_point_of(*tensor_at(call.net, call.layer.inputs, k));
      const int64_t weight = p.coefficients[k];
      for (int i = 0; i < length; ++i) sums[i] += (x[i] - zero) * weight;
    }
    for (int i = 0; i < length; ++i) {
      y[left + i] = clamp_u8(round_shift(sums[i], p.shift) + zero_point_of(call.out));
    }
  }
}

uint32_t add(const op_call& call) {
  const auto& p = call.params<kelp_eltwise_params>();
  const uint32_t dtype = call.in.dtype, inputs = call.layer.inputs.count;
  const bool quantised = dtype == kelp_u8;
  if ((dtype != kelp_f32 && !quantised) || p.operation != operation_sum) return kelp_unsupported;
  const int shift = p.shift, activation = p.activation;
  if (inputs < 2 || call.out.dtype != dtype) return kelp_bad_argument;
  if (quantised ? inputs > most_quantised_inputs || shift < 0 || shift > 63
                : activation != kelp_no_activation && activation != kelp_fused_relu) {
    return kelp_bad_argument;
  }
  const kelp_strides strides = tensor_strides(call.out);
  for (uint32_t i = 0; i < inputs; ++i) {
    const kelp_tensor* in = bound_input(call.net, call.layer, i);
    if (!in || in->dtype != dtype || !same_dims(in->dims, call.out.dims) ||
        tensor_strides(*in).n != strides.n) {
      return kelp_bad_argument;
    }
  }
  for (int n = 0; n < call.out.dims.n; ++n) {
    if (quantised) {
      add_bytes(call, n * strides.n, strides.n);
      continue;
    }
    add_floats(call, n * strides.n, strides.n);
    apply_activation(reinterpret_cast<float*>(call.out.ptr) + n * strides.n, strides.n,
                     static_cast<uint32_t>(activation), 0);
  }
  return kelp_ok;
}

}  // namespace

const kelp_op_type cpu_eltwise_5d = {.object_size = 40, .run = run_op<add, reach_depth>};
