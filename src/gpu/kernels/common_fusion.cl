// What the kernels of the fusions share.
//
// Pyramid planes hold 12-bit luma or weights of 4096 in signed samples. Coordinates
// outside a plane take its nearest sample.

typedef const global short* Plane;

int ShiftLeft(int value, int bits) { return bits < 0 ? value >> -bits : value << bits; }
int RoundShift(int value, int bits) {
  return bits < 1 ? value << -bits : (value + (1 << (bits - 1))) >> bits;
}
int4 RoundShiftFour(int4 value, int bits) {
  return bits < 1 ? value << -bits : (value + (1 << (bits - 1))) >> bits;
}

// Three samples around a column, weighted 1 6 1.
int AroundColumn(Plane row, int x, int width) {
  const int last = width - 1;
  return row[clamp(x - 1, 0, last)] + 6 * row[min(x, last)] + row[min(x + 1, last)];
}

// One cell of a coarser plane, doubled: the samples (0, 0), (1, 0), (0, 1) and (1, 1)
// of 2 x 2. `rounded` is 1 to round and 0 to truncate.
int4 Expand(Plane plane, int width, int height, int pitch, int x, int y, int rounded) {
  const int right = min(x + 1, width - 1);
  const Plane above = plane + max(y - 1, 0) * pitch;
  const Plane here = plane + y * pitch;
  const Plane below = plane + min(y + 1, height - 1) * pitch;
  const int3 on = (int3)(AroundColumn(above, x, width), AroundColumn(here, x, width),
                         AroundColumn(below, x, width));
  const int3 between =
      (int3)(above[x] + above[right], here[x] + here[right], below[x] + below[right]);
  return (int4)((on.x + 6 * on.y + on.z + 32 * rounded) >> 6,
                (between.x + 6 * between.y + between.z + 8 * rounded) >> 4,
                (on.y + on.z + 8 * rounded) >> 4, (between.y + between.z + 2 * rounded) >> 2);
}

int2 LoadTwo(Plane row, int left) {
  return left > 1 ? convert_int2(*(const global Shorts2*)row) : (int2)(row[0], 0);
}
void StoreTwo(global short* row, int2 value, int left) {
  if (left > 1) {
    *(global Shorts2*)row = convert_short2(value);
  } else {
    row[0] = (short)value.x;
  }
}

// What a coarser level adds to the 2 x 2 samples of its cell (x, y). `fine` and `out` may
// be one plane.
//
// AddDetail: a frame's weighted detail, which is all that `fine` has beyond `coarse`.
void AddDetail(int4 coarse, int x, int y, Plane fine, int finePitch, Plane weight, int weightPitch,
               global short* out, int outPitch, int width, int height, int add, int rounding,
               int bits) {
  const int left = width - 2 * x;
  for (int row = 2 * y; row < min(2 * y + 2, height); ++row) {
    const int2 detail =
        LoadTwo(fine + row * finePitch + 2 * x, left) - (row == 2 * y ? coarse.xy : coarse.zw);
    const int2 share =
        (detail * LoadTwo(weight + row * weightPitch + 2 * x, left) + rounding) >> bits;
    global short* sum = out + row * outPitch + 2 * x;
    StoreTwo(sum, add ? LoadTwo(sum, left) + share : share, left);
  }
}
// AddCoarse: itself, to `fine` times scale / 2^bits.
void AddCoarse(int4 coarse, int x, int y, Plane fine, global short* out, int pitch, int width,
               int height, int scale, int bits) {
  const int left = width - 2 * x;
  for (int row = 2 * y; row < min(2 * y + 2, height); ++row) {
    const int at = row * pitch + 2 * x;
    const int2 own = (LoadTwo(fine + at, left) * scale) >> bits;
    StoreTwo(out + at, (row == 2 * y ? coarse.xy : coarse.zw) + own, left);
  }
}

// A frame's share of 4096 among frames whose weights add up to sum.
short Share(int weight, int sum) { return (short)(((sum >> 1) + weight * 4096) / sum); }

// Where no frame has weight, the reference frame takes all.
void StorePair(int ref, int low, int sum, global short* refWeight, global short* lowWeight) {
  *refWeight = sum < 1 ? 4096 : Share(ref, sum);
  *lowWeight = sum < 1 ? 0 : Share(low, sum);
}
void StoreThree(int ref, int low, int third, global short* refWeight, global short* lowWeight,
                global short* thirdWeight) {
  const int sum = ref + low + third;
  StorePair(ref, low, sum, refWeight, lowWeight);
  *thirdWeight = sum < 1 ? 0 : Share(third, sum);
}

// Blue, green and red; u and v count from neutral.
int3 YuvToBgr(int y, int u, int v) {
  const int luma = (y << 15) + (1 << 14);
  return (int3)(luma + 58065 * u, luma - 11277 * u - 23401 * v, luma + 45941 * v) >> 15;
}

// Chroma times gain / 256, counted from neutral.
short ScaleChroma(int chroma, int gain, int rounding, int dataBit) {
  const int neutral = 1 << (dataBit - 1);
  const int scaled = neutral + ((gain * (chroma - neutral) + rounding) >> 8);
  return (short)clamp(scaled, 0, (1 << dataBit) - 1);
}

// The gain, 256 for 1, of a frame's colours where fusion made it brighter: up to a quarter,
// most for pale colours and nothing for grey and strong ones. `distance` is the colour's
// from neutral; luma is at least 1.
int GainWithLuma(int luma, int fused, int distance, int dataBit) {
  const int pale = 1 << (dataBit - 5);
  const int strong = 1 << (dataBit - 3);
  const int full = 1 << (dataBit - 2);
  const int ratio = clamp(fused * 256 / luma, 256, 512);
  int gain = 256;
  if (distance < pale) {
    gain = (ratio * distance + (pale - distance) * 256) >> (dataBit - 5);
  } else if (distance < strong) {
    gain = ratio;
  } else if (distance < full) {
    gain = (ratio * (full - distance) + (distance - strong) * 256) >> (dataBit - 3);
  }
  return 256 + ((gain - 256) >> 2);
}

// The weights of the reference and the low frame by exposure, replaced by weights for
// saturation where the reference frame is colourful. Pixels are y, u and v.
int2 WeighByColour(int2 exposure, int3 ref, int3 low, read_only image2d_t saturationTable,
                   int bits) {
  const int max_ = (1 << bits) - 1;
  const int3 refBgr = clamp(YuvToBgr(ref.x, ref.y, ref.z), 0, max_);
  const int3 lowBgr = clamp(YuvToBgr(low.x, low.y, low.z), 0, max_);
  const int refTop = max(refBgr.x, max(refBgr.y, refBgr.z));
  const int lowTop = max(lowBgr.x, max(lowBgr.y, lowBgr.z));
  const int refLevel = min(3 * refTop - (refBgr.x + refBgr.y + refBgr.z), max_);
  const int lowLevel = min(3 * lowTop - (lowBgr.x + lowBgr.y + lowBgr.z), max_);
  // Near white, saturation is an effect of clipping and counts down to half.
  const int top = refTop >> (bits - 8);
  const int factor = top < 240 ? 256 : 2168 - 8 * top;
  const int2 saturation = (int2)(Signed(saturationTable, (128 + refLevel * factor) >> 8, 0),
                                 Signed(saturationTable, lowLevel, 0));

  const int spread = refTop - min(refBgr.x, min(refBgr.y, refBgr.z));
  const int share = clamp(spread - (32 << (bits - 8)), 0, 1 << (bits - 3));
  return ((1 << (bits - 4)) + ((1 << (bits - 3)) - share) * exposure + share * saturation) >>
         (bits - 3);
}
