// The convolution operator: finds weights, bias and scratch memory and hands each
// group of each batch item to the core.
#include <bit>

#include "nn/core/shape.h"
#include "nn/cpu/activation.h"
#include "nn/cpu/conv/conv_f32.h"
#include "nn/cpu/environment.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/support.h"

namespace {

struct convolution_op {
  uint32_t type;
  uint32_t scratch_offset;
  kelp_ref multiplier_tensor;
  kelp_ref shift_tensor;
  uint32_t scratch_bytes;
  uint32_t reserved[5];
};
static_assert(sizeof(convolution_op) == 40);

struct convolution_layer {
  explicit convolution_layer(const shape_rule_context& s)
      : group(s.w(12).v),
        kernel_h(s.w(14).v),
        kernel_w(s.w(15).v),
        stride_h(s.w(16).v),
        stride_w(s.w(17).v),
        dilation_h(s.w(18).v),
        dilation_w(s.w(19).v),
        pad_top(s.w(20).v),
        pad_left(s.w(21).v),
        pad_bottom(s.w(22).v),
        pad_right(s.w(23).v),
        has_bias(s.w(24) != 0),
        activation(static_cast<uint32_t>(s.w(34).v)) {}

  int group;
  int kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int pad_top, pad_left, pad_bottom, pad_right;
  bool has_bias;
  uint32_t activation;
};

bool fits(int64_t extent, int64_t out, int kernel, int stride, int dilation) {
  return kernel > 0 && stride > 0 && dilation > 0 && out > 0 &&
         extent >= (out - 1) * stride + int64_t{kernel - 1} * dilation + 1;
}

uint32_t check(const convolution_layer& p, const kelp_tensor& in, const kelp_tensor& out) {
  if (p.group < 1 || in.dims.c % p.group != 0 || out.dims.c % p.group != 0 ||
      in.dims.n != out.dims.n) {
    return kelp_bad_argument;
  }
  const bool padded = p.pad_top > 0 || p.pad_left > 0 || p.pad_bottom > 0 || p.pad_right > 0;
  const bool negative = p.pad_top < 0 || p.pad_left < 0 || p.pad_bottom < 0 || p.pad_right < 0;
  if (padded && negative) return kelp_bad_argument;
  const int64_t height = in.dims.h + (padded ? int64_t{p.pad_top} + p.pad_bottom : 0);
  const int64_t width = in.dims.w + (padded ? int64_t{p.pad_left} + p.pad_right : 0);
  const bool covered = fits(height, out.dims.h, p.kernel_h, p.stride_h, p.dilation_h) &&
                       fits(width, out.dims.w, p.kernel_w, p.stride_w, p.dilation_w);
  return covered ? kelp_ok : kelp_bad_argument;
}

uint32_t run_f32(kelp_net* net, const convolution_op& op, const kelp_layer& layer,
                 const convolution_layer& p, const kelp_tensor& in, const kelp_tensor& out) {
  const int group_in = in.dims.c / p.group, group_out = out.dims.c / p.group;
  const int64_t taps = int64_t{p.kernel_h} * p.kernel_w;
  const int64_t weight_count = out.dims.c * group_in * taps;
  const bool weights_come_in = layer.inputs.count > 1;
  const float* weights = nullptr;
  if (!weights_come_in) {
    weights = constant_values<float>(net, layer, 0, weight_count);
  } else if (const kelp_tensor* second = tensor_at(net, layer.inputs, 1);
             second->dtype == kelp_f32 && second->ptr) {
    const kelp_dims& d = second->dims;
    if (int64_t{d.n} * d.c * d.h * d.w == weight_count && tensor_strides(*second).c == d.h * d.w) {
      weights = reinterpret_cast<const float*>(second->ptr);
    }
  }
  const float* bias = nullptr;
  if (p.has_bias) {
    // Weights that come as an input leave the bias as the only constant.
    bias = constant_values<float>(net, layer, weights_come_in && layer.consts.count == 1 ? 0 : 1,
                                  out.dims.c);
    if (!bias) return kelp_bad_argument;
  }
  if (!weights) return kelp_bad_argument;

  const kelp_strides from = tensor_strides(in), to = tensor_strides(out);
  conv_f32_args a = {};
  a.depthwise = p.group == in.dims.c && p.group == out.dims.c;
  const int calls = a.depthwise ? 1 : p.group;
  a.in_channels = a.depthwise ? in.dims.c : group_in;
  a.out_channels = a.depthwise ? out.dims.c : group_out;
  a.in_h = in.dims.h;
  a.in_w = in.dims.w;
  a.in_plane = from.c;
  a.out_h = out.dims.h;
  a.out_w = out.dims.w;
  a.out_plane = to.c;
  a.kernel_h = p.kernel_h;
  a.kernel_w = p.kernel_w;
  a.stride_h = p.stride_h;
  a.stride_w = p.stride_w;
  a.dilation_h = p.dilation_h;
  a.dilation_w = p.dilation_w;
  a.pad_top = p.pad_top;
  a.pad_left = p.pad_left;

  const uint64_t need = conv_f32_scratch_bytes(a);
  int32_t avail = static_cast<int32_t>(op.scratch_bytes);
  uint64_t area = op.scratch_offset ? net->work_base + op.scratch_offset : 0;
  if (!area || need + 16 > op.scratch_bytes) avail = 0, area = 0;
  void* scratch = kelp_scratch_alloc(need, &avail, &area);
  if (!scratch) return kelp_no_memory;
  for (int n = 0; n < out.dims.n; ++n) {
    auto* item = reinterpret_cast<float*>(out.ptr) + n * to.n;
    for (int g = 0; g < calls; ++g) {
      a.input = reinterpret_cast<const float*>(in.ptr) + n * from.n + g * a.in_channels * from.c;
      a.output = item + g * a.out_channels * to.c;
      a.weights = weights + g * a.out_channels * group_in * taps;
      a.bias = bias ? bias + g * a.out_channels : nullptr;
      conv_f32(a, scratch);
    }
  }
  kelp_scratch_free(scratch, area);
  return activate_output<float>(net, layer, out, p.activation);
}

uint32_t create(kelp_net* net, kelp_ref op, kelp_ref, kelp_ref env) {
  auto* self = object_at<convolution_op>(net, op);
  if (self->scratch_offset) {
    self->scratch_offset += object_at<kelp_cpu_env>(net, env)->work_offset;
  }
  return kelp_ok;
}

uint32_t run(kelp_net* net, kelp_ref op, kelp_ref ref) {
  const auto* layer = object_at<kelp_layer>(net, ref);
  const kelp_tensor* in = tensor_at(net, layer->inputs, 0);
  const kelp_tensor* out = tensor_at(net, layer->outputs, 0);
  if (!in || !out) return kelp_bad_argument;
  if (!in->ptr || !out->ptr) return kelp_not_ready;
  if (in->dtype != out->dtype) return kelp_unsupported;
  const convolution_layer p(shape_rule_context(net, ref));
  if (const uint32_t status = check(p, *in, *out)) return status;
  if (in->dtype != kelp_f32) return kelp_unsupported;
  return run_f32(net, *object_at<convolution_op>(net, op), *layer, p, *in, *out);
}

}  // namespace

const kelp_op_type cpu_convolution = {
    .object_size = sizeof(convolution_op),
    .create = create,
    .run = run,
};
