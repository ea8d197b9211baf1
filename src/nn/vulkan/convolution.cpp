// Convolutions in two dimensions.
#include "nn/vulkan/operators.h"

namespace {

constexpr uint32_t vendor_nvidia = 0x10DE;
constexpr int32_t own_slopes = 3;  // the activation that has some for each channel

struct window {
  explicit window(const vk_call& call)
      : pad_type(call.word(3)),
        groups(call.word(4)),
        kernel_h(call.word(6)),
        kernel_w(call.word(7)),
        stride_h(call.word(8)),
        stride_w(call.word(9)),
        dilation_h(call.word(10)),
        dilation_w(call.word(11)),
        top(call.word(12)),
        left(call.word(13)),
        bottom(call.word(14)),
        right(call.word(15)),
        has_bias(call.word(16)),
        activation(call.word(26)) {}

  bool is_padded() const { return top || left || bottom || right; }
  bool is(int32_t kernel, int32_t stride) const {
    return kernel_h == kernel && kernel_w == kernel && stride_h == stride && stride_w == stride &&
           dilation_h == 1 && dilation_w == 1;
  }
  // As shaders get it.
  vk_words words() const {
    return {kernel_w, kernel_h, dilation_w, dilation_h, stride_w, stride_h, left, top, has_bias};
  }
  vk_list<vk_word, kelp_vk_max_spec> spec() const {
    return {kernel_w, kernel_h, dilation_w, dilation_h, stride_w, stride_h, left, top, has_bias};
  }

  int32_t pad_type, groups;
  int32_t kernel_h, kernel_w, stride_h, stride_w, dilation_h, dilation_w;
  int32_t top, left, bottom, right;
  int32_t has_bias, activation;
};

// The input with its border around it.
kelp_dims padded_dims(const kelp_tensor& in, const window& w) {
  return {in.dims.n, in.dims.c, in.dims.h + w.top + w.bottom, in.dims.w + w.left + w.right,
          in.dims.d};
}

vk_words shape(const kelp_dims& d) { return {d.w, d.h, quads(d.c), d.h * d.w}; }
vk_words ranked_shape(const kelp_dims& d) { return vk_words{3} + shape(d); }

bool is_served(const vk_call& call, const kelp_tensor& in, const window& w) {
  return call.input_count() == 1 && in.dims.d == 1 && w.kernel_h > 0 && w.kernel_w > 0 &&
         w.stride_h > 0 && w.stride_w > 0 && (w.groups < 2 || (in.dims.c % w.groups == 0));
}

// Images that are larger than the tensor hold what an earlier one left.
uint32_t clear_border(vk_call& call, const kelp_tensor& in, const window& w) {
  const kelp_vk_binding image = call.writes(in);
  const auto clear = [&](const vk_place& place, int32_t x, int32_t y, int32_t width, int32_t height,
                         bool is_needed) {
    return call.pass({.place = place,
                      .name = "clear",
                      .bindings = {image, image},
                      .spec = {0},
                      .push = {x, y, width, height, planes(in), 0},
                      .global = {static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                 static_cast<uint32_t>(planes(in))},
                      .records = is_needed});
  };
  const int32_t width = in.dims.w, height = in.dims.h;
  const bool planned = call.is(vk_phase::plan);
  const auto allocated_w = planned ? 0 : static_cast<int32_t>(image.tensor->width);
  const auto allocated_h = planned ? 0 : static_cast<int32_t>(image.tensor->height);
  // Only what lies inside the image can be cleared.
  const int32_t columns = std::min(w.right, allocated_w - width);
  const int32_t rows = std::min(w.bottom, allocated_h - height);
  const uint32_t status = clear({.handle = 60, .local = 80, .global = 68, .preset = 92}, width, 0,
                                w.right, height, columns > 0);
  return status ? status
                : clear({.handle = 96, .local = 116, .global = 104, .preset = 128}, 0, height,
                        width + w.right, w.bottom, rows > 0);
}

}  // namespace

uint32_t vk_convolution(vk_call& call) {
  const kelp_tensor &in = call.in(), &out = call.out();
  const window w(call);
  if (!is_served(call, in, w) || call.field<uint32_t>(8)) return kelp_unsupported;
  const bool images = call.uses_images();
  // Shaders for images test the border themselves where it is constant.
  const bool copies = w.is_padded() && (!images || w.pad_type != 0);
  const kelp_dims dims = copies ? padded_dims(in, w) : in.dims;
  kelp_vk_binding source = call.reads(in);
  if (w.is_padded()) {
    call.set_field(4, uint32_t{1});
    const kelp_vk_binding padded =
        call.scratch(28, kelp_vk_access::write, padded_dims(in, w), in.dtype);
    uint32_t status;
    if (copies) {
      status = call.pass({.place = {.handle = 20, .local = 44, .global = 32, .preset = 56},
                          .name = "padding",
                          .bindings = {source, padded},
                          .spec = {w.pad_type, call.real(2)},
                          .push = ranked_shape(in.dims) + ranked_shape(dims) +
                                  vk_words{in.dims.n, w.left, w.top, in.dims.c},
                          .global = {static_cast<uint32_t>(dims.w), static_cast<uint32_t>(dims.h),
                                     static_cast<uint32_t>(planes(in))}});
      source = {padded.tensor, kelp_vk_access::read};
    } else {
      status = clear_border(call, in, w);
    }
    if (status) return status;
  }

  window seen = w;  // a border that was copied isn't subtracted again
  if (images && copies) seen.left = seen.top = 0;
  const bool is_grouped = w.groups >= 2;
  const kelp_vk_binding weights = call.weights(0, w.groups);
  if (images && weights.tensor && weights.tensor->dimensions != 3) return kelp_unsupported;
  const kelp_vk_binding bias = call.vector(1);
  const kelp_vk_binding slopes =
      w.activation == own_slopes ? call.vector(call.constant_count() - 1) : bias;
  const vk_words push = ranked_shape(dims) + ranked_shape(out.dims) + vk_words{out.dims.n};
  constexpr vk_place place = {.handle = 132, .local = 152, .global = 140, .preset = 168};
  if (is_grouped) {
    return call.pass(
        {.place = place,
         .name = "convolutiondepthwise_group",
         .bindings = {source, call.writes(out), weights, bias, slopes},
         .spec = seen.spec() + vk_list<vk_word, kelp_vk_max_spec>{quads(w.groups), w.activation},
         .push = push + vk_words{in.dims.c, out.dims.c, w.groups},
         .global = cells(out),
         .wanted = {32, 32, static_cast<uint32_t>(out.dims.c + 15) / 16}});
  }
  const bool is_wide = !call.is(vk_phase::plan) && w.is(3, 1) && out.dims.w > 64 &&
                       kelp_vk_environment().device.vendor_id == vendor_nvidia;
  const uint32_t columns = is_wide ? 8 : 4;
  return call.pass(
      {.place = place,
       .name = is_wide ? "convolution_w8h1_push" : "convolution_w4h1_push",
       .bindings = {source, call.writes(out), weights, bias, slopes},
       .spec = seen.spec() + vk_list<vk_word, kelp_vk_max_spec>{w.activation, w.pad_type, columns},
       .push = push + seen.words() + vk_words{w.activation},
       .global = {(static_cast<uint32_t>(out.dims.w) + columns - 1) / columns, cells(out)[1],
                  cells(out)[2]}});
}
