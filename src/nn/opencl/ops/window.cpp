/*
 * Sets up the kernels that window layers run: names the padding kernels, sizes and binds a padded
 * copy of the input, and hands over tensors, sizes and pitches as arguments. The padding functions
 * work out the copy's extents, have enlarge bind it, and pass it to the border functions as the
 * target. The caller gets the copy back through source, and gives that to its next kernel in place
 * of the input. Nothing here launches a kernel.
 */
#include "nn/opencl/ops/window.h"

ocl_kernel_name padding_kernel_name(const char* kernels, int32_t border) {
  constexpr const char* borders[] = {"constant", "reflect", "symmetric", "replicate"};
  // The number may come straight from a layer's parameters, so it is checked before it indexes the
  // table. With "padding", 1 gives padding_reflect and 4 gives the empty name.
  if (border < 0 || border > 3) return ocl_kernel_name("%s", "");
  return ocl_kernel_name("%s_%s", kernels, borders[border]);
}

namespace {

// Sets the extents of a padded copy, and binds its memory.
uint32_t enlarge(const ocl_call& call, const ocl_own_tensor& own, int64_t w, int64_t h,
                 kelp_tensor* copy) {
  // INT32_MAX - 3 is itself a multiple of 4, so no extent that passes can leave 32 bits when it is
  // rounded up below. The extents arrive as 64-bit sums for the same reason: three int32_t values
  // may add up to more than one of them holds.
  if (w < 1 || h < 1 || std::max(w, h) > INT32_MAX - 3) return kelp_bad_argument;
  copy->dims.w = static_cast<int32_t>(w);
  copy->dims.h = static_cast<int32_t>(h);
  copy->align[0] = round_up4(copy->dims.w);
  copy->align[1] = round_up4(copy->dims.h);
  return bind_own_tensor(call.net, own.buffer, copy);
}

}  // namespace

uint32_t prepare_border(kernel_handle* kernel, const kelp_tensor& from, const kelp_tensor& to,
                        float fill, int32_t left, int32_t top) {
  const ocl_pitch source = pitch_of(from), target = pitch_of(to);
  return ocl_arguments(kernel)
      .tensor(from)
      .tensor(to)
      .value(fill)
      .shape<8>(
          {from.dims.w, from.dims.h, source.row, source.plane, target.row, target.plane, left, top})
      .cover(to.dims);
}

// Passes all six pads, where the flat form makes do with left and top. The shape is a bare row of
// numbers, so the kernel can tell them apart by position alone.
uint32_t prepare_border3d(kernel_handle* kernel, const kelp_tensor& from, const kelp_tensor& to,
                          float fill, const ocl_pads& pads, int32_t front, int32_t back) {
  const kelp_dims& d = from.dims;
  const ocl_pitch source = pitch_of(from), target = pitch_of(to);
  return ocl_arguments(kernel)
      .tensor(from)
      .tensor(to)
      .value(fill)
      .shape<16>({d.w, d.h, d.d, source.row, source.plane, to.dims.d, target.row, target.plane,
                  pads.left, pads.right, pads.top, pads.bottom, front, back})
      .cover(to.dims);
}

uint32_t prepare_padding(ocl_call& call, kernel_handle* kernel, const ocl_own_tensor& own,
                         const ocl_pads& pads, float fill, kelp_tensor* source) {
  const kelp_tensor& in = call.input();
  // The record gives what was planned for the copy, such as its type; n, c and d follow the input
  // at hand, and enlarge sets w and h.
  kelp_tensor copy = own.record.get();
  copy.dims = in.dims;
  if (const uint32_t status = enlarge(call, own, int64_t{pads.left} + in.dims.w + pads.right,
                                      int64_t{pads.top} + in.dims.h + pads.bottom, &copy)) {
    // source is still what the caller put there, since it changes only once the copy has its
    // memory.
    return status;
  }
  *source = copy;
  return prepare_border(kernel, in, copy, fill, pads.left, pads.top);
}

uint32_t prepare_padding3d(ocl_call& call, kernel_handle* kernel, const ocl_own_tensor& own,
                           const ocl_pads& pads, int32_t front, int32_t back, float fill,
                           kelp_tensor* source) {
  const kelp_tensor& in = call.input();
  kelp_tensor copy = own.record.get();
  copy.dims = in.dims;
  // The pads of the depth lengthen d; enlarge deals with width and height alone.
  copy.dims.d = front + in.dims.d + back;
  if (const uint32_t status = enlarge(call, own, int64_t{pads.left} + in.dims.w + pads.right,
                                      int64_t{pads.top} + in.dims.h + pads.bottom, &copy)) {
    return status;
  }
  *source = copy;
  return prepare_border3d(kernel, in, copy, fill, pads, front, back);
}

// Fills all 16 places of the shape, so another number needs a value of its own or a larger shape.
uint32_t prepare_window_kernel(kernel_handle* kernel, const kelp_tensor& source,
                               const kelp_tensor& target, const ocl_weights& weights,
                               const ocl_activation& activation, int32_t group, int32_t batch) {
  const kelp_dims &in = source.dims, &out = target.dims;
  const ocl_pitch from = pitch_of(source), to = pitch_of(target);
  const ocl_pitch weight = memory_pitch(weights.weights);
  return ocl_arguments(kernel)
      .tensor(source)
      .tensor(target)
      .tensor(weights.weights)
      .buffer(weights.bias)
      .buffer(weights.slope)
      .value(activation.limit)
      .shape<16>({in.w, in.h, in.c, from.row, from.plane, out.w, out.h, out.c, to.row, to.plane,
                  weight.row, weight.plane, memory_pitch(weights.bias).plane,
                  memory_pitch(weights.slope).plane, group, int32_t(activation.active)})
      .cover(out.w, out.h, out.d, out.c, batch);
}
