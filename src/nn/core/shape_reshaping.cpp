// Shape rules of the kinds that rearrange, join, split or pad tensors.
#include <algorithm>

#include "nn/core/shape_rules.h"

namespace {

constexpr int max_pieces = 10;

shape logical(const shape& s) { return {s.n, s.c, s.d, s.h, s.w}; }

// From the logical order N, C, D, H, W, kept in the slots 0 to 4, back to names.
shape from_logical(const shape& s) { return {s.n, s.c, s.w, s.d, s.h}; }

bool words_are(const shape_rule_context& s, int first, std::initializer_list<int32_t> values) {
  for (const int32_t value : values) {
    if (s.w(first++) != value) return false;
  }
  return true;
}

uint32_t unsqueeze(shape_rule_context& s, i32 axis) {
  const shape in = s.in();
  if (!is_axis(axis, 5) || in.d != 1) return kelp_bad_argument;
  shape out = in;
  const int a = axis.v;
  if (in.w != 1) {
    for (int i = 4; i > a; --i) out[i] = in[i - 1];
    out[a] = 1;
    return s.set(from_logical(out));
  }
  for (int i = 3; i > a; --i) out[i] = in[i - 1];
  out[a] = 1;
  return s.set(out);
}

uint32_t squeeze(shape_rule_context& s, i32 axis) {
  const shape in = s.in();
  if (!is_axis(axis, 5)) return kelp_bad_argument;
  const int a = axis.v;
  const bool removable = in[kelp_axis5_slot[a]] == 1;
  if (in.d != 1) {
    if (!removable) return kelp_bad_argument;
    shape list = logical(in);
    for (int i = a; i < 4; ++i) list[i] = list[i + 1];
    list[4] = 1;
    return s.set(list);
  }
  shape out = in;
  if (in[a] != 1) return removable ? s.set(out) : uint32_t{kelp_bad_argument};
  for (int i = a; i < 3; ++i) out[i] = in[i + 1];
  out[std::max(a, 3)] = 1;
  return s.set(out);
}

// Copies the input and changes the plane's extents by the amounts in word 10.
uint32_t change_plane(shape_rule_context& s, i32 sign) {
  shape out = s.in();
  if (s.w(9) == 4) {
    out.h += sign * (s.byte(40) + s.byte(41));
    out.w += sign * (s.byte(42) + s.byte(43));
  }
  return s.set(out);
}

bool divides(i32 divisor, i32 value) { return value % divisor == 0; }

}  // namespace

uint32_t infer_reshape(shape_rule_context& s) {
  if (words_are(s, 8, {-4, -3, -2, -1})) return unsqueeze(s, s.w(13));
  if (words_are(s, 8, {-1, -2, -3, -4})) return squeeze(s, s.w(13));
  const shape in = s.in();
  shape target = {s.w(8), s.w(9), s.w(10), s.w(11), s.w(13)};
  i32 divisor = 1;
  for (int i = 0; i < 5; ++i) {
    if (target[i] == 0) target[i] = in[i];
    if (target[i] != -1) divisor *= target[i];
  }
  const i32 total = in.n * in.c * in.h * in.w * in.d;
  for (int i = 0; i < 5; ++i) {
    if (target[i] == -1) target[i] = total / divisor;
  }
  const bool keeps_depth = s.w(13) == 0;
  if (keeps_depth) {
    target.d = s.out().d;
  } else if (s.w(12) != 18 && s.w(12) != 19) {
    target.c *= target.d;
    target.d = s.out().d;
  }
  const i32 depth = keeps_depth ? in.d : s.w(12) == 18 || s.w(12) == 19 ? target.d : i32(1);
  if (target.n * target.c * target.h * target.w * depth != total) return kelp_bad_argument;
  return s.set(target);
}

uint32_t infer_flatten(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, in.c * in.h * in.w, 1, 1);
}

uint32_t infer_permute(shape_rule_context& s) {
  const shape in = s.in();
  shape out = s.out();
  for (int i = 0; i < 4; ++i) {
    if (!is_axis(s.w(8 + i), 5)) return kelp_bad_argument;
    out[i] = in[s.w(8 + i).v];
  }
  s.set(out);
  const auto store_strides = [&](int word, const shape& of) {
    s.set_w(word, of.c * of.h * of.w);
    s.set_w(word + 1, of.h * of.w);
    s.set_w(word + 2, of.w);
    s.set_w(word + 3, 1);
  };
  store_strides(12, in);
  store_strides(16, out);
  s.set_w(20, out.n * out.c * out.h * out.w);
  return kelp_ok;
}

uint32_t infer_transpose(shape_rule_context& s) {
  int zeros = 0;
  for (int i = 10; i <= 14; ++i) zeros += s.w(i) == 0;
  if (zeros != 1 && zeros != 2) return kelp_bad_argument;
  const int axes = zeros == 2 ? 4 : 5;
  const shape in = s.in();
  shape out = axes == 4 ? s.out() : in;
  for (int i = 0; i < axes; ++i) {
    if (!is_axis(s.w(10 + i), axes)) return kelp_bad_argument;
    out[axis_slot(i, axes == 5)] = in[axis_slot(s.w(10 + i).v, axes == 5)];
  }
  return s.set(out);
}

uint32_t infer_concat(shape_rule_context& s) {
  if (!is_axis(s.w(8), 5)) return kelp_bad_argument;
  const int axis = s.w(8).v;
  const uint32_t inputs = s.input_count();
  const shape first = s.in();
  const int slot = axis_slot(axis, inputs != 1 && first.d != 1);
  shape out = first;
  for (uint32_t i = 1; i < inputs; ++i) {
    const shape in = s.in(i);
    for (int k = 0; k < 5; ++k) {
      if (k != slot && in[k] < first[k]) return kelp_bad_argument;
    }
    out[slot] += in[slot];
  }
  if (inputs == 1 || s.w(21) == 1) {
    if (s.const_count() == 0) return kelp_bad_argument;
    const int constant_slot = axis_slot(axis, inputs != 1 && out.d != 1);
    out[constant_slot] += s.constant()[constant_slot];
  }
  return s.set(out);
}

uint32_t infer_kind40(shape_rule_context& s) {
  if (!is_axis(s.w(8), 4)) return kelp_bad_argument;
  shape out = s.in();
  for (uint32_t i = 1; i < s.input_count(); ++i) out[s.w(8).v] += s.in(i)[s.w(8).v];
  return s.set4(out);
}

uint32_t infer_slice(shape_rule_context& s) {
  const shape in = s.in();
  const bool five = in.d != 1;
  const int axes = five ? 5 : 4;
  const i32 pieces = s.w(31);
  if (!is_axis(s.w(8), axes)) return kelp_unsupported;
  if (pieces > max_pieces) return kelp_bad_argument;
  const int axis = s.w(8).v;
  const int slot = axis_slot(axis, five);
  const i32 extent = in[slot];
  if (s.w(9) == 0 && s.w(10) == 0) {
    for (int i = 0; i < pieces.v; ++i) s.set_w(19 + i, extent / pieces);
  } else {
    i32 begin = 0;
    for (int i = 0; i + 1 < pieces.v; ++i) {
      s.set_w(19 + i, s.w(9 + i) - begin);
      begin = s.w(9 + i);
    }
    s.set_w(19 + std::max(pieces.v - 1, 0), extent - begin);
  }
  if (s.output_count() > max_pieces) return kelp_bad_argument;
  for (uint32_t i = 0; i < s.output_count(); ++i) {
    shape out = in;
    out[slot] = s.w(19 + static_cast<int>(i));
    five ? s.set(out, i) : s.set4(out, i);
  }
  i32 outer = 1, inner = 1;
  for (int i = 0; i < axes; ++i) {
    const i32 length = in[axis_slot(i, five)];
    if (i < axis) outer *= length;
    if (i > axis) inner *= length;
  }
  s.set_w(29, outer);
  s.set_w(30, inner);
  return kelp_ok;
}

uint32_t infer_strided_slice(shape_rule_context& s) {
  // The operator reads normalised begins. The stored ones are kept in free words,
  // as they mean another place once the input has another size.
  constexpr int begins = 13, ends = 18, strides = 23, stored_begins = 28, remembered = 33;
  const shape in = s.in();
  shape out = in;
  if (in.d < 1) return s.set(out);
  const bool five = in.d != 1;
  const int axes = five ? 5 : 4;
  for (int k = 0; k < axes; ++k) {
    if (s.w(8 + k) > 4) return kelp_bad_argument;
  }
  if (s.w(remembered) == 0) {
    for (int a = 0; a < 5; ++a) s.set_w(stored_begins + a, s.w(begins + a));
    s.set_w(remembered, 1);
  }
  for (int k = 0; k < axes; ++k) {
    if (s.w(8 + k) < 0) continue;
    const int a = s.w(8 + k).v;
    const int slot = axis_slot(a, five);
    const i32 length = in[slot], stride = s.w(strides + a);
    i32 begin = s.w(stored_begins + a), end = s.w(ends + a);
    if (begin < 0) begin += length;
    if (end < 0) end += length;
    s.set_w(begins + a, begin);
    out[slot] = (std::min(end, length) - begin - 1 + stride) / stride;
  }
  return s.set(out);
}

uint32_t infer_tile(shape_rule_context& s) {
  const shape in = s.in();
  if (words_are(s, 13, {0, 0, 0, 0})) {
    return s.set({s.w(8), s.w(9), s.w(10), s.w(11), s.w(18) == 0 ? i32(1) : s.w(18)});
  }
  shape out = {in.n * s.w(13), in.c * s.w(14), in.h * s.w(15), in.w * s.w(16), s.out().d};
  if (s.w(17) != 0) out.d = in.d * s.w(17);
  return s.set(out);
}

uint32_t infer_pad(shape_rule_context& s) {
  const shape in = s.in();
  return s.set({s.w(9) + in.n + s.w(10), s.w(15) + in.c + s.w(16), s.w(11) + in.h + s.w(12),
                s.w(13) + in.w + s.w(14), s.w(18) + in.d + s.w(19)});
}

uint32_t infer_pad2(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(s.w(10) + in.n + s.w(11), s.w(12) + in.c + s.w(13), s.w(14) + in.h + s.w(15),
                s.w(16) + in.w + s.w(17));
}

uint32_t infer_kind66(shape_rule_context& s) { return change_plane(s, 1); }
uint32_t infer_kind67(shape_rule_context& s) { return change_plane(s, -1); }

uint32_t infer_depth_to_space(shape_rule_context& s) {
  const shape in = s.in();
  const i32 block = s.w(9);
  if (s.w(10) < 0 || s.w(10) > 1 || !divides(block * block, in.c)) return kelp_bad_argument;
  return s.set4(in.n, in.c / (block * block), in.h * block, in.w * block);
}

uint32_t infer_space_to_depth(shape_rule_context& s) {
  const shape in = s.in();
  const i32 block = s.w(9);
  if (s.w(10) != 0 || !divides(block, in.h) || !divides(block, in.w)) return kelp_bad_argument;
  return s.set4(in.n, block * block * in.c, in.h / block, in.w / block);
}

uint32_t infer_kind86(shape_rule_context& s) {
  const shape in = s.in();
  const i32 block = s.w(8);
  if (!divides(block * block, in.n)) return kelp_bad_argument;
  return s.set4(in.n / (block * block), in.c, in.h * block, in.w * block);
}

uint32_t infer_kind87(shape_rule_context& s) {
  const shape in = s.in();
  const i32 block = s.w(8);
  if (!divides(block, in.h) || !divides(block, in.w)) return kelp_bad_argument;
  return s.set4(block * block * in.n, in.c, in.h / block, in.w / block);
}

uint32_t infer_kind58(shape_rule_context& s) {
  if (s.w(10) != 1) return kelp_unsupported;
  shape out = s.in();
  out.c += s.w(9);
  return s.set(out);
}

uint32_t infer_kind111(shape_rule_context& s) {
  const shape a = s.in(0), b = s.in(1);
  if (a.d != 1 || b.d != 1) return kelp_bad_argument;
  if (s.w(10) != 1) return s.set(b);
  if (!is_axis(s.w(8), 5)) return kelp_bad_argument;
  shape out = a;
  out[s.w(8).v] = b[s.w(8).v];
  if (s.w(9) == 4) out = {out.n, out.w, out.c, out.h, 1};
  return s.set(out);
}

uint32_t infer_kind112(shape_rule_context& s) {
  if (!is_axis(s.w(8), 5)) return kelp_bad_argument;
  shape out = s.in();
  out[s.w(8).v] = s.w(9);
  s.set(out, 0);
  return s.set(out, 1);
}

uint32_t infer_kind131(shape_rule_context& s) {
  const shape in = s.in();
  if (in.d != 1) return kelp_bad_argument;
  if (s.w(10) == 0) return s.set({in.n, in.c, in.w, s.w(16), in.h});
  return s.set({s.w(12), s.w(13), s.w(16), in.w, s.w(15)});
}

uint32_t infer_kind30(shape_rule_context& s) { return s.set4(s.w(8), s.w(9), s.w(10), s.w(11)); }
uint32_t infer_kind32(shape_rule_context& s) { return s.set4(s.w(13), s.w(14), s.w(15), s.w(16)); }
uint32_t infer_kind133(shape_rule_context& s) {
  return s.set4(s.in().n, s.w(17), s.w(18), s.w(19));
}
