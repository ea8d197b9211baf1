// Spreads the rows of an image over the worker threads.
#pragma once

#include <algorithm>
#include <atomic>

#include "platform/workers.h"

// Calls rows(top, bottom) for bands of at most `chunk` rows until all of 0 to
// height - 1 are done, on as many threads as there are bands, at most
// WorkerCount(). Bands run in any order and side by side, so they must write
// disjoint memory. Work on 4:2:0 chroma takes an even chunk.
template <typename Function>
void ForRowBands(int height, int chunk, Function&& rows) {
  if (height <= 0) return;
  const int bands = (height - 1) / chunk + 1;
  std::atomic<int> next{0};
  RunParticipants(std::min(bands, WorkerCount()), [&](int) {
    for (int band = next++; band < bands; band = next++) {
      const int top = band * chunk;
      rows(top, std::min(height - top, chunk) + top);
    }
  });
}
