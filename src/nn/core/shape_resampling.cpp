// Shape rules of the kinds that resample, crop or convert camera pictures.
#include <algorithm>

#include "nn/core/image_layouts.h"
#include "nn/core/shape_rules.h"

namespace {

// Truncated quotient of an extent and a stored ratio.
i32 scaled(i32 extent, float ratio) { return i32::from(extent.to_float() / ratio); }

}  // namespace

uint32_t infer_upsample(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, in.c, in.h * s.w(9), in.w * s.w(9));
}

uint32_t infer_kind56(shape_rule_context& s) {
  const shape in = s.in();
  return s.set({in.n, in.c, in.h * s.w(10), in.w * s.w(9), in.d * s.w(8)});
}

uint32_t infer_resize_bilinear(shape_rule_context& s) {
  // The parameters are packed to single bytes.
  const i32 height = s.load<int32_t>(40), width = s.load<int32_t>(44);
  const i32 depth = s.load<int32_t>(61);
  const shape in = s.in();
  if (s.input_count() == 2) {
    const shape like = s.in(1);
    return s.set({like.n, like.c, like.h, like.w, depth});
  }
  if (height != 0 || width != 0) {
    return s.set({in.n, in.c, height, width, depth == 0 ? i32(1) : depth});
  }
  const auto by_ratio = [](i32 extent, float ratio, i32 otherwise) {
    return ratio == 0 ? otherwise : scaled(extent, ratio);
  };
  return s.set({in.n, in.c, by_ratio(in.h, s.load<float>(49), 0),
                by_ratio(in.w, s.load<float>(53), 0), by_ratio(in.d, s.load<float>(57), 1)});
}

uint32_t infer_resize_nearest(shape_rule_context& s) {
  const shape in = s.in();
  i32 height = s.w(10), width = s.w(11);
  if (height == 0 && width == 0) {
    // The ratios are overwritten below. What they were as stored moves to the
    // scales, where the next inference finds it.
    if (s.f(14) == 0 && s.f(15) == 0) {
      s.set_f(14, s.f(12));
      s.set_f(15, s.f(13));
    }
    if (s.f(14) == 0 || s.f(15) == 0) return kelp_bad_argument;
    height = scaled(in.h, s.f(14));
    width = scaled(in.w, s.f(15));
  }
  s.set4(in.n, in.c, height, width);
  const i32 ends = s.w(8) == 1 ? 1 : 0;  // mode 1 aligns the corners
  if (s.w(8) == 0 || s.w(8) == 1) {
    s.set_f(12, (in.h - ends).to_float() / (height - ends).to_float());
    s.set_f(13, (in.w - ends).to_float() / (width - ends).to_float());
  }
  return kelp_ok;
}

uint32_t infer_kind45(shape_rule_context& s) {
  const shape in = s.in();
  // The first computed size stays.
  if (s.w(12) < 1 || s.w(13) <= 0) {
    s.set_w(12, s.w(8) * in.h - s.w(10));
    s.set_w(13, s.w(9) * in.w - s.w(11));
  }
  return s.set4(in.n, in.c, s.w(12), s.w(13));
}

uint32_t infer_gridsample(shape_rule_context& s) {
  const shape in = s.in();
  if (s.input_count() == 1 && s.const_count() == 0) return kelp_ok;
  const shape grid = s.input_count() == 2 ? s.in(1) : s.constant();
  if (grid.w == 2) return s.set4(in.n, in.c, grid.c, grid.h);
  if (grid.w == 3) return s.set({in.n, in.c, grid.d, grid.h, grid.c});
  return kelp_bad_argument;
}

uint32_t infer_crop(shape_rule_context& s) {
  const shape in = s.in();
  i32 channels = in.c;
  if (s.input_count() > 1) {
    const bool planes = s.input_count() == 2 ? planes_are(s, {plane_y, plane_uv})
                                             : planes_are(s, {plane_y, plane_u, plane_v}) ||
                                                   planes_are(s, {plane_y, plane_v, plane_u});
    if (!planes) return kelp_bad_argument;
    for (uint32_t i = 1; i < s.input_count(); ++i) channels += s.in(i).c;
  }
  return s.set4(in.n, channels, std::min(s.w(10), in.h), std::min(s.w(11), in.w));
}

uint32_t infer_nv21_to_rgb(shape_rule_context& s) {
  if (!accepts_planes(s, plane_set::y_uv)) return kelp_bad_argument;
  const shape in = s.in();
  // A packed one-channel picture counts its chroma rows in its height.
  const bool counts_chroma = s.input_count() == 1 && in.c == 1;
  return s.set4(in.n, 3, counts_chroma ? 2 * in.h / 3 : in.h, in.w);
}

uint32_t infer_limited_rgb(shape_rule_context& s) {
  if (!accepts_planes(s, plane_set::y_uv)) return kelp_bad_argument;
  const shape in = s.in();
  return s.set4(in.n, 3, std::min(s.w(10), in.h), std::min(s.w(11), in.w));
}

uint32_t infer_half_width_rgb(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, 3, in.h, in.w / 2);
}

uint32_t infer_half_width_gray(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, 1, in.h, in.w / 2);
}

uint32_t infer_double_width_gray(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, 1, in.h, 2 * in.w);
}
