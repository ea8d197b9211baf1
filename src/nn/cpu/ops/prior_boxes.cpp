// The default boxes of an object detector: a set for every place of a feature map.
#include <cmath>

#include "nn/cpu/operators.h"
#include "nn/cpu/ops/call.h"

namespace {

constexpr int most_sizes = 30;  // as many does a layer hold of each list

bool is_one(float ratio) { return std::abs(double{ratio} - 1.0) < 1e-6; }

struct prior_layer {
  prior_layer(const shape_rule_context& s, const kelp_dims& map, const kelp_dims& image) {
    height = s.w(8) != 0 ? s.w(8).to_float() : static_cast<float>(image.h);
    width = s.w(9) != 0 ? s.w(9).to_float() : static_cast<float>(image.w);
    const auto step = [](float stored, float length, int count) {
      return std::abs(double{stored}) < 1e-6 ? length / static_cast<float>(count) : stored;
    };
    step_h = step(s.f(10), height, map.h);
    step_w = step(s.f(11), width, map.w);
  }
  float height, width, step_h, step_w;
};

template <typename Element>
uint32_t fill(const shape_rule_context& s, const kelp_dims& map, const kelp_dims& image,
              const tensor_view<Element>& out) {
  const prior_layer p(s, map, image);
  const int sizes = s.w(47).v, largest = s.w(78).v, ratios = s.w(109).v;
  const auto is_count = [](int count) { return count >= 0 && count <= most_sizes; };
  if (!is_count(sizes) || !is_count(largest) || !is_count(ratios)) return kelp_bad_argument;
  int boxes = 1 + (largest >= 1);
  for (int i = 0; i < ratios; ++i) boxes += !is_one(s.f(79 + i));
  boxes *= sizes;
  const int64_t values = int64_t{4} * boxes * map.h * map.w;
  if (boxes != s.w(111).v || out.dims.h != values || out.dims.c != 2 || out.dims.w != 1) {
    return kelp_bad_argument;
  }

  const float per_width = 1.0f / p.width, per_height = 1.0f / p.height;
  const bool clips = s.w(113) != 0, one_variance = s.w(16) == 1;
  for (int n = 0; n < out.dims.n; ++n) {
    int next = 0;
    const auto put = [&](float value) {
      out.row(n, 0, next++)[0] = clips ? std::clamp(value, 0.0f, 1.0f) : value;
    };
    for (int y = 0; y < map.h; ++y) {
      const float centre_y = (s.f(110) + static_cast<float>(y)) * p.step_h;
      for (int x = 0; x < map.w; ++x) {
        const float centre_x = (s.f(110) + static_cast<float>(x)) * p.step_w;
        const auto put_box = [&](float half_width, float half_height) {
          put((centre_x - half_width) * per_width);
          put((centre_y - half_height) * per_height);
          put((centre_x + half_width) * per_width);
          put((centre_y + half_height) * per_height);
        };
        for (int k = 0; k < sizes; ++k) {
          const float size = s.f(17 + k);
          put_box(size * 0.5f, size * 0.5f);
          if (largest >= 1) {
            const float between = std::sqrt(s.f(48 + k) * size) * 0.5f;
            put_box(between, between);
          }
          for (int i = 0; i < ratios; ++i) {
            const float ratio = s.f(79 + i);
            if (is_one(ratio)) continue;
            const double root = std::sqrt(double{ratio});
            put_box(0.5f * static_cast<float>(root * size), 0.5f * static_cast<float>(size / root));
          }
        }
      }
    }
    for (int i = 0; i < values; ++i) out.row(n, 1, i)[0] = s.f(one_variance ? 12 : 12 + i % 4);
  }
  return kelp_ok;
}

// The inputs tell sizes only; their data isn't read.
uint32_t run(kelp_net* net, kelp_ref, kelp_ref ref) {
  const auto& layer = *object_at<kelp_layer>(net, ref);
  const kelp_tensor* out = bound_output(net, layer);
  const kelp_tensor* map = tensor_at(net, layer.inputs, 0);
  const kelp_tensor* image = tensor_at(net, layer.inputs, 1);
  if (!out || !map || !image) return kelp_bad_argument;
  if (out->ptr == map->ptr) return kelp_unsupported;
  const shape_rule_context s(net, ref);
  if (out->dtype == kelp_f32) return fill(s, map->dims, image->dims, tensor_view<float>(*out));
  if (out->dtype == kelp_f16) return fill(s, map->dims, image->dims, tensor_view<f16>(*out));
  return kelp_unsupported;
}

}  // namespace

const kelp_op_type cpu_kind20 = {.object_size = 36, .run = run};
