#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "face/mask/tools/mask_tools.h"

int Seg_AlmostEqualUlps(int32_t maxUlps, float a, float b) {
  const auto ordered = [](float value) {
    uint32_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    return bits >> 31 ? 0x80000000 - bits : bits;
  };
  const auto difference = static_cast<int32_t>(ordered(a) - ordered(b));
  return std::abs(int64_t{difference}) <= maxUlps;
}

int Seg_CompareBlobs(const float* a, const float* b, uint32_t n) {
  constexpr int kMaxUlps = 81920;
  constexpr int kDiffer = 5;
  for (uint32_t i = 0; i < n; ++i) {
    if (!Seg_AlmostEqualUlps(kMaxUlps, a[i], b[i])) return kDiffer;
  }
  return 0;
}

void Seg_DumpBlob(const float* data, int n, const char* path) {
  std::FILE* file = std::fopen(path, "wb");
  if (!file) return;
  std::fwrite(data, sizeof(float), n, file);
  std::fclose(file);
}
