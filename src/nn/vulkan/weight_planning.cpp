#include "nn/vulkan/weight_planning.h"

#include <cmath>
#include <cstring>
#include <vector>

#include "nn/core/arena.h"
#include "nn/core/half.h"
#include "nn/vulkan/packing.h"

namespace {

constexpr kelp_ref const_pool = offsetof(kelp_net, const_pool);

struct weight_view {
  weight_view(const kelp_tensor& t, int32_t groups)
      : outputs(t.dims.n),
        inputs(t.dims.c),
        cells(t.dims.h * t.dims.w * t.dims.d),
        output_quads((outputs + 3) / 4),
        input_quads((inputs + 3) / 4),
        is_grouped(groups >= 2) {}

  uint32_t count() const { return static_cast<uint32_t>(outputs * inputs * cells); }
  uint32_t packed_count() const {
    return static_cast<uint32_t>(cells * output_quads * 4 *
                                 (is_grouped ? inputs : 4 * input_quads));
  }
  // Where a weight goes. Input channels are outside the four outputs, except that bytes of
  // the same output lie together.
  int32_t place(int32_t n, int32_t c, int32_t k, bool bytes) const {
    const int32_t row = n / 4 + output_quads * k;
    if (is_grouped) return 4 * inputs * row + 4 * c + n % 4;
    const int32_t inside = bytes ? 4 * (n % 4) + c % 4 : 4 * (c % 4) + n % 4;
    return 16 * input_quads * row + 16 * (c / 4) + inside;
  }

  int32_t outputs, inputs, cells, output_quads, input_quads;
  bool is_grouped;
};

template <typename T>
T* data_of(kelp_net* net, const kelp_tensor& t) {
  return reinterpret_cast<T*>(net->const_base + t.data);
}

// Replaces a constant's block by one with new contents.
uint32_t replace_block(kelp_net* net, kelp_tensor* t, uint32_t old_bytes, const void* data,
                       uint32_t bytes) {
  const uint32_t offset = kelp_pool_alloc(net, const_pool, bytes);
  if (!offset) return kelp_no_memory;
  std::memcpy(reinterpret_cast<void*>(net->const_base + offset), data, bytes);
  kelp_pool_free(net, const_pool, t->data, old_bytes);
  t->data = offset;
  return kelp_ok;
}

template <typename To, typename From, typename Convert>
uint32_t pack(kelp_net* net, kelp_tensor* t, int32_t groups, To fill, Convert&& convert) {
  const weight_view view(*t, groups);
  std::vector<To> packed(view.packed_count(), fill);
  const From* source = data_of<From>(net, *t);
  for (int32_t n = 0; n < view.outputs; ++n) {
    for (int32_t c = 0; c < view.inputs; ++c) {
      for (int32_t k = 0; k < view.cells; ++k) {
        packed[view.place(n, c, k, sizeof(To) == 1)] = convert(*source++);
      }
    }
  }
  return replace_block(net, t, view.count() * sizeof(From), packed.data(),
                       view.packed_count() * sizeof(To));
}

void prepare_bias(kelp_net* net, const kelp_tensor& weights, kelp_tensor* bias,
                  const kelp_tensor& in, bool whole) {
  const weight_view view(weights, 1);
  const auto* codes = data_of<uint8_t>(net, weights);
  const int32_t per_output = view.inputs * view.cells;
  for (int32_t n = 0; n < view.outputs; ++n) {
    void* at = data_of<int32_t>(net, *bias) + n;
    int32_t value;
    std::memcpy(&value, at, sizeof value);
    if (bias->dtype == kelp_f32) {
      float real;
      std::memcpy(&real, at, sizeof real);
      value = static_cast<int32_t>(std::lround(real / (in.scale * weights.scale)));
    }
    int32_t sum = weights.zero_point * per_output;
    for (int32_t i = 0; i < per_output; ++i) sum -= codes[n * per_output + i];
    if (whole) value += sum * in.zero_point;
    std::memcpy(at, &value, sizeof value);
  }
  bias->zero_point = 0;
  bias->dtype = kelp_i32;
  bias->scale = in.scale * weights.scale;
}

}  // namespace

uint32_t kelp_vk_pack(kelp_net* net, kelp_tensor* weights, kelp_tensor* bias, const kelp_tensor& in,
                      uint32_t dtype, int32_t groups, bool whole) {
  if (weights->dtype == kelp_u8) {
    if (bias) prepare_bias(net, *weights, bias, in, whole);
    return pack<uint8_t, uint8_t>(net, weights, groups, static_cast<uint8_t>(weights->zero_point),
                                  [](uint8_t code) { return code; });
  }
  if (weights->dtype == kelp_f16) {
    return pack<uint16_t, uint16_t>(net, weights, groups, 0, [](uint16_t half) { return half; });
  }
  if (weights->dtype != kelp_f32) return kelp_unsupported;
  if (dtype != kelp_f16) {
    return pack<float, float>(net, weights, groups, 0, [](float value) { return value; });
  }
  const uint32_t status = pack<uint16_t, float>(net, weights, groups, 0, kelp_f32_to_f16);
  weights->dtype = kelp_f16;
  return status;
}

uint32_t kelp_vk_halve(kelp_net* net, kelp_tensor* t) {
  if (t->dtype != kelp_f32) return kelp_ok;
  const kelp_dims& d = t->dims;
  const int32_t count = d.n * d.c * d.h * d.w * d.d;
  std::vector<uint16_t> halves(count);
  kelp_f32_to_f16_array(halves.data(), data_of<float>(net, *t), count);
  const uint32_t status =
      replace_block(net, t, 4 * halves.size(), halves.data(), 2 * halves.size());
  if (!status) t->dtype = kelp_f16;
  return status;
}
