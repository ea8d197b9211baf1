// Shape rules of the kinds that slide a kernel or multiply matrices.
#include "nn/core/shape_rules.h"

namespace {

// A kernel along one axis, and the layer's pads there.
struct kernel_axis {
  i32 kernel, stride, dilation;
  int32_t &first_pad, &second_pad;

  i32 reach() const { return effective_kernel(kernel, dilation); }
  i32 pads() const { return i32(first_pad) + second_pad; }
  i32 convolved(i32 extent) const { return (extent + pads() - reach()) / stride + 1; }

  // Brings the stored pads in line with the pad mode.
  void update_pads(int32_t mode, i32 extent) const {
    if (mode != kelp_same_size && mode != kelp_no_pads) return;
    const pad_pair pads =
        mode == kelp_same_size ? same_size_pads(extent, reach(), stride) : pad_pair{0, 0};
    first_pad = pads.first.v;
    second_pad = pads.second.v;
  }
};

bool is_pad_mode(int32_t mode) { return mode >= kelp_explicit_pads && mode <= kelp_explicit_too; }

template <typename Params>
kernel_axis rows_of(Params& p) {
  return {p.kernel_h, p.stride_h, p.dilation_h, p.pad_top, p.pad_bottom};
}
template <typename Params>
kernel_axis columns_of(Params& p) {
  return {p.kernel_w, p.stride_w, p.dilation_w, p.pad_left, p.pad_right};
}

}  // namespace

uint32_t infer_convolution(shape_rule_context& s) {
  const shape in = s.in();
  auto& p = s.params<kelp_conv_params>().window;
  // Weights that come as an input say themselves how many channels they make.
  if (s.input_count() > 1 && s.const_count() == 0) p.num_output = s.in(1).n.v;
  if (!is_pad_mode(p.pad_mode)) return kelp_bad_argument;
  const kernel_axis rows = rows_of(p), columns = columns_of(p);
  rows.update_pads(p.pad_mode, in.h);
  columns.update_pads(p.pad_mode, in.w);
  return s.set4(in.n, p.num_output, rows.convolved(in.h), columns.convolved(in.w));
}

uint32_t infer_deconvolution(shape_rule_context& s) {
  const shape in = s.in();
  auto& p = s.params<kelp_deconv_params>();
  auto& window = p.window;
  if (!is_pad_mode(window.pad_mode)) return kelp_bad_argument;
  const kernel_axis rows = rows_of(window), columns = columns_of(window);
  rows.update_pads(window.pad_mode, in.h);
  columns.update_pads(window.pad_mode, in.w);
  const auto spread = [](const kernel_axis& axis, i32 extent, int extension) {
    return (extent - 1) * axis.stride + axis.reach() - axis.pads() + extension;
  };
  return s.set4(in.n, window.num_output, spread(rows, in.h, p.output_padding_h + p.output_extra_h),
                spread(columns, in.w, p.output_padding_w + p.output_extra_w));
}

uint32_t infer_conv3d(shape_rule_context& s) {
  const shape in = s.in();
  auto& p = s.params<kelp_conv3d_params>();
  if (!is_pad_mode(p.pad_mode)) return kelp_bad_argument;
  const kernel_axis depth = {p.kernel_d, p.stride_d, p.dilation_d, p.pad_front, p.pad_back};
  const kernel_axis rows = rows_of(p), columns = columns_of(p);
  rows.update_pads(p.pad_mode, in.h);
  columns.update_pads(p.pad_mode, in.w);
  depth.update_pads(p.pad_mode, in.d);
  return s.set(
      {in.n, p.num_output, rows.convolved(in.h), columns.convolved(in.w), depth.convolved(in.d)});
}

uint32_t infer_innerproduct(shape_rule_context& s) {
  const shape in = s.in();
  const auto& p = s.params<kelp_innerproduct_params>();
  if (in.w == p.row_length) return s.set4(in.n, in.c, in.h, p.num_output);
  if (in.w == 1 && in.h == p.row_length && in.c != 1) return kelp_bad_argument;
  return s.set4(in.n, p.output_c, p.output_h, p.output_w);
}

uint32_t infer_matmul(shape_rule_context& s) {
  const shape a = s.in(0);
  const shape b = s.in(s.input_count() - 1);
  const auto& p = s.params<kelp_matmul_params>();
  if (p.mode == 2) {
    return a.h == 1 && a.w == 1 ? s.set4(a.n, 1, 1, p.output_size)
                                : s.set4(a.n, a.c, a.h, p.output_size);
  }
  if (p.mode == 1) return s.set4(a.n, a.c, p.output_size, a.w);
  if (p.mode != 0) return kelp_bad_argument;
  if (a.w == 1 && b.w == 1 && a.h == b.c) return s.set4(a.n, 1, a.c, b.h);
  return a.w == b.h ? s.set4(a.n, a.c, a.h, b.w) : uint32_t{kelp_bad_argument};
}

uint32_t infer_unfold(shape_rule_context& s) {
  const shape in = s.in();
  auto& p = s.params<kelp_unfold_params>();
  const i32 oh = rows_of(p).convolved(in.h), ow = columns_of(p).convolved(in.w);
  const i32 window = in.c * p.kernel_h * p.kernel_w;
  if (p.keeps_planes != 0) return s.set4(in.n, window, oh, ow);
  if (p.items_in_channels == 0) return s.set4(in.n, window, oh * ow, 1);
  return s.set4(1, in.n, window, oh * ow);
}
