// GpuFusionUV: chroma of two or three frames, at chroma size. Weights come with how
// far the frame may be used, 0 to 128; the reference frame's in the fusion of two with
// how far it is held, 0 to 255.

// A frame's planes at chroma size. DataOrder is the place of U in a pair.
#define HALVE_FRAME(name, Sample)                                                                 \
  kernel void name(global Sample* pFullY, int UV_offset, global short* pHalfY,                    \
                   global short* pHalfU, global short* pHalfV, int FullY_Pitch, int FullUV_Pitch, \
                   int Half_Pitch, int DataOrder) {                                               \
    const int x = get_global_id(0);                                                               \
    const int y = get_global_id(1);                                                               \
    const int to = y * Half_Pitch + x;                                                            \
    const global Sample* pair = pFullY + UV_offset + y * FullUV_Pitch + 2 * x;                    \
    pHalfY[to] = pFullY[2 * (y * FullY_Pitch + x)];                                               \
    pHalfU[to] = pair[DataOrder];                                                                 \
    pHalfV[to] = pair[1 - DataOrder];                                                             \
  }
HALVE_FRAME(HDRFUNC_56, short)
HALVE_FRAME(HDRFUNC_57, uchar)

// The fused luma at chroma size, two samples an item.
#define HALVE_LUMA(name, Sample)                                                                  \
  kernel void name(global Sample* pFullY, global short* pHalfY, int Full_Pitch, int Half_Pitch) { \
    const int first = get_global_id(0) * 2;                                                       \
    const int y = get_global_id(1);                                                               \
    for (int x = first; x < min(first + 2, Half_Pitch); ++x) {                                    \
      pHalfY[y * Half_Pitch + x] = pFullY[2 * (y * Full_Pitch + x)];                              \
    }                                                                                             \
  }
HALVE_LUMA(HDRFUNC_58, short)
HALVE_LUMA(HDRFUNC_59, uchar)

// The weight of the brightest component of a pixel's colour, luma included.
int WeightOfColour(read_only image2d_t table, int y, int u, int v, int dataBit) {
  const int neutral = 1 << (dataBit - 1);
  const int3 colour = YuvToBgr(y, u - neutral, v - neutral);
  const int brightest = max(max(y, colour.x), max(colour.y, colour.z));
  return Signed(table, clamp(brightest, 0, (1 << dataBit) - 1), 0);
}

kernel void HDRFUNC_66(global short* pWeight0, global short* pWeight1, global short* pWeight2,
                       global short* pSrcY0, global short* pSrcY1, global short* pSrcY2,
                       global short* pSrcU0, global short* pSrcU1, global short* pSrcU2,
                       global short* pSrcV0, global short* pSrcV1, global short* pSrcV2,
                       read_only image2d_t pTable0, read_only image2d_t pTable1,
                       read_only image2d_t pTable2, int Weight_Pitch, int Y_Pitch, int U_Pitch,
                       int V_Pitch, int dataBit, int bitShift) {
  const int x = get_global_id(0);
  const int row = get_global_id(1);
  const int at = row * Weight_Pitch + x;
  const int y = row * Y_Pitch + x;
  const int u = row * U_Pitch + x;
  const int v = row * V_Pitch + x;
  const int ref = WeightOfColour(pTable0, pSrcY0[y], pSrcU0[u], pSrcV0[v], dataBit);
  const int low = WeightOfColour(pTable1, pSrcY1[y], pSrcU1[u], pSrcV1[v], dataBit);
  const int third = WeightOfColour(pTable2, pSrcY2[y], pSrcU2[u], pSrcV2[v], dataBit);
  StoreThree(ref, (pWeight1[at] * low) >> 7, (pWeight2[at] * third) >> 7, &pWeight0[at],
             &pWeight1[at], &pWeight2[at]);
}

// Turns the weights by exposure or colour into those of the fusion of two. Leaves in
// refY how far the pixel keeps the reference frame's colours, 0 to 256.
void WeighChromaPair(int2 weight, int portraitWeight, global short* refY, global short* refWeight,
                     global short* lowWeight) {
  const int keep = *refWeight;
  const int lowMap = *lowWeight;
  const int factor = keep > 224 ? 256 : keep * 8 / 7;
  if (factor > 0) {
    weight.x = (factor * portraitWeight + (256 - factor) * weight.x + 128) >> 8;
    weight.y = ((4095 - weight.x) * factor + (256 - factor) * weight.y + 128) >> 8;
  }
  const int low = (weight.y * lowMap) >> 7;
  const int ref = ((4095 - low) * (128 - lowMap) + weight.x * lowMap + 64) >> 7;
  StorePair(ref, low, ref + low, refWeight, lowWeight);
  *refY = (short)factor;
}

kernel void HDRFUNC_67(global short* pWeight0, global short* pWeight1, global short* pSrcY0,
                       global short* pSrcY1, global short* pSrcU0, global short* pSrcU1,
                       global short* pSrcV0, global short* pSrcV1, global short* pZigZagMask,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pLowTable2, read_only image2d_t pPortraitTable,
                       read_only image2d_t pZigZagTable2, int Weight_Pitch, int Y_Pitch,
                       int U_Pitch, int V_Pitch, int mask_Pitch, int dataBit, int bitShift,
                       int extraLowScale) {
  const int at = get_global_id(1) * Weight_Pitch + get_global_id(0);
  const int y = get_global_id(1) * Y_Pitch + get_global_id(0);
  const int ref = pSrcY0[y];
  WeighChromaPair((int2)(Signed(pNormTable, ref, 0), Signed(pLowTable, pSrcY1[y], 0)),
                  Signed(pPortraitTable, ref, 0), &pSrcY0[y], &pWeight0[at], &pWeight1[at]);
}

// The same for scenes that are weighed by colour.
kernel void HDRFUNC_83(global short* pWeight0, global short* pWeight1, global short* pSrcY0,
                       global short* pSrcY1, global short* pSrcU0, global short* pSrcU1,
                       global short* pSrcV0, global short* pSrcV1, read_only image2d_t pTable0,
                       read_only image2d_t pTable1, read_only image2d_t pTable2,
                       read_only image2d_t pSTable, int Weight_Pitch, int Y_Pitch, int U_Pitch,
                       int V_Pitch, int dataBit, int bitShift) {
  const int x = get_global_id(0);
  const int row = get_global_id(1);
  const int at = row * Weight_Pitch + x;
  const int y = row * Y_Pitch + x;
  const int u = row * U_Pitch + x;
  const int v = row * V_Pitch + x;
  const int neutral = 1 << (dataBit - 1);
  const int3 ref = (int3)(pSrcY0[y], pSrcU0[u] - neutral, pSrcV0[v] - neutral);
  const int3 low = (int3)(pSrcY1[y], pSrcU1[u] - neutral, pSrcV1[v] - neutral);
  const int2 exposure = (int2)(Signed(pTable0, ref.x, 0), Signed(pTable1, low.x, 0));
  WeighChromaPair(WeighByColour(exposure, ref, low, pSTable, dataBit), Signed(pTable2, ref.x, 0),
                  &pSrcY0[y], &pWeight0[at], &pWeight1[at]);
}

// Lets a frame's colours gain where fusion made it brighter.
kernel void HDRFUNC_60(global short* pLowY, global short* pLowU, global short* pLowV,
                       global short* pFusionY, int Pitch, int dataBit) {
  const int at = get_global_id(1) * Pitch + get_global_id(0);
  const int luma = pLowY[at];
  if (luma < 1) return;
  const int neutral = 1 << (dataBit - 1);
  const int distance = max(abs(pLowU[at] - neutral), abs(pLowV[at] - neutral));
  const int gain = GainWithLuma(luma, pFusionY[at], distance, dataBit);
  pLowU[at] = ScaleChroma(pLowU[at], gain, 0, dataBit);
  pLowV[at] = ScaleChroma(pLowV[at], gain, 0, dataBit);
}

// In the fusion of two, the low frame's colours go along with fWeight of the change in
// luma, except where pMask (0 to 255) holds the reference frame.
kernel void HDRFUNC_84(global short* pLowY, global short* pLowU, global short* pLowV,
                       global short* pFusionY, global uchar* pMask, int Pitch, int dataBit,
                       float fWeight) {
  const int at = get_global_id(1) * Pitch + get_global_id(0);
  const int luma = pLowY[at];
  const int keep = pMask[at];
  const int weight = (int)(fWeight * 256);
  int gain = luma < 1 ? 256 : pFusionY[at] * weight / luma + 256 - weight;
  if (keep != 0) gain = (keep * 256 + 128 + (256 - keep) * gain) >> 8;
  gain = min(gain, 512);
  const int rounding = 1 << (dataBit - 1);
  pLowU[at] = ScaleChroma(pLowU[at], gain, rounding, dataBit);
  pLowV[at] = ScaleChroma(pLowV[at], gain, rounding, dataBit);
}

// Write the weighted chroma into the output. The fusion of three takes it as it is.
#define MIX_THREE(name, Sample)                                                                    \
  kernel void name(global short* pWeight0, global short* pWeight1, global short* pWeight2,         \
                   global short* pSrcU0, global short* pSrcU1, global short* pSrcU2,               \
                   global short* pSrcV0, global short* pSrcV1, global short* pSrcV2,               \
                   global Sample* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,             \
                   int dataBit, int bitShift, int DataOrder) {                                     \
    const int at = get_global_id(1) * Half_Pitch + get_global_id(0);                               \
    const int3 weight = (int3)(pWeight0[at], pWeight1[at], pWeight2[at]);                          \
    const int u = weight.x * pSrcU0[at] + weight.y * pSrcU1[at] + weight.z * pSrcU2[at];           \
    const int v = weight.x * pSrcV0[at] + weight.y * pSrcV1[at] + weight.z * pSrcV2[at];           \
    const int last = (1 << dataBit) - 1;                                                           \
    global Sample* pair = pDstY + UV_offset + get_global_id(1) * Res_Pitch + 2 * get_global_id(0); \
    pair[DataOrder] = (Sample)clamp(RoundShift(u, bitShift), 0, last);                             \
    pair[1 - DataOrder] = (Sample)clamp(RoundShift(v, bitShift), 0, last);                         \
  }
MIX_THREE(HDRFUNC_62, short)
MIX_THREE(HDRFUNC_63, uchar)

// The fusion of two takes it through the saturation curve, as far as `plain` (0 to 256)
// doesn't hold it back. The sum has dataBit + 12 bits, the curve 12.
int Saturate(int sum, int plain, read_only image2d_t curve, int dataBit) {
  const int mean = clamp(RoundShift(sum, dataBit), 0, 4095);
  const int value = (256 - plain) * Unsigned(curve, mean) + ShiftLeft(mean, dataBit - 12) * plain;
  return clamp((value + 128) >> 8, 0, (1 << dataBit) - 1);
}

#define MIX_PAIR(name, Sample)                                                                \
  kernel void name(global short* pWeight0, global short* pWeight1, global short* pSrcU0,      \
                   global short* pSrcU1, global short* pSrcV0, global short* pSrcV1,          \
                   read_only image2d_t pSaturationTable, global short* pSaturationMask,       \
                   global Sample* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,        \
                   int mask_Pitch, int bitShift, int dataBit, int saturationBit, int maskBit, \
                   int DataOrder) {                                                           \
    const int x = get_global_id(0);                                                           \
    const int y = get_global_id(1);                                                           \
    const int at = y * Half_Pitch + x;                                                        \
    const int plain = pSaturationMask[y * mask_Pitch + x];                                    \
    const int u = pWeight0[at] * pSrcU0[at] + pWeight1[at] * pSrcU1[at];                      \
    const int v = pWeight0[at] * pSrcV0[at] + pWeight1[at] * pSrcV1[at];                      \
    global Sample* pair = pDstY + UV_offset + y * Res_Pitch + 2 * x;                          \
    pair[DataOrder] = (Sample)Saturate(u, plain, pSaturationTable, dataBit);                  \
    pair[1 - DataOrder] = (Sample)Saturate(v, plain, pSaturationTable, dataBit);              \
  }
MIX_PAIR(HDRFUNC_64, short)
MIX_PAIR(HDRFUNC_65, uchar)
