// How many elements the DSP's buffers hold.
#include "nn/core/image_layouts.h"
#include "nn/remote/dsp_net.h"

namespace {

// The DSP counts with 32 bits and lets them overflow. Sums come in with more.
int32_t times(int64_t a, int64_t b) {
  // Both factors are cut to 32 bits first and multiplied in 64, so the wrap is well defined: 65536
  // * 65536 gives 0.
  return static_cast<int32_t>(int64_t{static_cast<int32_t>(a)} * static_cast<int32_t>(b));
}

// x as whole groups of `alignment`; without alignment nothing.
int32_t round_up(int64_t x, uint32_t alignment) {
  const auto group = static_cast<int32_t>(alignment);
  if (group == 0) return 0;
  // With groups of 16, 17 becomes 32. 0 becomes 16, because -1 / 16 is cut to 0 before the 1 is
  // added.
  return static_cast<int32_t>(((int64_t{static_cast<int32_t>(x)} - 1) / group + 1) * group);
}

}  // namespace

int32_t kelp_rpc_item_elems(const kelp_rpc_tensor_desc& desc) {
  const auto [n, c, h, w, d] = desc.dims;
  const uint32_t* a = desc.align;
  const int32_t row = round_up(w, a[0]);
  switch (desc.layout) {
    case kelp_planar:
    case picture_plane:
    case plane_y:
    case plane_u:
    case plane_v:
    case plane_uv:
    case plane_uv + 1:
    case picture_row:
      // Each level is padded before the next multiplies it. For c 2, h 3, w 5 and alignments 8,
      // 32, 64: row 8, plane 24 padded to 32, item 64.
      return round_up(times(c, round_up(times(h, row), a[1])), a[2]);
    case kelp_interleaved:
    case kelp_interleaved5: {
      // Channels lie innermost here, so a[0] pads them and a[1] the row.
      const int32_t pixels = round_up(times(w, round_up(c, a[0])), a[1]);
      const int32_t slice = round_up(times(h, pixels), a[2]);
      return desc.layout == kelp_interleaved ? slice : round_up(times(d, slice), a[3]);
    }
    case kelp_planar5:
      return round_up(times(c, round_up(times(d, round_up(times(h, row), a[1])), a[2])), a[3]);
    case picture_y_vu:
    case picture_y_uv:
      // Half as much again for the second plane: 4 by 4 without padding gives 16 * 3 / 2 = 24.
      return round_up(times(round_up(times(h, row), a[1]), 3) / 2, a[2]);
    case picture_y_v_u:
    case picture_y_u_v:
      // The two small planes have half the height and width, both rounded down, and pad their rows
      // separately.
      return round_up(int64_t{times(h, row)} + times(times(2, h / 2), round_up(w / 2, a[0])), a[2]);
    case picture_y_u_v_422:
      return round_up(times(h, int64_t{row} + times(2, round_up(w / 2, a[0]))), a[2]);
    case 22:  // the DSP's vectors, of 128 batch items
      return times(times(c, h), w);
    default:
      return 0;
  }
}

uint32_t kelp_rpc_tensor_bytes(const kelp_rpc_tensor_desc& desc) {
  // Whole vectors only: 130 batch items count as 256.
  const int64_t n = desc.layout == 22 ? (int64_t{desc.dims[0]} + 127) & ~127 : desc.dims[0];
  return static_cast<uint32_t>(
      times(times(n, kelp_rpc_item_elems(desc)), static_cast<int32_t>(element_bytes(desc.dtype))));
}
