// Shape rules of the pooling kinds.
#include "nn/core/pooling_pads.h"
#include "nn/core/shape_rules.h"

namespace {

// The words that describe the window along one axis.
struct axis_words {
  int kernel, stride, first_pad, second_pad;
};

// Output extents along `count` axes, by the pad mode in word 8.
uint32_t pool_axes(shape_rule_context& s, const axis_words* axes, const i32* in, i32* out,
                   int count, bool round_up) {
  const i32 mode = s.w(8);
  const auto reach = [&](int i) {  // how far the window can move
    return s.w(axes[i].first_pad) + in[i] + s.w(axes[i].second_pad) - s.w(axes[i].kernel);
  };
  if (mode >= 2 && mode <= 4) {
    for (int i = 0; i < count; ++i) {
      const i32 stride = s.w(axes[i].stride);
      out[i] = (reach(i) + (round_up ? stride - 1 : i32(0))) / stride + 1;
    }
    return kelp_ok;
  }
  if (mode == 0) {
    bool padded = false;
    for (int i = 0; i < count; ++i) {
      padded |= s.w(axes[i].first_pad) != 0 || s.w(axes[i].second_pad) != 0;
    }
    for (int i = 0; i < count; ++i) {
      const i32 stride = s.w(axes[i].stride);
      const i32 steps = (reach(i) + stride - 1) / stride;
      // No window may start inside the second pad.
      const bool clip = padded && steps * stride >= s.w(axes[i].first_pad) + in[i];
      out[i] = clip ? steps : steps + 1;
    }
    return kelp_ok;
  }
  const i32 sub_mode = s.w(9);
  if (sub_mode < 0 || sub_mode > 3) return kelp_bad_argument;
  for (int i = 0; i < count; ++i) {
    if (sub_mode == 1 || sub_mode == 2) {
      const pad_pair pads = sub_mode == 1
                                ? same_size_pads(in[i], s.w(axes[i].kernel), s.w(axes[i].stride))
                                : pad_pair{0, 0};
      s.set_w(axes[i].first_pad, pads.first);
      s.set_w(axes[i].second_pad, pads.second);
    }
    out[i] = reach(i) / s.w(axes[i].stride) + 1;
  }
  return kelp_ok;
}

}  // namespace

uint32_t infer_pooling(shape_rule_context& s) {
  constexpr axis_words axes[] = {{12, 14, 16, 18}, {13, 15, 17, 19}};
  const shape in = s.in();
  if (s.w(20) != 0) {
    s.set_w(12, in.h);
    s.set_w(13, in.w);
  }
  const i32 extents[] = {in.h, in.w};
  i32 out[2];
  if (const uint32_t status = pool_axes(s, axes, extents, out, 2, s.w(22) != 0)) return status;
  s.set4(in.n, in.c, out[0], out[1]);
  if (s.output_count() > 1) s.set(s.out(0), 1);
  return kelp_ok;
}

uint32_t infer_pooling3d(shape_rule_context& s) {
  constexpr axis_words axes[] = {{12, 15, 18, 23}, {13, 16, 19, 21}, {14, 17, 20, 22}};
  const shape in = s.in();
  const i32 extents[] = {in.d, in.h, in.w};
  if (s.w(24) != 0) {
    for (int i = 0; i < 3; ++i) s.set_w(12 + i, extents[i]);
  }
  i32 out[3];
  if (const uint32_t status = pool_axes(s, axes, extents, out, 3, s.w(26) != 0)) return status;
  s.set({in.n, in.c, out[1], out[2], out[0]});
  if (s.output_count() > 1) s.set(s.out(0), 1);
  return kelp_ok;
}

void kelp_pooling_pads(kelp_net* net, kelp_ref layer, kelp_pads* pads, kelp_pads* extra) {
  const shape_rule_context s(net, layer);
  const kelp_pads stored = {s.w(17).v, s.w(19).v, s.w(16).v, s.w(18).v};
  const i32 mode = s.w(8);
  if (mode == 1 || (mode >= 2 && s.w(23) != 0)) {
    *pads = stored;
    *extra = {};
    return;
  }
  const shape in = s.in(), out = s.out();
  *extra = stored;
  *pads = stored;
  pads->right = ((out.w - 1) * s.w(15) - in.w - stored.left + s.w(13)).v;
  pads->bottom = ((out.h - 1) * s.w(14) - in.h - stored.top + s.w(12)).v;
}
