// Sums over a plane by all invocations of a work group.
shared vec4 partial[gl_WorkGroupSize.x * gl_WorkGroupSize.y];

vec4 sum_of_all(vec4 own) {
  const uint count = gl_WorkGroupSize.x * gl_WorkGroupSize.y;
  barrier();
  partial[gl_LocalInvocationIndex] = own;
  barrier();
  vec4 sum = vec4(0);
  for (uint i = 0; i < count; ++i) sum += partial[i];
  return sum;
}
