// Products of matrices: one for each item and channel.
#include "nn/cpu/activation.h"
#include "nn/cpu/lanes.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "nn/cpu/vec.h"
#include "platform/memory.h"

namespace {

enum operand_mode : int32_t { both_inputs = 0, constant_first = 1, constant_second = 2 };

// Scalar products of some rows of the left matrix with some columns of the right,
// all of `count` elements: `ab(i, j)` receives each. The order of additions is part
// of the result, and depends on the place in the matrix.
template <int rows, int columns, typename Store>
void multiply_block(const float* a, int64_t a_row, const float* b, int64_t b_row, int count,
                    bool in_turn, Store&& ab) {
  f32x4 sums[rows][columns] = {};
  int k = 0;
  for (; k + 4 <= count; k += 4) {
    for (int i = 0; i < rows; ++i) {
      const f32x4 x = load4(a + i * a_row + k);
      for (int j = 0; j < columns; ++j) {
        sums[i][j] = fma4(x, load4(b + j * b_row + k), sums[i][j]);
      }
    }
  }
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      float sum = in_turn ? sum_in_turn(sums[i][j]) : sum_folded(sums[i][j]);
      for (int t = k; t < count; ++t) {
        sum = __builtin_fmaf(a[i * a_row + t], b[j * b_row + t], sum);
      }
      ab(i, j) = sum;
    }
  }
}

// Half precision all the way, in eight lanes.
template <int rows, int columns, typename Store>
void multiply_block(const f16* a, int64_t a_row, const f16* b, int64_t b_row, int count, bool,
                    Store&& ab) {
  constexpr int lanes = 8, parts = lanes / vec_lanes;
  vec_f32 sums[rows][columns][parts] = {};
  const int whole = count / lanes * lanes;
  for (int k = 0; k < whole; k += vec_lanes) {
    for (int i = 0; i < rows; ++i) {
      const vec_f32 x = vec_load_f16(&a[i * a_row + k].bits);
      for (int j = 0; j < columns; ++j) {
        vec_f32& sum = sums[i][j][k / vec_lanes % parts];
        sum = vec_fma_f16(x, vec_load_f16(&b[j * b_row + k].bits), sum);
      }
    }
  }
  for (int i = 0; i < rows; ++i) {
    for (int j = 0; j < columns; ++j) {
      f16 v[lanes];
      for (int k = 0; k < lanes; ++k) v[k] = sums[i][j][k / vec_lanes][k % vec_lanes];
      for (int k = whole; k < count; ++k) {
        v[k - whole] = fused(a[i * a_row + k], b[j * b_row + k], v[k - whole]);
      }
      const auto add = [](f16 x, f16 y) -> f16 { return x + y; };
      ab(i, j) = add(add(add(v[0], v[4]), add(v[1], v[5])), add(add(v[2], v[6]), add(v[3], v[7])));
    }
  }
}

// A matrix whose rows are dense.
template <typename Element>
struct matrix {
  Element* data;
  int64_t row;
  int rows, columns;
};

// `b` is given with its columns as rows.
template <typename Element>
void multiply(const matrix<const Element>& a, const matrix<const Element>& b,
              const matrix<Element>& out, bool is_vector) {
  const int whole_rows = is_vector ? 0 : out.rows & ~3, whole_columns = out.columns & ~3;
  const auto block = [&]<int rows, int columns>(int i, int j, bool in_turn) {
    multiply_block<rows, columns>(
        a.data + i * a.row, a.row, b.data + j * b.row, b.row, a.columns, in_turn,
        [&](int y, int x) -> Element& { return out.data[(i + y) * out.row + j + x]; });
  };
  for (int i = 0; i < whole_rows; i += 4) {
    int j = 0;
    for (; j < whole_columns; j += 4) block.template operator()<4, 4>(i, j, false);
    for (; j < out.columns; ++j) block.template operator()<4, 1>(i, j, false);
  }
  for (int i = whole_rows; i < out.rows; ++i) {
    int j = 0;
    for (; j < whole_columns; j += 4) block.template operator()<1, 4>(i, j, is_vector);
    for (; j < out.columns; ++j) block.template operator()<1, 1>(i, j, true);
  }
}

template <typename Element>
class operand {
 public:
  // Null tensors, and constants outside the weights, make it false.
  operand(const op_call& call, const kelp_tensor* tensor, bool constant) {
    if (!tensor) return;
    dims = tensor->dims;
    strides = tensor_strides(*tensor);
    if (constant) {
      const int64_t last_row =
          (dims.n - 1) * strides.n + (dims.c - 1) * strides.c + (dims.h - 1) * strides.h;
      data = constant_values<Element>(call.net, call.layer, 0, last_row + dims.w);
    } else if (tensor->dtype == call.in.dtype) {
      data = reinterpret_cast<const Element*>(tensor->ptr);
    }
  }
  explicit operator bool() const { return data; }
  // Operands of one item or one channel serve all.
  const Element* at(int n, int c) const {
    return data + (dims.n == 1 ? 0 : n) * strides.n + (dims.c == 1 ? 0 : c) * strides.c;
  }

  const Element* data = nullptr;
  kelp_dims dims = {};
  kelp_strides strides = {};
};

template <typename Element>
void turn(const Element* from, int64_t row, int rows, int columns, Element* to) {
  for (int j = 0; j < columns; ++j) {
    for (int i = 0; i < rows; ++i) to[int64_t{j} * rows + i] = from[i * row + j];
  }
}

bool broadcasts(int a, int b, int out) {
  return (a == b || a == 1 || b == 1) && out == std::max(a, b);
}

template <typename Element>
uint32_t multiply_tensors(const op_call& call) {
  const auto& p = call.params<kelp_matmul_params>();
  const int32_t mode = p.mode;
  if (mode < both_inputs || mode > constant_second) return kelp_unsupported;
  const kelp_tensor* constant = tensor_at(call.net, call.layer.consts, 0);
  const kelp_tensor* second =
      call.layer.inputs.count > 1 ? bound_input(call.net, call.layer, 1) : &call.in;
  const operand<Element> a(call, mode == constant_first ? constant : &call.in,
                           mode == constant_first);
  const operand<Element> b(call,
                           mode == both_inputs       ? second
                           : mode == constant_second ? constant
                                                     : &call.in,
                           mode == constant_second);
  if (!a || !b) return kelp_bad_argument;

  const tensor_view<Element> out(call.out);
  const kelp_dims &x = a.dims, &y = b.dims, &o = out.dims;
  // Items that are single vectors, spread over the channels.
  const bool vectors = mode == constant_second && x.h == 1 && x.w == 1;
  const int inner = vectors ? x.c : x.w;
  const bool fits = vectors ? x.n == o.n && y.c == 1 && y.n == 1 && o.h == 1 && o.c == 1
                            : o.h == x.h && broadcasts(x.n, y.n, o.n) && broadcasts(x.c, y.c, o.c);
  if (!fits || y.h != inner || o.w != y.w) return kelp_unsupported;

  const Scratch<Element> turned(int64_t{inner} * y.w), gathered(inner);
  if (!turned || !gathered) return kelp_no_memory;
  const Element* last = nullptr;
  for (int n = 0; n < o.n; ++n) {
    for (int c = 0; c < o.c; ++c) {
      if (b.at(n, c) != last) turn(b.at(n, c), b.strides.h, inner, y.w, turned.get());
      last = b.at(n, c);
      matrix<const Element> left = {a.at(n, c), a.strides.h, x.h, inner};
      if (vectors) {
        for (int k = 0; k < inner; ++k) gathered[k] = left.data[k * a.strides.c];
        left.data = gathered.get();
      }
      multiply(left, {turned.get(), inner, y.w, inner}, {out.plane(n, c), out.strides.h, o.h, o.w},
               vectors);
    }
  }
  return activate_output<Element>(call.net, call.layer, call.out,
                                  static_cast<uint32_t>(p.activation));
}

uint32_t matmul(const op_call& call) {
  if (call.in.dtype != kelp_f32 && call.in.dtype != kelp_f16) return kelp_unsupported;
  if (call.in.layout != kelp_planar || call.in.dtype != call.out.dtype) return kelp_bad_argument;
  return call.in.dtype == kelp_f32 ? multiply_tensors<float>(call) : multiply_tensors<f16>(call);
}

}  // namespace

const kelp_op_type cpu_matmul = {.object_size = 40, .run = run_op<matmul>};
