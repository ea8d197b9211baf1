// What both steps of a global pooling share. The row between them holds 32-bit floats: a mean is
// rounded once.
layout(push_constant) uniform push_words {
  int rank, w, h, quads, cells;
  int out_rank, out_w, out_h, out_quads, out_cells;
#if defined(IS_QUANTISED)
  int zero_in, zero_out;
  float scale_in, scale_out;
#endif
  int channels, items;
} push;
#include "tensors.glsl"
layout(constant_id = 3) const int is_mean = 0;

vec4 nothing() { return is_mean != 0 ? vec4(0) : vec4(-3.4e38); }
vec4 taken_in(vec4 v, vec4 value) { return is_mean != 0 ? v + value : max(v, value); }
vec4 whole(vec4 v, int count) { return is_mean != 0 ? v / float(count) : v; }
