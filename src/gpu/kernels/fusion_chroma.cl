// GpuFusionUV: chroma of two or three frames.

kernel void HDRFUNC_56(global short* pFullY, int UV_offset, global short* pHalfY,
                       global short* pHalfU, global short* pHalfV, int FullY_Pitch,
                       int FullUV_Pitch, int Half_Pitch, int DataOrder) {}

kernel void HDRFUNC_57(global uchar* pFullY, int UV_offset, global short* pHalfY,
                       global short* pHalfU, global short* pHalfV, int FullY_Pitch,
                       int FullUV_Pitch, int Half_Pitch, int DataOrder) {}

kernel void HDRFUNC_58(global short* pFullY, global short* pHalfY, int Full_Pitch, int Half_Pitch) {
}

kernel void HDRFUNC_59(global uchar* pFullY, global short* pHalfY, int Full_Pitch, int Half_Pitch) {
}

kernel void HDRFUNC_60(global short* pLowY, global short* pLowU, global short* pLowV,
                       global short* pFusionY, int Pitch, int dataBit) {}

kernel void HDRFUNC_62(global short* pWeight0, global short* pWeight1, global short* pWeight2,
                       global short* pSrcU0, global short* pSrcU1, global short* pSrcU2,
                       global short* pSrcV0, global short* pSrcV1, global short* pSrcV2,
                       global short* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,
                       int dataBit, int bitShift, int DataOrder) {}

kernel void HDRFUNC_63(global short* pWeight0, global short* pWeight1, global short* pWeight2,
                       global short* pSrcU0, global short* pSrcU1, global short* pSrcU2,
                       global short* pSrcV0, global short* pSrcV1, global short* pSrcV2,
                       global uchar* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,
                       int dataBit, int bitShift, int DataOrder) {}

kernel void HDRFUNC_64(global short* pWeight0, global short* pWeight1, global short* pSrcU0,
                       global short* pSrcU1, global short* pSrcV0, global short* pSrcV1,
                       read_only image2d_t pSaturationTable, global short* pSaturationMask,
                       global short* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,
                       int mask_Pitch, int bitShift, int dataBit, int saturationBit, int maskBit,
                       int DataOrder) {}

kernel void HDRFUNC_65(global short* pWeight0, global short* pWeight1, global short* pSrcU0,
                       global short* pSrcU1, global short* pSrcV0, global short* pSrcV1,
                       read_only image2d_t pSaturationTable, global short* pSaturationMask,
                       global uchar* pDstY, int UV_offset, int Res_Pitch, int Half_Pitch,
                       int mask_Pitch, int bitShift, int dataBit, int saturationBit, int maskBit,
                       int DataOrder) {}

kernel void HDRFUNC_66(global short* pWeight0, global short* pWeight1, global short* pWeight2,
                       global short* pSrcY0, global short* pSrcY1, global short* pSrcY2,
                       global short* pSrcU0, global short* pSrcU1, global short* pSrcU2,
                       global short* pSrcV0, global short* pSrcV1, global short* pSrcV2,
                       read_only image2d_t pTable0, read_only image2d_t pTable1,
                       read_only image2d_t pTable2, int Weight_Pitch, int Y_Pitch, int U_Pitch,
                       int V_Pitch, int dataBit, int bitShift) {}

kernel void HDRFUNC_67(global short* pWeight0, global short* pWeight1, global short* pSrcY0,
                       global short* pSrcY1, global short* pSrcU0, global short* pSrcU1,
                       global short* pSrcV0, global short* pSrcV1, global short* pZigZagMask,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pLowTable2, read_only image2d_t pPortraitTable,
                       read_only image2d_t pZigZagTable2, int Weight_Pitch, int Y_Pitch,
                       int U_Pitch, int V_Pitch, int mask_Pitch, int dataBit, int bitShift,
                       int extraLowScale) {}

kernel void HDRFUNC_83(global short* pWeight0, global short* pWeight1, global short* pSrcY0,
                       global short* pSrcY1, global short* pSrcU0, global short* pSrcU1,
                       global short* pSrcV0, global short* pSrcV1, read_only image2d_t pTable0,
                       read_only image2d_t pTable1, read_only image2d_t pTable2,
                       read_only image2d_t pSTable, int Weight_Pitch, int Y_Pitch, int U_Pitch,
                       int V_Pitch, int dataBit, int bitShift) {}

kernel void HDRFUNC_84(global short* pLowY, global short* pLowU, global short* pLowV,
                       global short* pFusionY, global uchar* pMask, int Pitch, int dataBit,
                       float fWeight) {}
