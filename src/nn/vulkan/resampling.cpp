// Operators that read between the elements, and conversions of colours.
#include "nn/core/arena.h"
#include "nn/core/image_layouts.h"
#include "nn/vulkan/operators.h"

namespace {

float ratio(int32_t from, int32_t to, bool aligns_corners) {
  if (!aligns_corners) return static_cast<float>(from) / static_cast<float>(to);
  return to > 1 ? static_cast<float>(from - 1) / static_cast<float>(to - 1) : 0;
}

uint32_t resize_bilinear(vk_call& call, bool is_quantised) {
  const auto& p = call.params<kelp_resize_bilinear_params>();
  const kelp_tensor &in = call.in(), &out = call.out();
  const kelp_dims &from = in.dims, &to = out.dims;
  if (call.input_count() != 1 || from.c != to.c || from.n != to.n) return kelp_unsupported;
  const auto volume = [](const kelp_dims& d) { return vk_words{d.w, d.h, d.d, d.c, d.h * d.w}; };
  const bool aligns = p.align_corners != 0;
  vk_words push = volume(from) + volume(to) +
                  vk_words{ratio(from.w, to.w, aligns), ratio(from.h, to.h, aligns),
                           ratio(from.d, to.d, aligns)};
  if (is_quantised) push = push + codes(in, out);
  return call.pass({.place = {.handle = 8, .local = 16},
                    .name = is_quantised ? "resizeBilinear_quant" : "resizeBilinear",
                    .bindings = {call.reads(in), call.writes(out)},
                    .spec = {int32_t{p.half_pixel != 0}},
                    .push = push + vk_words{to.n},
                    .global = cells(out),
                    .wanted = half_depth(out)});
}

}  // namespace

uint32_t vk_resizeBilinear(vk_call& call) { return resize_bilinear(call, false); }
uint32_t vk_resizeBilinear_quant(vk_call& call) { return resize_bilinear(call, true); }

namespace {

// Where one column or row of the result reads, as `count` entries.
void fill_resize_table(int32_t from, int32_t count, bool aligns_corners, bool half_pixel,
                       vk_resize_entry* entries) {
  const int32_t ends = aligns_corners && count > 1 ? 1 : 0;
  const float scale = static_cast<float>(from - ends) / static_cast<float>(count - ends);
  for (int32_t i = 0; i < count; ++i) {
    const float place =
        half_pixel ? scale * (static_cast<float>(i) + 0.5f) - 0.5f : scale * static_cast<float>(i);
    const int32_t floor = static_cast<int32_t>(place) - (place < 0);
    entries[i] = {std::max(floor, 0), std::min(floor + 1, from - 1),
                  place - static_cast<float>(floor)};
  }
}

}  // namespace

uint32_t vk_make_resize_table(kelp_net* net, kelp_ref op, kelp_ref layer) {
  vk_call call(net, op, layer, vk_phase::plan);
  const auto& p = call.params<kelp_resize_bilinear_params>();
  const kelp_dims &from = call.in().dims, &to = call.out().dims;
  if (call.status() || to.w < 1 || to.h < 1) return kelp_bad_argument;
  const auto bytes = static_cast<uint32_t>((to.w + to.h) * sizeof(vk_resize_entry));
  const uint32_t offset = kelp_pool_alloc(net, offsetof(kelp_net, const_pool), bytes);
  if (!offset) return kelp_no_memory;
  auto* entries = reinterpret_cast<vk_resize_entry*>(net->const_base + offset);
  const bool aligns = p.align_corners != 0, half = p.half_pixel != 0;
  fill_resize_table(from.w, to.w, aligns, half, entries);
  fill_resize_table(from.h, to.h, aligns, half, entries + to.w);
  call.set_field(4, offset);
  return kelp_ok;
}

uint32_t vk_resize_nearest_neighbor(vk_call& call) {
  const auto& p = call.params<kelp_resize_nearest_params>();
  const kelp_tensor &in = call.in(), &out = call.out();
  const auto shape = [](const kelp_dims& d) { return vk_words{d.w, d.h, quads(d.c), d.h * d.w}; };
  const bool aligns = p.mode == 1;
  return call.pass({.name = "resize_nearest_neighbor",
                    .bindings = {call.reads(in), call.writes(out)},
                    .push = shape(in.dims) + shape(out.dims) +
                            vk_words{p.mode, ratio(in.dims.w, out.dims.w, aligns),
                                     ratio(in.dims.h, out.dims.h, aligns), planes(out)},
                    .global = cells(out)});
}

uint32_t vk_gridsample(vk_call& call) {
  const auto& p = call.params<kelp_gridsample_params>();
  const kelp_tensor &in = call.in(), &out = call.out();
  const kelp_tensor& grid = call.constant(0);
  if (call.input_count() != 1 || grid.dtype != kelp_f32 || grid.dims.w != 2 || in.dims.d != 1) {
    return kelp_unsupported;
  }
  return call.pass(
      {.name = "gridsample",
       .bindings = {call.reads(in), call.writes(out), call.staged(0)},
       .spec = {p.outside, p.align_corners, p.method},
       .push = extents(in) + extents(out) + vk_words{planes(out), in.dims.c} + codes(in, out),
       .global = cells(out)});
}

namespace {

int32_t is_bgr(const vk_call& call) {
  return call.params<kelp_picture_params>().channel_order == 1;
}

enum picture_form : int32_t { pairs_vu = 0, pairs_uv = 1, planes_u_v = 2 };

// Each invocation converts a block of 2 x 2 pixels. `spec` and `more` are the operator's
// own; the shader reads the common ints behind them.
uint32_t convert(vk_call& call, const char* name, bool to_rgb, int32_t form,
                 vk_list<vk_word, kelp_vk_max_spec> spec, const vk_words& more) {
  const kelp_tensor &in = call.in(), &out = call.out();
  const kelp_dims &i = in.dims, &o = out.dims;
  if (call.input_count() != 1) return kelp_unsupported;  // planes as inputs of their own
  if (i.w != o.w || i.h != o.h || i.n != o.n || i.c != (to_rgb ? 2 : 3) ||
      o.c != (to_rgb ? 3 : 2)) {
    return kelp_bad_argument;
  }
  while (spec.size() < 2) spec += 0;
  vk_words push = extents(out) + more;
  while (push.size() < 5) push += 0;
  return call.pass(
      {.name = name,
       .bindings = {call.reads(in), call.writes(out)},
       .spec = spec + vk_list<vk_word, kelp_vk_max_spec>{int32_t{to_rgb}, form, is_bgr(call)},
       .push = push + vk_words{o.n},
       .global = {static_cast<uint32_t>(o.w + 1) / 2, static_cast<uint32_t>(o.h + 1) / 2,
                  cells(out)[2]},
       .wanted = {32, 32, 32}});
}

uint32_t nv21_to_rgb(vk_call& call, const char* name) {
  const int32_t u_first = call.in().layout == picture_y_uv;
  return convert(call, name, true, u_first ? pairs_uv : pairs_vu, {u_first, is_bgr(call)}, {});
}
uint32_t rgb_to_nv21(vk_call& call, const char* name) {
  const int32_t u_first = call.out().layout == picture_y_uv;
  return convert(call, name, false, u_first ? pairs_uv : pairs_vu, {}, {is_bgr(call), u_first});
}

}  // namespace

uint32_t vk_nv21_to_rgb(vk_call& call) { return nv21_to_rgb(call, "nv21_to_rgb"); }
uint32_t vk_nv21_to_rgb_quant(vk_call& call) { return nv21_to_rgb(call, "nv21_to_rgb_quant"); }
uint32_t vk_rgb_to_nv21(vk_call& call) { return rgb_to_nv21(call, "rgb_to_nv21"); }
uint32_t vk_rgb_to_nv21_quant(vk_call& call) { return rgb_to_nv21(call, "rgb_to_nv21_quant"); }
uint32_t vk_I420_to_rgb(vk_call& call) {
  return convert(call, "I420_to_rgb", true, planes_u_v, {is_bgr(call)}, {});
}
uint32_t vk_rgb_to_I420(vk_call& call) {
  return convert(call, "rgb_to_I420", false, planes_u_v, {}, {is_bgr(call)});
}
