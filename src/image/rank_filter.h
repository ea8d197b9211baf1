// Median, minimum and maximum of small neighbourhoods, edge pixels repeated.
//
// src and dst share one pitch, in samples, and may be the same plane. At most
// nThreads threads work; below 1 there is no limit. All return 0, or 4 with dst as it was.
#pragma once

#include <cstdint>

[[nodiscard]] int medianfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height,
                                   int pitch, int nThreads);
[[nodiscard]] int medianfilter_3x3(const float* src, float* dst, int width, int height, int pitch,
                                   int nThreads);

// Sorts the window's rows and takes a median across them: close to the median of
// the 25 values, and cheaper.
[[nodiscard]] int medianfilter_5x5(const float* src, float* dst, int width, int height, int pitch,
                                   int nThreads);

[[nodiscard]] int maxfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height, int pitch,
                                int nThreads);
[[nodiscard]] int minfilter_3x3(const uint8_t* src, uint8_t* dst, int width, int height, int pitch,
                                int nThreads);
