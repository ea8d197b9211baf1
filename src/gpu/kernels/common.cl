// What the kernels share. The other files of the program follow this one.
//
// Frames have two planes: luma, and from UV_offset on the chroma pairs of 2 x 2
// pixels each. Offsets and pitches count samples of the pointer they go with.
// Kernels that take several pixels an item and know no width stop at the end of
// the shorter line, so they may write into its padding.

// Results are the same as on the host, to the byte.
#pragma OPENCL FP_CONTRACT OFF

constant sampler_t kTableSampler =
    CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;

// Entries of tables with signed and with unsigned values; an index outside takes
// the nearest entry.
int Signed(read_only image2d_t table, int column, int row) {
  return read_imagei(table, kTableSampler, (int2)(column, row)).x;
}
int Unsigned(read_only image2d_t table, int column) {
  return (int)read_imageui(table, kTableSampler, (int2)(column, 0)).x;
}

uchar ToByte(int value) { return (uchar)clamp(value, 0, 255); }

// a where the weight is 0, b where it is 128.
uchar MixBytes(int a, int b, int weight) {
  return ToByte(((128 - weight) * a + weight * b + 64) >> 7);
}
