// GpuFusionRun: luma of two or three frames. Kernels that take four samples of a row
// an item stop at the end of the shorter line.

// Halves a plane.
kernel void HDRFUNC_14(global short* pSrc, global short* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  const int last = Src_Height - 1;
  const int sum = AroundColumn(pSrc + clamp(2 * y - 1, 0, last) * Src_Pitch, 2 * x, Src_Width) +
                  6 * AroundColumn(pSrc + min(2 * y, last) * Src_Pitch, 2 * x, Src_Width) +
                  AroundColumn(pSrc + min(2 * y + 1, last) * Src_Pitch, 2 * x, Src_Width);
  pDst[y * Dst_Pitch + x] = (short)(sum >> 6);
}

// Five samples around a column, weighted 1 4 6 4 1.
int AroundColumn5(Plane row, int x, int width) {
  const int last = width - 1;
  return row[clamp(x - 2, 0, last)] + 4 * row[clamp(x - 1, 0, last)] + 6 * row[min(x, last)] +
         4 * row[min(x + 1, last)] + row[min(x + 2, last)];
}

// The same, more smoothly.
kernel void HDRFUNC_15(global short* pSrc, global short* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  const int last = Src_Height - 1;
  const int sum =
      AroundColumn5(pSrc + clamp(2 * y - 2, 0, last) * Src_Pitch, 2 * x, Src_Width) +
      4 * AroundColumn5(pSrc + clamp(2 * y - 1, 0, last) * Src_Pitch, 2 * x, Src_Width) +
      6 * AroundColumn5(pSrc + min(2 * y, last) * Src_Pitch, 2 * x, Src_Width) +
      4 * AroundColumn5(pSrc + min(2 * y + 1, last) * Src_Pitch, 2 * x, Src_Width) +
      AroundColumn5(pSrc + min(2 * y + 2, last) * Src_Pitch, 2 * x, Src_Width);
  pDst[y * Dst_Pitch + x] = (short)((sum + 128) >> 8);
}

// Widens 16 x 2 bytes an item.
kernel void HDRFUNC_16(global uchar* pSrc, global short* pDst, int src_pitch, int dst_pitch,
                       int scalebit) {
  const int first = get_global_id(0) * 16;
  const int end = min(first + 16, min(src_pitch, dst_pitch));
  for (int y = get_global_id(1) * 2, i = 0; i < 2; ++y, ++i) {
    const global uchar* from = pSrc + y * src_pitch;
    global short* to = pDst + y * dst_pitch;
    if (end == first + 16) {
      *(global Shorts16*)(to + first) = convert_short16(*(const global Bytes16*)(from + first))
                                        << (short)scalebit;
    } else {
      for (int x = first; x < end; ++x) to[x] = (short)(from[x] << scalebit);
    }
  }
}

// Copies a plane, four samples an item.
kernel void HDRFUNC_30(global short* pSrc, global short* pDst, int Width, int Height, int Pitch) {
  const int x = get_global_id(0) * 4;
  const int at = get_global_id(1) * Pitch + x;
  StoreShorts(pDst + at, LoadShorts(pSrc + at, Width - x), Width - x);
}

// Takes samples deeper than 8 bits to 12 bits, four an item.
kernel void HDRFUNC_51(global short* pSrc, global short* pDst, int Src_Pitch, int Dst_Pitch,
                       int shiftBit) {
  const int x = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int left = min(Src_Pitch, Dst_Pitch) - x;
  const int4 value = LoadShorts(pSrc + y * Src_Pitch + x, left);
  StoreShorts(pDst + y * Dst_Pitch + x, shiftBit < 0 ? value >> -shiftBit : value << shiftBit,
              left);
}

// Weights of three frames. The planes of the low and the third one come with how far
// the frame may be used, 0 to 128.
#define WEIGH_THREE(name, Sample)                                                                  \
  kernel void name(global Sample* pNorm, global Sample* pLow, global Sample* pOver,                \
                   global short* pNormWeight, global short* pLowWeight, global short* pOverWeight, \
                   read_only image2d_t pNormTable, read_only image2d_t pLowTable,                  \
                   read_only image2d_t pOverTable, int Img_Pitch, int Weight_Pitch,                \
                   int bitShift) {                                                                 \
    const int from = get_global_id(1) * Img_Pitch + get_global_id(0);                              \
    const int to = get_global_id(1) * Weight_Pitch + get_global_id(0);                             \
    StoreThree(Signed(pNormTable, pNorm[from], 0),                                                 \
               (pLowWeight[to] * Signed(pLowTable, pLow[from], 0)) >> 7,                           \
               (pOverWeight[to] * Signed(pOverTable, pOver[from], 0)) >> 7, &pNormWeight[to],      \
               &pLowWeight[to], &pOverWeight[to]);                                                 \
  }
WEIGH_THREE(HDRFUNC_52, short)
WEIGH_THREE(HDRFUNC_53, uchar)

// Weights of two frames. refWeight comes with how far the reference frame is held, 0 to
// 255, lowWeight with how far the low one may be used, 0 to 128. In the zigzag mask the
// low frame counts as if it were brighter, and the reference frame steps back.
void WeighPair(int ref, int low, int mask, global short* refWeight, global short* lowWeight,
               read_only image2d_t refTable, read_only image2d_t lowTable,
               read_only image2d_t brightTable, read_only image2d_t maskTable, int dataBit,
               int lowScale) {
  const int lowMap = *lowWeight;
  const int trust = (256 - *refWeight) * lowMap;
  const int brightened = min((low * lowScale + 128) >> 8, (1 << dataBit) - 1);
  const int lowShare = (trust * Signed(lowTable, low, 0)) >> 15;
  const int brightShare = (trust * Signed(brightTable, brightened, 0)) >> 15;
  const int outside = Signed(maskTable, mask, 0);
  const int inside = ((4096 - outside) * brightShare + 2048) >> 12;
  const int rest =
      ((4095 - lowShare - brightShare) * (128 - lowMap) + Signed(refTable, ref, 0) * lowMap + 64) >>
      7;
  const int refShare = (rest * outside + 2048) >> 12;
  StorePair(refShare, lowShare + ((inside * lowScale + 128) >> 8), inside + lowShare + refShare,
            refWeight, lowWeight);
}

#define WEIGH_PAIR(name, Sample)                                                               \
  kernel void name(global Sample* pNorm, global Sample* pLow, global short* pNormWeight,       \
                   global short* pLowWeight, global uchar* pZigZagMask,                        \
                   read_only image2d_t pNormTable, read_only image2d_t pLowTable,              \
                   read_only image2d_t pLowTable2, read_only image2d_t pZigZagTable,           \
                   int Img_Pitch, int Weight_Pitch, int Mask_Pitch, int bitShift, int dataBit, \
                   int extraLowScale) {                                                        \
    const int x = get_global_id(0);                                                            \
    const int y = get_global_id(1);                                                            \
    const int from = y * Img_Pitch + x;                                                        \
    const int to = y * Weight_Pitch + x;                                                       \
    WeighPair(pNorm[from], pLow[from], pZigZagMask[y * Mask_Pitch + x], &pNormWeight[to],      \
              &pLowWeight[to], pNormTable, pLowTable, pLowTable2, pZigZagTable, dataBit,       \
              extraLowScale);                                                                  \
  }
WEIGH_PAIR(HDRFUNC_54, short)
WEIGH_PAIR(HDRFUNC_55, uchar)

// The same for scenes that are weighed by colour instead of the mask.
void WeighPairByColour(int3 ref, int3 low, global short* refWeight, global short* lowWeight,
                       read_only image2d_t refTable, read_only image2d_t lowTable,
                       read_only image2d_t saturationTable, int dataBit) {
  const int lowMap = *lowWeight;
  const int2 weight = WeighByColour((int2)(Signed(refTable, ref.x, 0), Signed(lowTable, low.x, 0)),
                                    ref, low, saturationTable, dataBit);
  const int lowShare = ((256 - *refWeight) * lowMap * weight.y) >> 15;
  const int refShare = (64 + weight.x * lowMap + (4095 - lowShare) * (128 - lowMap)) >> 7;
  StorePair(refShare, lowShare, refShare + lowShare, refWeight, lowWeight);
}

#define WEIGH_PAIR_BY_COLOUR(name, Sample)                                                     \
  kernel void name(global Sample* pNormY, int UV_offsetnorm, global Sample* pLowY,             \
                   int UV_offsetlow, global short* pNormWeight, global short* pLowWeight,      \
                   read_only image2d_t pNormTable, read_only image2d_t pLowTable,              \
                   read_only image2d_t pSTable, int Img_Pitch, int Weight_Pitch, int bitShift, \
                   int dataBit, int DataOrder) {                                               \
    const int x = get_global_id(0);                                                            \
    const int y = get_global_id(1);                                                            \
    const int neutral = 1 << (dataBit - 1);                                                    \
    const int from = y * Img_Pitch + x;                                                        \
    const int to = y * Weight_Pitch + x;                                                       \
    const global Sample* norm = pNormY + UV_offsetnorm + (y / 2) * Img_Pitch + (x & ~1);       \
    const global Sample* low = pLowY + UV_offsetlow + (y / 2) * Img_Pitch + (x & ~1);          \
    WeighPairByColour(                                                                         \
        (int3)(pNormY[from], norm[DataOrder] - neutral, norm[1 - DataOrder] - neutral),        \
        (int3)(pLowY[from], low[DataOrder] - neutral, low[1 - DataOrder] - neutral),           \
        &pNormWeight[to], &pLowWeight[to], pNormTable, pLowTable, pSTable, dataBit);           \
  }
WEIGH_PAIR_BY_COLOUR(HDRFUNC_81, uchar)
WEIGH_PAIR_BY_COLOUR(HDRFUNC_82, short)

// Adds a frame's weighted detail to the blended level: what pImgUp shows beyond the
// coarser pImgDown, 2 x 2 samples an item.
kernel void HDRFUNC_46(global short* pImgDown, global short* pImgUp, global short* pWeight,
                       global short* pFusion, int Down_Width, int Down_Height, int Down_Pitch,
                       int Up_Width, int Up_Height, int Up_Pitch, int Weight_Pitch,
                       int Fusion_Pitch, int add_flag, int max_value_half, int max_depth) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  AddDetail(Expand(pImgDown, Down_Width, Down_Height, Down_Pitch, x, y, 1), x, y, pImgUp, Up_Pitch,
            pWeight, Weight_Pitch, pFusion, Fusion_Pitch, Up_Width, Up_Height, add_flag,
            max_value_half, max_depth);
}

// The same for the coarsest level.
kernel void HDRFUNC_47(global short* pSrc, global short* pWeight, global short* pFusion,
                       int Src_Width, int Src_Height, int Src_Pitch, int Weight_Pitch,
                       int Fusion_Pitch, int add_flag, int max_value_half, int max_depth) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  const int weight = pWeight[y * Weight_Pitch + x];
  const int share = (pSrc[y * Src_Pitch + x] * weight + max_value_half) >> max_depth;
  global short* sum = &pFusion[y * Fusion_Pitch + x];
  *sum = (short)(add_flag ? *sum + share : share);
}

// Adds the coarser level to a finer one, 2 x 2 samples an item.
kernel void HDRFUNC_48(global short* pImgDown, global short* pImgUp, int Down_Width,
                       int Down_Height, int Down_Pitch, int Up_Width, int Up_Height, int Up_Pitch,
                       float fScale) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  AddCoarse(Expand(pImgDown, Down_Width, Down_Height, Down_Pitch, x, y, 0), x, y, pImgUp, pImgUp,
            Up_Pitch, Up_Width, Up_Height, (int)fScale, 0);
}

// Brings a level that overshoots back into range, four samples an item.
kernel void HDRFUNC_19(global short* pSrc, global short* pDst, int width, int height, int pitch,
                       int i32a, int i32b) {
  const int x = get_global_id(0) * 4;
  const int at = get_global_id(1) * pitch + x;
  const int4 scaled = (LoadShorts(pSrc + at, width - x) * i32a + 128) >> 8;
  StoreShorts(pDst + at, i32b + scaled, width - x);
}

// Where the low frame shows more than the fused picture, highlights move towards it.
short ProtectHighlight(int value, int low, int refWeight) {
  if (low <= 2048 || value >= low) return (short)value;
  const int target = ((low - 2048) * low + (4096 - low) * value + 1024) >> 11;
  const int sum = refWeight * value + (4096 - refWeight) * target;
  return sum < -2048 ? 0 : (short)min((sum + 2048) >> 12, 4096);
}

#define PROTECT_HIGHLIGHTS(name, Sample)                                                           \
  kernel void name(global short* pFusion, global Sample* pLow, global short* pWeight, int Width,   \
                   int Height, int FusionPitch, int LowPitch, int fusionBit, int dataBit) {        \
    const int at = get_global_id(1) * FusionPitch + get_global_id(0);                              \
    const int low = pLow[get_global_id(1) * LowPitch + get_global_id(0)];                          \
    pFusion[at] = ProtectHighlight(pFusion[at], ShiftLeft(low, fusionBit - dataBit), pWeight[at]); \
  }
PROTECT_HIGHLIGHTS(HDRFUNC_79, uchar)
PROTECT_HIGHLIGHTS(HDRFUNC_80, short)

// Write the fused luma into the output, four samples an item.
kernel void HDRFUNC_49(global short* pSrc, global uchar* pDst, int Src_Pitch, int Dst_Pitch,
                       int scaleBit) {
  const int x = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int left = min(Src_Pitch, Dst_Pitch) - x;
  StoreBytes(pDst + y * Dst_Pitch + x,
             RoundShiftFour(LoadShorts(pSrc + y * Src_Pitch + x, left), scaleBit), left);
}
kernel void HDRFUNC_50(global short* pSrc, global short* pDst, int Src_Pitch, int Dst_Pitch,
                       int scaleBit, int minT, int maxT) {
  const int x = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int left = min(Src_Pitch, Dst_Pitch) - x;
  const int4 value = RoundShiftFour(LoadShorts(pSrc + y * Src_Pitch + x, left), scaleBit);
  StoreShorts(pDst + y * Dst_Pitch + x, clamp(value, minT, maxT), left);
}

// The luminance adjustment: weights of the fused level and of its copy that is matched
// to the reference frame. In portraits the copy counts more.
kernel void HDRFUNC_76(global short* pRef, global short* pFusion, global uchar* pPortrait,
                       global short* pWeightRef, global short* pWeightFusion,
                       read_only image2d_t pRefTable, read_only image2d_t pFusionTable,
                       read_only image2d_t pPortraitTable, int pitch, int mpitch, int databit) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  const int at = y * pitch + x;
  const int portrait = pPortrait[y * mpitch + x];
  int matched = Signed(pRefTable, pRef[at], 0);
  int fused = Signed(pFusionTable, pFusion[at], 0);
  if (portrait != 0) {
    matched =
        ((256 - portrait) * matched + portrait * Signed(pPortraitTable, pRef[at], 0) + 128) >> 8;
    fused = ((256 - portrait) * fused + portrait * (4096 - matched) + 128) >> 8;
  }
  StorePair(matched, fused, matched + fused, &pWeightRef[at], &pWeightFusion[at]);
}

// The adjusted level, in range. Four samples an item here and below.
kernel void HDRFUNC_77(global short* pFusion, global short* pOriImg, global short* pNewImg,
                       int Ori_pitch, int New_Pitch, int dataBit) {
  const int x = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int left = min(Ori_pitch, New_Pitch) - x;
  const int4 value = LoadShorts(pFusion + y * Ori_pitch + x, left);
  StoreShorts(pNewImg + y * New_Pitch + x, clamp(value, 0, (1 << dataBit) - 1), left);
}

// Takes ratio / 256 of the way from the fused level to the adjusted one.
kernel void HDRFUNC_78(global short* pNewImg, global short* pFusion, int New_Pitch, int Dst_Pitch,
                       int dataBit, int ratio) {
  const int x = get_global_id(0) * 4;
  const int y = get_global_id(1);
  const int left = min(New_Pitch, Dst_Pitch) - x;
  global short* fused = pFusion + y * Dst_Pitch + x;
  const int4 value = LoadShorts(fused, left);
  const int4 way = LoadShorts(pNewImg + y * New_Pitch + x, left) - value;
  StoreShorts(fused, value + ((way * ratio + 128) >> 8), left);
}

// The tone curve, except in portraits.
kernel void HDRFUNC_72(global short* pi16Fusion, global uchar* pKeepMask,
                       read_only image2d_t pFinalTable, int Fusion_Pitch, int Mask_Pitch,
                       int maxValue_1, int maskHalfVal, int maskScale) {
  const int x = get_global_id(0);
  const int y = get_global_id(1);
  const int keep = pKeepMask[y * Mask_Pitch + x];
  global short* sample = &pi16Fusion[y * Fusion_Pitch + x];
  const int value = clamp((int)*sample, 0, maxValue_1);
  const int toned = Unsigned(pFinalTable, value);
  *sample = (short)((keep * value + ((1 << maskScale) - keep) * toned + maskHalfVal) >> maskScale);
}
