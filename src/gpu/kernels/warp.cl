// GpuWarpByMotionField: resamples a frame by one displacement for each block.

// One direction of the grid of block centres, as a sample at `at` sees it. Samples
// between two centres form a run, which is displaced as a whole and kept inside
// the frame.
typedef struct {
  int start, length;   // of the run
  int before, behind;  // block centres on both sides
  int fraction;        // of the way between them, in pixels
} Run;

Run RunAt(int at, int size, int blocks, int shift) {
  const int block = 1 << shift;
  const int centre = block >> 1;
  const int fraction = (at + centre) & (block - 1);
  const int before = (at - centre) >> shift;
  Run run;
  run.start = max(at - fraction, 0);
  run.length = min(at - fraction + block, size) - run.start;
  run.before = max(before, 0);
  run.behind = min(before + 1, blocks - 1);
  run.fraction = fraction;
  return run;
}

// Where the displacement of block centre (column, row) leads from (run start, y).
int2 Corner(read_only image2d_t offsetX, read_only image2d_t offsetY, int column, int row, Run run,
            int y, int width, int height) {
  return (int2)(clamp(run.start + Signed(offsetX, column, row), 0, width - run.length),
                clamp(y + Signed(offsetY, column, row), 0, height - 1));
}

uchar Between(int a, int b, int c, int d, int fx, int fy, int shift) {
  const int above = (a << shift) + (b - a) * fx;
  const int below = (c << shift) + (d - c) * fx;
  const int rounding = (1 << (2 * shift)) >> 1;
  return ToByte(((above << shift) + (below - above) * fy + rounding) >> (2 * shift));
}

// Four pixels of a row an item, and on even rows their two chroma pairs.
kernel void HDRFUNC_6(global uchar* pSrcY, int SrcUV_offset, global uchar* pDstY, int DstUV_offset,
                      read_only image2d_t pi32OffsetX, read_only image2d_t pi32OffsetY, int offsetW,
                      int offsetH, int blockShiftBit, int width, int height, int Src_pitch,
                      int Dst_pitch) {
  const int first = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int shift = blockShiftBit;
  const Run rows = RunAt(y, height, offsetH, shift);
  const global uchar* srcUV = pSrcY + SrcUV_offset;
  global uchar* dstUV = pDstY + DstUV_offset + y / 2 * Dst_pitch;

  Run run = {0, 0, 0, 0, 0};
  int2 a, b, c, d;
  for (int x = first; x < min(first + 4, width); ++x) {
    if (x >= run.start + run.length) {
      run = RunAt(x, width, offsetW, shift);
      a = Corner(pi32OffsetX, pi32OffsetY, run.before, rows.before, run, y, width, height);
      b = Corner(pi32OffsetX, pi32OffsetY, run.behind, rows.before, run, y, width, height);
      c = Corner(pi32OffsetX, pi32OffsetY, run.before, rows.behind, run, y, width, height);
      d = Corner(pi32OffsetX, pi32OffsetY, run.behind, rows.behind, run, y, width, height);
    }
    const int i = x - run.start;
    const int fx = (x + (1 << shift >> 1)) & ((1 << shift) - 1);
    pDstY[y * Dst_pitch + x] = Between(
        pSrcY[a.y * Src_pitch + a.x + i], pSrcY[b.y * Src_pitch + b.x + i],
        pSrcY[c.y * Src_pitch + c.x + i], pSrcY[d.y * Src_pitch + d.x + i], fx, rows.fraction,
        shift);
    if (y % 2 == 0) {
      // Both members of a pair move alike, by the first one's luma column.
      dstUV[x] = Between(srcUV[(a.y >> 1) * Src_pitch + (a.x & ~1) + i],
                         srcUV[(b.y >> 1) * Src_pitch + (b.x & ~1) + i],
                         srcUV[(c.y >> 1) * Src_pitch + (c.x & ~1) + i],
                         srcUV[(d.y >> 1) * Src_pitch + (d.x & ~1) + i], fx - x % 2, rows.fraction,
                         shift);
    }
  }
}
