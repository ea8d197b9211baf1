// Group normalisation: mean, squares, variance, result. A group's channels are whole quads;
// its value is a channel of the statistics.
layout(push_constant) uniform push_words {
  int w, h, quads, cells;
  int out_w, out_h, out_quads, out_cells;
  int items;
  float share, epsilon;
  int groups, channels;
  int zero_in, zero_out;
  float scale_in, scale_out;
} push;
#include "tensors.glsl"

// The statistics' cell and lane of a quad of channels.
int group_of(int quad) { return quad / (push.quads / push.groups); }
ivec3 group_cell(int group, int item) {
  return ivec3(0, 0, item * ((push.groups + 3) / 4) + group / 4);
}
