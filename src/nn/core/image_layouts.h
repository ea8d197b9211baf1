// Layout codes of camera pictures: whole ones in one buffer, and their planes.
#pragma once

#include <initializer_list>

#include "nn/core/shape.h"

enum kelp_picture_layout : uint32_t {
  picture_y_vu = 16,  // luma, then chroma in pairs
  picture_y_uv = 17,
  picture_y_v_u = 23,  // luma, then two planes of chroma
  picture_y_u_v = 24,
  picture_y_u_v_422 = 25,  // with chroma in every row
  picture_plane = 26,
  picture_row = 46,  // luma and chroma by turns
};

inline bool has_chroma_pairs(uint32_t layout) {
  return layout == picture_y_vu || layout == picture_y_uv;
}

enum kelp_plane_layout : uint32_t {
  plane_y = 39,
  plane_u = 40,
  plane_v = 41,
  plane_uv = 42,  // interleaved chroma; 43 is the other order, accepted alike
};

// Whether a layer's inputs are these planes.
inline bool planes_are(const shape_rule_context& s,
                       std::initializer_list<kelp_plane_layout> expected) {
  if (s.input_count() != expected.size()) return false;
  uint32_t i = 0;
  for (const kelp_plane_layout plane : expected) {
    const uint32_t layout = s.layout(i++);
    if (plane == plane_uv ? (layout & ~1u) != plane_uv : layout != plane) return false;
  }
  return true;
}

enum class plane_set { packed, y_uv, y_u_v, y_v_u };

// One packed buffer is always accepted.
inline bool accepts_planes(const shape_rule_context& s, plane_set planes) {
  if (s.input_count() == 1) return true;
  switch (planes) {
    case plane_set::y_uv:
      return planes_are(s, {plane_y, plane_uv});
    case plane_set::y_u_v:
      return planes_are(s, {plane_y, plane_u, plane_v});
    case plane_set::y_v_u:
      return planes_are(s, {plane_y, plane_v, plane_u});
    case plane_set::packed:
      return false;
  }
  return false;
}

// Rule of an image-format kind: the planes it takes, and its output's channels (0: the
// input's). The output's extents are the input's where the parameters don't name them.
template <plane_set planes, int channels, typename Params = kelp_picture_params>
uint32_t infer_picture(shape_rule_context& s) {
  if (!accepts_planes(s, planes)) return kelp_bad_argument;
  shape out = s.in();
  const auto& p = s.params<Params>();
  if constexpr (channels != 0) out.c = channels;
  if constexpr (requires { p.out_h; }) out.h = p.out_h;
  if constexpr (requires { p.out_w; }) out.w = p.out_w;
  return s.set4(out);
}
