// Combines tensors element by element; extents of 1 are repeated.
#include <optional>

#include "nn/cpu/activation.h"
#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"
#include "platform/memory.h"

namespace {

enum operation { product = 0, sum = 1, maximum = 2, product_too = 3, quotient = 6 };

constexpr uint32_t max_inputs = 20;
constexpr uint32_t max_quantised_inputs = 10;  // as many multipliers does a layer hold
constexpr uint32_t wide_revision = 283;        // from here on sums are kept in 64 bits

// An input's rows as the output counts them.
template <typename Element>
struct operand {
  explicit operand(const kelp_tensor& tensor) : view(tensor) {}

  const Element* row(int n, int c, int h) const {
    const kelp_dims& d = view.dims;
    return view.row(d.n == 1 ? 0 : n, d.c == 1 ? 0 : c, d.h == 1 ? 0 : h);
  }
  int step() const { return view.dims.w == 1 ? 0 : 1; }

  tensor_view<Element> view;
};

// out[i] = combine(a[i * a_step], b[i * b_step]); out may be one of them.
template <typename Element, typename Combine>
void combine_rows(const Element* a, int a_step, const Element* b, int b_step, Element* out,
                  int count, Combine combine) {
  if (a_step == 0 && b_step == 0) {
    std::fill_n(out, count, combine(a[0], b[0]));
  } else if (a_step == 0) {
    const Element value = a[0];
    for (int i = 0; i < count; ++i) out[i] = combine(value, b[i]);
  } else if (b_step == 0) {
    const Element value = b[0];
    for (int i = 0; i < count; ++i) out[i] = combine(a[i], value);
  } else {
    for (int i = 0; i < count; ++i) out[i] = combine(a[i], b[i]);
  }
}

template <typename Element, typename Combine>
void combine_all(const kelp_tensor& out, const std::optional<operand<Element>>* in, uint32_t count,
                 Combine combine) {
  const tensor_view<Element> to(out);
  for_each_row(to.dims, [&](int n, int c, int h) {
    Element* row = to.row(n, c, h);
    combine_rows(in[0]->row(n, c, h), in[0]->step(), in[1]->row(n, c, h), in[1]->step(), row,
                 to.dims.w, combine);
    for (uint32_t i = 2; i < count; ++i) {
      combine_rows(row, 1, in[i]->row(n, c, h), in[i]->step(), row, to.dims.w, combine);
    }
  });
}

template <typename Element>
uint32_t run_float(const op_call& call) {
  const kelp_tensor& out = call.out;
  const uint32_t count = call.layer.inputs.count;
  std::optional<operand<Element>> in[max_inputs];
  for (uint32_t i = 0; i < count; ++i) {
    const kelp_tensor* tensor = bound_input(call.net, call.layer, i);
    if (!tensor) return kelp_not_ready;
    if (tensor->dtype != out.dtype) return kelp_unsupported;
    in[i].emplace(*tensor);
    // An input that shares the output's memory must be read first.
    if (i > 1 && tensor->ptr == out.ptr) std::swap(in[0], in[i]);
  }
  const auto& p = call.params<kelp_eltwise_params>();
  switch (p.operation) {
    case product:
    case product_too:
      combine_all(out, in, count, [](Element a, Element b) -> Element { return a * b; });
      break;
    case sum:
      combine_all(out, in, count, [](Element a, Element b) -> Element { return a + b; });
      break;
    case maximum:
      combine_all(out, in, count, [](Element a, Element b) { return a < b ? b : a; });
      break;
    case quotient:
      if (count != 2 || sizeof(Element) != 4) return kelp_unsupported;
      // One divisor for a whole plane becomes a factor, unless channels are repeated.
      if (in[1]->view.dims.h == 1 && in[1]->view.dims.w == 1 &&
          in[0]->view.dims.c == in[1]->view.dims.c) {
        combine_all(out, in, count, [](Element a, Element b) -> Element { return a * (1.0f / b); });
      } else {
        combine_all(out, in, count, [](Element a, Element b) -> Element { return a / b; });
      }
      break;
    default:
      return kelp_unsupported;
  }
  return activate_output<Element>(call.net, call.layer, out, static_cast<uint32_t>(p.activation));
}

// Joins the distances of 8-bit inputs from their zero points, a row at a time:
// sum = join(sum, distance, input), and finish(sum) is the result.
template <typename Sum, typename Join, typename Finish>
uint32_t join_distances(const op_call& call, Sum start, Join&& join, Finish&& finish) {
  const tensor_view<uint8_t> out(call.out);
  const int width = out.dims.w;
  const Scratch<Sum> room(width);
  if (!room) return kelp_no_memory;
  Sum* const sums = room.get();
  for_each_row(out.dims, [&](int n, int c, int h) {
    std::fill_n(sums, width, start);
    for (uint32_t i = 0; i < call.layer.inputs.count; ++i) {
      const operand<uint8_t> in(*tensor_at(call.net, call.layer.inputs, i));
      const uint8_t* row = in.row(n, c, h);
      const int32_t zero = in.view.zero_point;
      if (in.step() == 0) {
        const int32_t distance = row[0] - zero;
        for (int x = 0; x < width; ++x) sums[x] = join(sums[x], distance, i);
      } else {
        for (int x = 0; x < width; ++x) sums[x] = join(sums[x], row[x] - zero, i);
      }
    }
    uint8_t* to = out.row(n, c, h);
    for (int x = 0; x < width; ++x) to[x] = finish(sums[x]);
  });
  return kelp_ok;
}

// Fixed point: weighted distances are summed or multiplied and brought to the output's
// scale.
uint32_t run_quantised(const op_call& call) {
  const auto& p = call.params<kelp_eltwise_params>();
  const int operation = p.operation, shift = p.shift;
  const uint32_t count = call.layer.inputs.count;
  if (operation == maximum) return kelp_unsupported;
  if (operation < 0 || operation > product_too || count > max_quantised_inputs || shift < 0 ||
      shift > 63) {
    return kelp_bad_argument;
  }
  for (uint32_t i = 0; i < count; ++i) {
    const kelp_tensor* tensor = bound_input(call.net, call.layer, i);
    if (!tensor) return kelp_not_ready;
    if (tensor->dtype != kelp_u8) return kelp_unsupported;
  }
  const int32_t* const multipliers = p.coefficients;
  const int32_t zero = zero_point_of(call.out);
  if (count > 2 && call.net->revision < wide_revision) {
    const auto scale = static_cast<float>(uint64_t{1} << shift);
    float factors[max_quantised_inputs];
    for (uint32_t i = 0; i < count; ++i) factors[i] = static_cast<float>(multipliers[i]) / scale;
    const auto finish = [=](float sum) -> uint8_t {
      const float value = sum + static_cast<float>(zero) + 0.5f;
      return value > 0 ? static_cast<uint8_t>(std::min(value, 255.0f)) : 0;
    };
    if (operation == sum) {
      return join_distances(
          call, 0.0f,
          [&](float sum, int d, uint32_t i) {
            return __builtin_fmaf(static_cast<float>(d), factors[i], sum);
          },
          finish);
    }
    return join_distances(
        call, factors[0],
        [](float product, int d, uint32_t) { return product * static_cast<float>(d); }, finish);
  }
  if (operation != sum) {
    return join_distances(
        call, static_cast<uint64_t>(int64_t{multipliers[0]}),
        [](uint64_t product, int d, uint32_t) {
          return product * static_cast<uint64_t>(int64_t{d});
        },
        [=](uint64_t product) {
          return clamp_u8(round_shift(static_cast<int64_t>(product), shift) + zero);
        });
  }
  // Most sums fit 32 bits, of which a vector holds more.
  const int64_t half = shift ? int64_t{1} << (shift - 1) : 0;
  int64_t largest = half;
  for (uint32_t i = 0; i < count; ++i) largest += 255 * std::abs(int64_t{multipliers[i]});
  const auto add = [&](auto start) {
    using Sum = decltype(start);
    return join_distances(
        call, start, [=](Sum sum, int d, uint32_t i) { return sum + Sum{d} * multipliers[i]; },
        [=](Sum sum) -> uint8_t { return std::clamp<Sum>((sum >> shift) + zero, 0, 255); });
  };
  return largest <= INT32_MAX && shift < 32 ? add(static_cast<int32_t>(half)) : add(half);
}

uint32_t combine(const op_call& call) {
  const uint32_t inputs = call.layer.inputs.count;
  if (inputs < 2 || inputs > max_inputs) return kelp_bad_argument;
  return for_element_type(call.out.dtype, [&](auto element) -> uint32_t {
    using Element = decltype(element);
    if constexpr (is_float_element<Element>) {
      return run_float<Element>(call);
    } else {
      return run_quantised(call);
    }
  });
}

}  // namespace

const kelp_op_type cpu_eltwise = {.object_size = 40,
                                  .run = run_op<combine, reach_plain, kelp_not_ready>};
