// A function with constants for each channel: compute(value, quad).
void main() {
  const ivec3 at = ivec3(gl_GlobalInvocationID);
  if (any(greaterThanEqual(at, ivec3(push.w, push.h, push.planes)))) return;
  const int quad = at.z / push.depth % ((push.channels + 3) / 4);
#if defined(IS_QUANTISED)
  const vec4 real = compute(to_real(source(at), push.scale_in, push.zero_in), quad);
  result(at, keep_channels(to_code(real, push.scale_out, push.zero_out), quad, push.channels));
#else
  result(at, keep_channels(compute(source(at), quad), quad, push.channels));
#endif
}
