// Activations that operators apply to their own results: 1 relu, 2 relu6, 3 slopes.
vec4 activate(vec4 v, int kind, vec4 slopes) {
  if (kind == 1) return max(v, 0.0);
  if (kind == 2) return clamp(v, 0.0, 6.0);
  if (kind == 3) return mix(v, v * slopes, lessThan(v, vec4(0)));
  return v;
}
