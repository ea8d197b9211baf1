// Minimum and maximum over square windows of any size, clipped at the edges.
//
// src and dst share one pitch and may be the same plane. All return 0, or 4 with dst as it
// was.
#pragma once

#include <cstdint>

// The window is (2r + 1) x (2r + 1). When it is larger than the plane, dst stays
// as it was.
[[nodiscard]] int minfilter_radius(const uint8_t* src, uint8_t* dst, int width, int height,
                                   int pitch, int r);
[[nodiscard]] int maxfilter_radius(const uint8_t* src, uint8_t* dst, int width, int height,
                                   int pitch, int r);

// What all minimum and maximum filters run on. Takes windows larger than the
// plane too. At most maxThreads threads work; below 1 there is no limit.
enum class Extremum { kMin, kMax };
[[nodiscard]] int FilterExtremum(Extremum extremum, const uint8_t* src, uint8_t* dst, int width,
                                 int height, int pitch, int r, int maxThreads);
