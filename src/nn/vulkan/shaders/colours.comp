// Colours to luma with chroma, and back. Such a picture has its luma in channel 0 and the
// rows of chroma in channel 1.
#version 450
#extension GL_GOOGLE_include_directive : require
layout(push_constant) uniform push_words { int w, h, quads, own[2], items; } push;
#include "tensors.glsl"
layout(constant_id = 5) const int to_rgb = 0;
layout(constant_id = 6) const int form = 0;  // 0 pairs of V and U, 1 of U and V, 2 planes
layout(constant_id = 7) const int is_bgr = 0;
SOURCE(0, source, ivec2(push.w, push.h))
RESULT(1, result, ivec2(push.w, push.h))

// Planes come with rows of half the width, one behind the other.
float chroma(ivec2 pair, bool is_v, int item) {
  ivec2 at = ivec2(2 * pair.x + int(is_v == (form == 1)), pair.y);
  if (form == 2) {
    const int i = pair.y * (push.w / 2) + pair.x + (is_v ? (push.w / 2) * (push.h / 2) : 0);
    at = ivec2(i % push.w, i / push.w);
  }
  return source(ivec3(min(at, ivec2(push.w, push.h) - 1), item)).y;
}

vec3 rgb_of(ivec2 at, int item) {
  const ivec2 pair = min(at / 2, max(ivec2(push.w, push.h) / 2 - 1, ivec2(0)));
  const float y = source(ivec3(at, item)).x;
  const float u = chroma(pair, false, item) - 128, v = chroma(pair, true, item) - 128;
#if defined(IS_QUANTISED)
  const int luma = int(y) * 65536 + 32768, cu = int(u), cv = int(v);
  return vec3(clamp(ivec3(luma + 91881 * cv, luma - 22544 * cu - 46793 * cv, luma + 116130 * cu) >> 16,
                    0, 255));
#else
  return vec3(y + 1.402 * v, y - (0.34414 * u + 0.71414 * v), y + 1.772 * u);
#endif
}

vec3 yuv_of(ivec2 at, int item) {
  const vec3 c = source(ivec3(min(at, ivec2(push.w, push.h) - 1), item)).xyz;
  const vec3 rgb = is_bgr != 0 ? c.zyx : c;
#if defined(IS_QUANTISED)
  const ivec3 i = ivec3(rgb);
  return vec3(clamp(ivec3(19595 * i.r + 38470 * i.g + 7471 * i.b + 32768,
                          -11056 * i.r - 21712 * i.g + 32768 * i.b + 8421376,
                          32768 * i.r - 27440 * i.g - 5328 * i.b + 8421376) >> 16, 0, 255));
#else
  return floor(clamp(vec3(dot(rgb, vec3(0.299, 0.587, 0.114)),
                          128 + dot(rgb, vec3(-0.1687, -0.3313, 0.5)),
                          128 + dot(rgb, vec3(0.5, -0.4187, -0.0813))), 0.0, 255.0));
#endif
}

// What channel 1 holds at a place. A pair has the chroma of its lower right pixel.
float chroma_at(ivec2 at, int item) {
  const int half_h = push.h / 2;
  if (form == 2) {
    if (at.x >= push.w / 2 || at.y >= 2 * half_h) return 0;
    const bool is_v = at.y >= half_h;
    const vec3 yuv = yuv_of(2 * ivec2(at.x, at.y % max(half_h, 1)) + 1, item);
    return is_v ? yuv.z : yuv.y;
  }
  if (at.y >= half_h || at.x >= push.w / 2 * 2) return 0;
  const vec3 yuv = yuv_of(2 * ivec2(at.x / 2, at.y) + 1, item);
  return (at.x % 2 == 0) == (form == 1) ? yuv.y : yuv.z;
}

void main() {
  const ivec3 first = ivec3(gl_GlobalInvocationID) * ivec3(2, 2, 1);
  if (first.z >= push.items) return;
  for (int i = 0; i < 4; ++i) {
    const ivec2 at = first.xy + ivec2(i % 2, i / 2);
    if (at.x >= push.w || at.y >= push.h) continue;
    if (to_rgb != 0) {
      const vec3 rgb = rgb_of(at, first.z);
      result(ivec3(at, first.z), vec4(is_bgr != 0 ? rgb.zyx : rgb, 0));
    } else {
      result(ivec3(at, first.z), vec4(yuv_of(at, first.z).x, chroma_at(at, first.z), 0, 0));
    }
  }
}
