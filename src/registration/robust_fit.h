// Fits a GlobalTransform to matched points, some of which are wrong.
#pragma once

#include <cstddef>
#include <cstdint>

#include "registration/transform.h"

// Points of the reference (x0, y0) and where they were found in the frame (x1, y1).
struct Matches {
  float* x0;
  float* y0;
  float* x1;
  float* y1;
  int count;
};

enum FitResult {
  kFitOk = 0,
  kFitImplausible = -1,  // no transform kept the frame's shape
  kFitTooFew = -2,       // too few points, badly spread, or too few that agree
  kFitDegenerate = -3    // the points lie on a line
};

// Bytes of work memory that FitGlobalTransform needs for each match.
constexpr size_t kFitBytesPerMatch = 36;

// Finds the transform that most matches agree with to within a pixel, and fits it
// to those. The same matches always give the same transform.
//   work           kFitBytesPerMatch bytes for each match
//   width, height  of the images that the points come from
// Returns a FitResult; unless that is 0, the transform means nothing.
[[nodiscard]] int FitGlobalTransform(void* work, int width, int height, const Matches& matches,
                                     GlobalTransform* transform);

// The least-squares transform of all matches. Points on a line give the mean
// displacement and kFitDegenerate, fewer than 4 kFitTooFew.
[[nodiscard]] int SolveTransform(const Matches& matches, GlobalTransform* transform);

// Whether the edges of a width x height image keep their length to within 5% and
// their direction to within 4 degrees.
bool CheckTransformPlausible(int width, int height, const GlobalTransform& transform);

// Draws matches in random order into `sample` until it holds `wanted` that lie more
// than `spacing` apart and no three of which lie on a line. Returns how many it
// found.
//   order  a permutation of the matches; kept from one draw to the next
//   state  of the random generator, all ones at the start
int SampleCorrespondences(uint32_t* order, const Matches& matches, Matches* sample, int wanted,
                          uint64_t* state, int spacing);
