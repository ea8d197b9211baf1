// The cell that a place beside a tensor repeats; below 0 where it has a value of its own.
//   kind  0 constant, 1 reflect, 2 symmetric, 3 replicate
int border_index(int i, int extent, int kind) {
  if (i >= 0 && i < extent) return i;
  if (kind == 0) return -1;
  if (kind == 3) return clamp(i, 0, extent - 1);
  // Symmetric borders repeat the edge itself, reflecting ones start behind it.
  const int period = max(kind == 1 ? 2 * extent - 2 : 2 * extent, 1);
  const int around = (i % period + period) % period;
  if (around < extent) return around;
  return kind == 1 ? period - around : period - 1 - around;
}
ivec2 border_cell(ivec2 at, ivec2 extent, int kind) {
  const ivec2 from = ivec2(border_index(at.x, extent.x, kind), border_index(at.y, extent.y, kind));
  return from.x < 0 || from.y < 0 ? ivec2(-1) : from;
}
