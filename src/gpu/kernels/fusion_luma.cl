// GpuFusionRun: luma of two or three frames.

kernel void HDRFUNC_14(global short* pSrc, global short* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {}

kernel void HDRFUNC_15(global short* pSrc, global short* pDst, int Src_Width, int Src_Height,
                       int Src_Pitch, int Dst_Width, int Dst_Height, int Dst_Pitch) {}

kernel void HDRFUNC_16(global uchar* pSrc, global short* pDst, int src_pitch, int dst_pitch,
                       int scalebit) {}

kernel void HDRFUNC_30(global short* pSrc, global short* pDst, int Width, int Height, int Pitch) {}

kernel void HDRFUNC_46(global short* pImgDown, global short* pImgUp, global short* pWeight,
                       global short* pFusion, int Down_Width, int Down_Height, int Down_Pitch,
                       int Up_Width, int Up_Height, int Up_Pitch, int Weight_Pitch,
                       int Fusion_Pitch, int add_flag, int max_value_half, int max_depth) {}

kernel void HDRFUNC_47(global short* pSrc, global short* pWeight, global short* pFusion,
                       int Src_Width, int Src_Height, int Src_Pitch, int Weight_Pitch,
                       int Fusion_Pitch, int add_flag, int max_value_half, int max_depth) {}

kernel void HDRFUNC_48(global short* pImgDown, global short* pImgUp, int Down_Width,
                       int Down_Height, int Down_Pitch, int Up_Width, int Up_Height, int Up_Pitch,
                       float fScale) {}

kernel void HDRFUNC_49(global short* pSrc, global uchar* pDst, int Src_Pitch, int Dst_Pitch,
                       int scaleBit) {}

kernel void HDRFUNC_50(global short* pSrc, global short* pDst, int Src_Pitch, int Dst_Pitch,
                       int scaleBit, int minT, int maxT) {}

kernel void HDRFUNC_51(global short* pSrc, global short* pDst, int Src_Pitch, int Dst_Pitch,
                       int shiftBit) {}

kernel void HDRFUNC_52(global short* pNorm, global short* pLow, global short* pOver,
                       global short* pNormWeight, global short* pLowWeight,
                       global short* pOverWeight, read_only image2d_t pNormTable,
                       read_only image2d_t pLowTable, read_only image2d_t pOverTable, int Img_Pitch,
                       int Weight_Pitch, int bitShift) {}

kernel void HDRFUNC_53(global uchar* pNorm, global uchar* pLow, global uchar* pOver,
                       global short* pNormWeight, global short* pLowWeight,
                       global short* pOverWeight, read_only image2d_t pNormTable,
                       read_only image2d_t pLowTable, read_only image2d_t pOverTable, int Img_Pitch,
                       int Weight_Pitch, int bitShift) {}

kernel void HDRFUNC_54(global short* pNorm, global short* pLow, global short* pNormWeight,
                       global short* pLowWeight, global uchar* pZigZagMask,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pLowTable2, read_only image2d_t pZigZagTable,
                       int Img_Pitch, int Weight_Pitch, int Mask_Pitch, int bitShift, int dataBit,
                       int extraLowScale) {}

kernel void HDRFUNC_55(global uchar* pNorm, global uchar* pLow, global short* pNormWeight,
                       global short* pLowWeight, global uchar* pZigZagMask,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pLowTable2, read_only image2d_t pZigZagTable,
                       int Img_Pitch, int Weight_Pitch, int Mask_Pitch, int bitShift, int dataBit,
                       int extraLowScale) {}

kernel void HDRFUNC_72(global short* pi16Fusion, global uchar* pKeepMask,
                       read_only image2d_t pFinalTable, int Fusion_Pitch, int Mask_Pitch,
                       int maxValue_1, int maskHalfVal, int maskScale) {}

kernel void HDRFUNC_76(global short* pRef, global short* pFusion, global uchar* pPortrait,
                       global short* pWeightRef, global short* pWeightFusion,
                       read_only image2d_t pRefTable, read_only image2d_t pFusionTable,
                       read_only image2d_t pPortraitTable, int pitch, int mpitch, int databit) {}

kernel void HDRFUNC_77(global short* pFusion, global short* pOriImg, global short* pNewImg,
                       int Ori_pitch, int New_Pitch, int dataBit) {}

kernel void HDRFUNC_78(global short* pNewImg, global short* pFusion, int New_Pitch, int Dst_Pitch,
                       int dataBit, int ratio) {}

kernel void HDRFUNC_79(global short* pFusion, global uchar* pLow, global short* pWeight, int Width,
                       int Height, int FusionPitch, int LowPitch, int fusionBit, int dataBit) {}

kernel void HDRFUNC_80(global short* pFusion, global short* pLow, global short* pWeight, int Width,
                       int Height, int FusionPitch, int LowPitch, int fusionBit, int dataBit) {}

kernel void HDRFUNC_81(global uchar* pNormY, int UV_offsetnorm, global uchar* pLowY,
                       int UV_offsetlow, global short* pNormWeight, global short* pLowWeight,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pSTable, int Img_Pitch, int Weight_Pitch, int bitShift,
                       int dataBit, int DataOrder) {}

kernel void HDRFUNC_82(global short* pNormY, int UV_offsetnorm, global short* pLowY,
                       int UV_offsetlow, global short* pNormWeight, global short* pLowWeight,
                       read_only image2d_t pNormTable, read_only image2d_t pLowTable,
                       read_only image2d_t pSTable, int Img_Pitch, int Weight_Pitch, int bitShift,
                       int dataBit, int DataOrder) {}
