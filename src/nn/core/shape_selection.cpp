// Shape rules of the kinds that normalise, reduce, select and transform.
#include <algorithm>

#include "nn/core/shape_rules.h"

namespace {

// Changes the order of logical axes: axis i becomes what word 23 + i names.
bool reorder(const shape_rule_context& s, shape* extents) {
  const shape before = *extents;
  for (int i = 0; i < 5; ++i) {
    if (!is_axis(s.w(23 + i), 5)) return false;
    (*extents)[kelp_axis5_slot[i]] = before[kelp_axis5_slot[s.w(23 + i).v]];
  }
  return true;
}

// Applies the sizes that a Fourier layer gives, and finds the last transformed
// slot. The transform covers the `axes` slots from 0 on unless axes are listed.
uint32_t apply_sizes(const shape_rule_context& s, int axes, shape* extents, int* last) {
  const i32 sizes = s.w(10), listed = s.w(11);
  if (sizes < 0 || sizes > 5 || listed < 0 || listed > 5) return kelp_bad_argument;
  if (listed != 0) {
    if (sizes != 0 && sizes != listed) return kelp_bad_argument;
    for (int i = 0; i < listed.v; ++i) {
      if (!is_axis(s.w(18 + i), 5)) return kelp_bad_argument;
      if (sizes != 0) (*extents)[s.w(18 + i).v] = s.w(13 + i);
    }
    *last = s.w(18 + listed.v - 1).v;
    return kelp_ok;
  }
  *last = axes - 1;
  if (sizes.v > axes) return kelp_bad_argument;
  for (int i = 0; i < sizes.v; ++i) (*extents)[axes - sizes.v + i] = s.w(13 + i);
  return kelp_ok;
}

bool broadcasts(i32 a, i32 b, i32 c) {
  const int ones = (a == 1) + (b == 1) + (c == 1);
  return a == b || a == c || b == c || ones >= 2;
}

}  // namespace

uint32_t infer_softmax(shape_rule_context& s) {
  const shape in = s.in();
  const bool five = in.d != 1;
  const i32 axis = s.w(8);
  if (five ? axis < 1 || axis > 4 : !is_axis(axis, 4)) {
    return five ? kelp_unsupported : kelp_bad_argument;
  }
  // The axis names a stored slot; the counts follow the logical order.
  i32 outer = 1, inner = 1;
  bool behind = false;
  for (int i = 0; i < (five ? 5 : 4); ++i) {
    const int slot = axis_slot(i, five);
    if (slot == axis.v) {
      behind = true;
    } else {
      (behind ? inner : outer) *= in[slot];
    }
  }
  s.set_w(9, inner);
  s.set_w(10, outer);
  return five ? s.set(in) : s.set4(in);
}

uint32_t infer_eltwise(shape_rule_context& s) {
  shape out = {0, 0, 0, 0, 0};
  for (uint32_t i = 0; i < s.input_count(); ++i) {
    const shape in = s.in(i);
    for (int k = 0; k < 5; ++k) out[k] = std::max(out[k], in[k]);
  }
  for (uint32_t i = 0; i < s.input_count(); ++i) {
    const shape in = s.in(i);
    for (int k = 0; k < 5; ++k) {
      if (in[k] != 1 && in[k] != out[k]) return kelp_bad_argument;
    }
  }
  return s.set(out);
}

uint32_t infer_priorbox(shape_rule_context& s) {
  const shape in = s.in();
  const i32 priors = in.h * in.w * s.w(111);
  if (priors < 1) return kelp_bad_argument;
  return s.set4(1, 2, 4 * priors, 1);
}

uint32_t infer_reduction(shape_rule_context& s) {
  // Which logical axes each accepted set of flags reduces, as stored slots.
  struct form {
    int flags;  // N first, as binary digits
    bool five;
    std::initializer_list<int> slots;
  };
  static const form forms[] = {{0b01000, false, {1}},    {0b10000, false, {0}},
                               {0b01000, true, {1}},     {0b10000, true, {0}},
                               {0b00110, false, {2, 3}}, {0b00010, false, {3}},
                               {0b00100, false, {2}},    {0b00011, true, {2, 3}},
                               {0b00001, true, {3}},     {0b00010, true, {2}}};
  shape out = s.in();
  const bool five = out.d != 1;
  int flags = 0;
  for (int i = 9; i <= 13; ++i) {
    if (s.w(i) < 0 || s.w(i) > 1) return kelp_bad_argument;
    flags = flags * 2 + s.w(i).v;
  }
  for (const form& f : forms) {
    if (f.flags != flags || f.five != five) continue;
    for (const int slot : f.slots) out[slot] = 1;
    return s.set(out);
  }
  return kelp_bad_argument;
}

uint32_t infer_arg_extremum(shape_rule_context& s) {
  const shape in = s.in();
  if (s.w(8) == 1) return s.set({in.n, 1, in.h, in.w, in.d});
  if (s.w(8) == 3) return s.set({in.n, in.c, in.h, 1, in.d});
  if (s.w(8) == 7) return s.set({in.n, in.c, 1, 3, 1});
  return kelp_bad_argument;
}

uint32_t infer_where(shape_rule_context& s) {
  shape operands[3];
  uint32_t next = 0;
  for (int i = 0; i < 3; ++i) {
    const i32 source = s.w(8 + i);
    if (source == 0) {
      const uint32_t input = s.input_count() == 1 ? 0 : next++;
      if (input >= s.input_count()) return kelp_bad_argument;
      operands[i] = s.in(input);
    } else if (source == 1) {
      const int first = 11 + 5 * i;
      operands[i] = {s.w(first), s.w(first + 1), s.w(first + 2), s.w(first + 3), s.w(first + 4)};
    } else {
      return kelp_bad_argument;
    }
  }
  shape out;
  for (int k = 0; k < 5; ++k) {
    const i32 a = operands[0][k], b = operands[1][k], c = operands[2][k];
    if (!broadcasts(a, b, c)) return kelp_bad_argument;
    out[k] = std::max({a, b, c});
  }
  return s.set(out);
}

uint32_t infer_fft(shape_rule_context& s) {
  if (s.input_count() != 1 || s.output_count() != 1) return kelp_ok;
  const shape in = s.in();
  if (s.w(8) != 0 || in.d != 1) return kelp_bad_argument;
  shape out = in;
  const int axes = in.w != 1 ? 4 : in.h != 1 ? 3 : in.c != 1 ? 2 : 1;
  int last = 0;
  if (const uint32_t status = apply_sizes(s, axes, &out, &last)) return status;
  out[last] = out[last] / 2 + 1;
  if (axes == 4) {
    out = {out.n, out.c, out.w, 2, out.h};
  } else {
    out[axes] = 2;
  }
  if (s.w(12) != 0 && !reorder(s, &out)) return kelp_bad_argument;
  if (axes == 4) s.set_out_layout(s.layout(0) == 0 ? uint32_t{kelp_planar5} : s.layout(0));
  return s.set(out);
}

uint32_t infer_ifft(shape_rule_context& s) {
  if (s.input_count() != 1 || s.output_count() != 1) return kelp_ok;
  if (s.w(8) != 0) return kelp_bad_argument;
  shape out = s.in();
  if (s.w(12) != 0 && !reorder(s, &out)) return kelp_bad_argument;
  int axes;
  if (out.w != 2) {
    if (out.w != 1) return kelp_bad_argument;
    if (out.h == 2) {
      axes = 2;
    } else if (out.h == 1 && out.c == 2) {
      axes = 1;
    } else {
      return kelp_bad_argument;
    }
    out[axes] = 1;
  } else if (out.d != 1) {
    axes = 4;
    out = {out.n, out.c, out.d, out.h, 1};
  } else {
    axes = 3;
    out.w = 1;
  }
  int last = 0;
  if (const uint32_t status = apply_sizes(s, axes, &out, &last)) return status;
  if (s.w(10) == 0) out[last] = 2 * out[last] - 2;
  if (axes == 4) s.set_out_layout(s.layout(0) == kelp_planar5 ? uint32_t{0} : s.layout(0));
  return s.set(out);
}

uint32_t infer_kind50(shape_rule_context& s) {
  const shape a = s.in(0), b = s.in(1);
  return s.set4(a.n, a.c, std::max(a.h, b.h), std::max(a.w, b.w));
}

uint32_t infer_kind51(shape_rule_context& s) { return s.set4(1, 1, s.w(17), 7); }

uint32_t infer_kind54(shape_rule_context& s) {
  const shape like = s.in(2);
  return s.set4(s.w(9), s.w(13) / (s.w(8) != 0 ? like.c + 1 : like.c), like.h, like.w);
}

uint32_t infer_kind103(shape_rule_context& s) {
  return s.set4(s.in(1).n, s.in(0).c, s.w(8), s.w(9));
}

uint32_t infer_kind113(shape_rule_context& s) {
  const shape in = s.in();
  return s.set4(in.n, s.w(10), in.h, in.w);
}

uint32_t infer_kind114(shape_rule_context& s) {
  if (s.w(8) != 1) return kelp_bad_argument;
  shape out = s.in();
  out.c = 1;
  s.set(out, 0);
  return s.set(out, 1);
}

uint32_t infer_kind137(shape_rule_context& s) {
  shape out;
  if (s.w(10) == 0 && s.input_count() > 0) {
    out = s.in();
  } else if (s.w(10) == 1) {
    out = {s.w(13), s.w(14), s.w(15), s.w(16), s.w(17)};
  } else {
    return s.w(10) == 0 ? kelp_bad_argument : kelp_ok;
  }
  if (out.d != 1 && s.w(8) == 2) s.set_w(8, 4);
  return s.set(out);
}
