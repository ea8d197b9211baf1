// Fuses two to four bracketed photos of one scene:
//
//   fuse_photos fused.jpg photo1.jpg photo2.jpg [photo3.jpg [photo4.jpg]]
//
// The order doesn't matter. Of four photos two must be equally exposed, one
// darker and one brighter.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <numeric>
#include <stdexcept>
#include <string>
#include <vector>

#include "jpeg.h"
#include "qel_hdr.h"

namespace {

double Brightness(const Photo& photo) {
  const size_t count = static_cast<size_t>(photo.image.width) * photo.image.height;
  return std::accumulate(photo.pixels.begin(), photo.pixels.begin() + static_cast<long>(count),
                         0.0) /
         static_cast<double>(count);
}

// What the library wants to know of a burst with so many frames: which photo
// goes where, counted from the brightest, and the exposure of each place.
struct Burst {
  int inputMode;
  std::vector<int> order;
  std::vector<float> exposure;
};

Burst BurstOf(size_t count) {
  switch (count) {
    case 2:
      return {4, {0, 1}, {0, -2}};
    case 3:
      return {7, {0, 2, 1}, {0, -4, -2}};
    default:
      return {3, {1, 3, 0, 2}, {0, -2, 2, 0}};
  }
}

void Fuse(const std::string& result, const std::vector<std::string>& paths) {
  std::vector<Photo> photos;
  for (const std::string& path : paths) photos.push_back(ReadJpeg(path));
  const QVL_OFFSCREEN& first = photos[0].image;
  for (const Photo& photo : photos) {
    if (photo.image.width != first.width || photo.image.height != first.height) {
      throw std::runtime_error("the photos have different sizes");
    }
  }
  if (first.width < 640 || first.width > 8192 || first.height < 480 || first.height > 6400) {
    throw std::runtime_error("photos must be 640 x 480 to 8192 x 6400 pixels large");
  }
  std::stable_sort(photos.begin(), photos.end(),
                   [](const Photo& a, const Photo& b) { return Brightness(a) > Brightness(b); });

  const Burst burst = BurstOf(photos.size());
  QEL_HDR_INPUTINFO list = {};
  list.count = static_cast<int32_t>(photos.size());
  for (int i = 0; i < list.count; ++i) {
    list.frames[i] = photos[burst.order[i]].image;
    list.EV[i] = burst.exposure[i];
  }

  QEL_HDR_CONTEXT* engine = nullptr;
  int code = QEL_HDR_Init(&engine, 0);
  if (code != QHDR_OK) throw std::runtime_error("no engine, code " + std::to_string(code));
  Photo fused(first.width, first.height);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < list.count && code == QHDR_OK; ++i) {
    code = QEL_HDR_PreProcess(engine, &list, i, 0);
  }
  if (code == QHDR_OK) {
    code = QEL_HDR_Process(engine, nullptr, &fused.image, 0, burst.inputMode, 100, 0);
  }
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  QEL_HDR_Uninit(&engine);
  if (code == QHDR_ERR_FRAMES_DIFFER) {
    throw std::runtime_error(
        "of four photos two must be equally exposed, one darker and one brighter; if all differ, "
        "pass three of them");
  }
  if (code != QHDR_OK) throw std::runtime_error("not fused, code " + std::to_string(code));
  WriteJpeg(result, fused);
  std::printf("%s: %d photos of %d x %d fused in %.0f ms\n", result.c_str(), list.count,
              first.width, first.height, time.count());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4 || argc > 6) {
    std::fprintf(stderr,
                 "usage: fuse_photos RESULT.jpg PHOTO.jpg PHOTO.jpg [PHOTO.jpg [PHOTO.jpg]]\n");
    return 2;
  }
  try {
    Fuse(argv[1], std::vector<std::string>(argv + 2, argv + argc));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "fuse_photos: %s\n", error.what());
    return 1;
  }
  return 0;
}
