// Transposed convolutions.
#include <cstdlib>

#include "nn/opencl/ops/operators.h"
#include "nn/opencl/ops/window.h"

namespace {

struct deconvolution : ocl_deconvolution_record {
  struct takes_no_depth;

  auto kernels() { return std::array{&padding.kernel, &main, &crop}; }

  // Some kernels leave out the rows and columns that would be cropped.
  ocl_kernel_name main_kernel_name(const kelp_window_params& w) const {
    const auto name = [&](const char* format) {
      return ocl_kernel_name(format, w.kernel_h, w.kernel_w, w.stride_h, w.stride_w, w.dilation_h,
                             w.dilation_w);
    };
    const auto is = [&](int32_t kernel) {
      return w.kernel_h == kernel && w.kernel_w == kernel && w.stride_h == 2 && w.stride_w == 2 &&
             w.dilation_h == 1 && w.dilation_w == 1;
    };
    const auto& [top, left, bottom, right] = output_pads;
    if (w.group >= 2) return name("group_deconv_k%dx%d_s%dx%d_d%dx%d");
    if (!is_cropped && is(4) && top == 1 && left == 1 && bottom == 1 && right == 1) {
      return name("deconv_k%dx%d_s%dx%d_d%dx%d_p1x1x1x1");
    }
    if (!is_cropped && is(3) && top == 1 && left == 1) {
      return name("deconv_k%dx%d_s%dx%d_d%dx%d_p1x1");
    }
    return name("deconv_k%dx%d_s%dx%d_d%dx%d");
  }

  uint32_t create(ocl_call& call) {
    if (padding.used) {
      if (const uint32_t status = call.find_kernel(&padding.kernel, "padding_constant")) {
        return status;
      }
    }
    const ocl_kernel_name name = main_kernel_name(call.params<kelp_deconv_params>().window);
    if (const uint32_t status = call.find_kernel(&main, name)) return status;
    if (!is_cropped) return kelp_ok;
    const auto& [top, left, bottom, right] = output_pads;
    const bool enlarges = std::max({top, left, bottom, right}) <= 0;
    return call.find_kernel(&crop, enlarges ? "padding_constant" : "padding_remove");
  }

  uint32_t prepare(ocl_call& call) {
    const auto& p = call.params<kelp_deconv_params>();
    const kelp_window_params& w = p.window;
    const kelp_tensor& out = call.output();
    kelp_tensor source = call.input(), target = out;
    if (!weights_suit(call.constant().dims, w, source.dims, out.dims)) return kelp_bad_argument;
    if (padding.used) {
      if (const uint32_t status = prepare_padding(call, &padding.kernel, padding.tensor, input_pads,
                                                  w.pad_value.number, &source)) {
        return status;
      }
    }
    if (is_cropped) {
      target = whole.record.get();
      target.dims.w = output_pads.left + out.dims.w + output_pads.right;
      target.dims.h = output_pads.top + out.dims.h + output_pads.bottom;
      target.align[0] = round_up4(target.dims.w);
      target.align[1] = round_up4(target.dims.h);
      if (const uint32_t status = bind_own_tensor(call.net, whole.buffer, &target)) return status;
    }
    const uint32_t status = prepare_window_kernel(
        &main, source, target,
        {call.constant(0), call.channel_constant(1), call.channel_constant(2)}, activation, w.group,
        out.dims.n);
    if (status || !is_cropped) return status;
    return prepare_border(&crop, target, out, w.pad_value.number,
                          std::abs(w.pad_left - p.output_padding_w),
                          std::abs(w.pad_top - p.output_padding_h));
  }
};

}  // namespace

const kelp_op_type ocl_deconv = operator_type<deconvolution>();
