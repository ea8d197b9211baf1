// GpuFusionNormLowOver: luma of a normal, a low and an over exposure.

kernel void HDRFUNC_21(global short* pFusionData, global short* pLowData, global uchar* pGhost,
                       read_only image2d_t pMatchTable, int width, int height, int pitch,
                       int bitShift) {}

kernel void HDRFUNC_25(global short* pSrc, global int* pHist, int width, int height, int pitch,
                       int srcBit, int histBit, int histLength) {}

kernel void HDRFUNC_26(global short* pSrc, read_only image2d_t pHist, global uchar* pDst,
                       int src_pitch, int dst_pitch, int srcBit, int histBit, int histLength) {}

kernel void HDRFUNC_28(global uchar* pNorm, global uchar* pLow, global uchar* pOver,
                       global uchar* pBrightLow, global short* pWeiNorm, global short* pWeiLow,
                       global short* pWeiOver, global short* pWeiBrightLow,
                       global uchar* pZigZagMask, global uchar* pGhost,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pOverTable, read_only image2d_t pBrightTable,
                       int Norm_Pitch, int Low_Pitch, int Over_Pitch, int Bright_Pitch,
                       int Ghost_Pitch, int Weight_Pitch, int dataBit) {}

kernel void HDRFUNC_33(global short* pFusion, global short* pWeight, global short* pImg, int Pitch,
                       int isAdd, int bitShift) {}

kernel void HDRFUNC_34(global short* pImgDown, global short* pImgUp, global short* pWeight,
                       global short* pFusion, int Src_Width, int Src_Height, int Src_Pitch,
                       int Dst_Width, int Dst_Height, int Dst_Pitch, int isAdd, int bitShift) {}

kernel void HDRFUNC_35(global short* pFusion, global short* pSmallWeight, global short* pBigWeight,
                       int BitShift, int multipler, int ScaleShift, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {}

kernel void HDRFUNC_43(global short* src_ptr, global short* dst_ptr, int src_step, int src_cols,
                       int src_rows, int dst_step, int dst_cols, int dst_rows) {}

kernel void HDRFUNC_44(global short* pFusionData, global short* pLowData, global short* pA,
                       global short* pB, global uchar* pGhost, int width, int height, int pitch,
                       int bitShift, int FixShiftA, int FixShiftB) {}
