// Kernels that the program names and no stage launches.

kernel void HDRFUNC_3(global uchar* pSrcY, global uchar* pSrcUV, global uchar* pDstY,
                      global uchar* pDstU, global uchar* pDstV, int Src_Width, int Src_Height,
                      int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int rect_top,
                      int rect_left, int flag) {}

kernel void HDRFUNC_4(global uchar* src_ptr, global uchar* dst_ptr, int src_step, int src_cols,
                      int src_rows, int dst_step, int dst_cols, int dst_rows) {}

kernel void HDRFUNC_5(global uchar* pSrc, global uchar* pDst, read_only image2d_t pTable, int width,
                      int height, int Src_Pitch, int Dst_Pitch) {}

kernel void HDRFUNC_7(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                      int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int rect_top,
                      int rect_bottom, int rect_left, int rect_right) {}

kernel void HDRFUNC_8(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                      int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int rect_top,
                      int rect_bottom, int rect_left, int rect_right) {}

kernel void HDRFUNC_13(global uchar* pSrcY, global uchar* pSrcU, global uchar* pSrcV,
                       global uchar* pDstR, global uchar* pDstG, global uchar* pDstB, int width,
                       int height, int pitch, int srcbit, int dstbit, int fusionbit) {}

kernel void HDRFUNC_17(global short* pSrc0, global short* pSrc1, global short* pDst, int width,
                       int height, int pitch) {}

kernel void HDRFUNC_18(global short* pSrc0, global short* pSrc1, global short* pDst, int width,
                       int height, int pitch) {}

kernel void HDRFUNC_20(global short* pFusionData, global short* pLowData, global uchar* pGhost,
                       int width, int height, int pitch, int bitShift, int i32AvgFusion,
                       int i32Diff) {}

kernel void HDRFUNC_29(global uchar* pNorm, global uchar* pLow, global uchar* pOver,
                       global uchar* pBrightLow, global short* pWeiNorm, global short* pWeiLow,
                       global short* pWeiOver, global short* pWeiBrightLow,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pOverTable, read_only image2d_t pBrightTable,
                       int Norm_Pitch, int Low_Pitch, int Over_Pitch, int Bright_Pitch,
                       int Weight_Pitch, int dataBit) {}

kernel void HDRFUNC_31(global uchar* pNormImg, global uchar* pLowImg, global uchar* pOverImg,
                       global uchar* pHalfNormImg, global uchar* pHalfLowImg,
                       global uchar* pHalfOverImg, global uchar* pGhost, global short* pWeightNorm,
                       global short* pWeightLow, global short* pWeightOver,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pOverTable, read_only image2d_t pNormTableP,
                       read_only image2d_t pLowTableP, read_only image2d_t pOverTableP,
                       int Norm_Pitch, int Low_Pitch, int Over_Pitch, int halfPitch, int dataBit) {}

kernel void HDRFUNC_32(global int* pSrc, global short* pDst, int Src_Pitch, int Dst_Pitch,
                       int BitShift) {}

kernel void HDRFUNC_36(read_only image2d_t pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int PadSize) {}

kernel void HDRFUNC_37(global uchar* pSrc, read_only image2d_t pLutTable,
                       read_only image2d_t pGaussKernel, global uchar* pDst, int Src_Pitch,
                       int Dst_Pitch, int PadSize) {}

kernel void HDRFUNC_38(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {}

kernel void HDRFUNC_39(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {}

kernel void HDRFUNC_41(global uchar* src_ptr, global uchar* dst_ptr, int src_step, int src_cols,
                       int src_rows, int dst_step, int dst_cols, int dst_rows, int ValOffset) {}

kernel void HDRFUNC_42(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int rect_top,
                       int rect_left) {}

kernel void HDRFUNC_61(global short* pLowY, global short* pLowU, global short* pLowV,
                       global short* pFusionY, int Pitch, int dataBit, float fWeight) {}

kernel void HDRFUNC_69(global uchar* pSrc, global uchar* pDst, global uchar* pMask,
                       read_only image2d_t pWeightX, read_only image2d_t pWeightY,
                       read_only image2d_t pTableX, read_only image2d_t pTableY,
                       read_only image2d_t pHistTable, int Src_Pitch, int Dst_Pitch, int Mask_Pitch,
                       int x_block_size, int y_block_size, int blocknum, int maxVal_1, int total) {}

kernel void HDRFUNC_70(global uchar* src_ptr, int src_step, int src_rows, int src_cols,
                       global int* histptr, int total, int MaxComputeUnit, int MaxWGS) {}

kernel void HDRFUNC_71(global int* ghist, global int* histptr, int MaxComputeUnit, int MaxWGS) {}

kernel void HDRFUNC_75(global uchar* pSrc, global uchar* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch, int rect_top,
                       int rect_left) {}
