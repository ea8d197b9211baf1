#include "nn/vulkan/weight_planning.h"

#include <cmath>
#include <cstring>
#include <vector>

#include "nn/core/arena.h"
#include "nn/vulkan/packing.h"

namespace {

constexpr kelp_ref const_pool = offsetof(kelp_net, const_pool);

kelp_weight_extents extents_of(const kelp_tensor& t) {
  return {t.dims.c, t.dims.n, t.dims.h * t.dims.w * t.dims.d};
}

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

// Places of channels that don't exist get `fill`.
template <typename To, typename From>
uint32_t pack(kelp_net* net, kelp_tensor* t, int32_t groups, To fill = 0) {
  const kelp_weight_extents e = extents_of(*t);
  const bool is_grouped = groups >= 2;
  const int32_t input_quads = (e.inputs + 3) / 4, output_quads = (e.outputs + 3) / 4;
  const auto count = static_cast<uint32_t>(e.outputs * e.inputs * e.cells);
  const auto packed_count =
      static_cast<uint32_t>(e.cells * output_quads * 4 * (is_grouped ? e.inputs : 4 * input_quads));
  std::vector<To> packed(packed_count, fill);
  const From* source = data_of<From>(net, *t);
  if (is_grouped) {
    kelp_pack_weights_o4(packed.data(), source, e);
  } else if (sizeof(To) == 1) {  // bytes of the same output lie together
    kelp_place_weights(packed.data(), source, e, [&](int32_t o, int32_t i, int32_t s) {
      return ((s * output_quads + o / 4) * input_quads + i / 4) * 16 + o % 4 * 4 + i % 4;
    });
  } else {
    kelp_pack_weights_s_o4i4(packed.data(), source, e);
  }
  return replace_block(net, t, count * sizeof(From), packed.data(), packed_count * sizeof(To));
}

void prepare_bias(kelp_net* net, const kelp_tensor& weights, kelp_tensor* bias,
                  const kelp_tensor& in, bool whole) {
  const kelp_weight_extents e = extents_of(weights);
  const auto* codes = data_of<uint8_t>(net, weights);
  const int32_t per_output = e.inputs * e.cells;
  for (int32_t n = 0; n < e.outputs; ++n) {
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
    return pack<uint8_t, uint8_t>(net, weights, groups, static_cast<uint8_t>(weights->zero_point));
  }
  if (weights->dtype == kelp_f16) return pack<uint16_t, uint16_t>(net, weights, groups);
  if (weights->dtype != kelp_f32) return kelp_unsupported;
  if (dtype != kelp_f16) return pack<float, float>(net, weights, groups);
  const uint32_t status = pack<uint16_t, float>(net, weights, groups);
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
