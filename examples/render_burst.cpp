// Renders a bracketed, hand-held burst of an artificial scene as JPEG files:
//
//   render_burst FOLDER
#include <cstdio>
#include <exception>
#include <string>

#include "jpeg.h"
#include "support/hdr_scene.h"

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: render_burst FOLDER\n");
    return 2;
  }
  const SceneView views[] = {
      {.ev = 0, .noise = 1.5},
      {.ev = -4, .shiftX = 14, .shiftY = -9, .degrees = 0.3, .noise = 1.5, .noiseSeed = 2},
      {.ev = -2, .shiftX = -11, .shiftY = 6, .degrees = -0.2, .noise = 1.5, .noiseSeed = 3},
  };
  const char* const names[] = {"normal", "darkest", "dark"};
  try {
    const HdrScene scene(2000, 1500);
    for (int i = 0; i < 3; ++i) {
      Photo photo(scene.width(), scene.height());
      scene.Render(views[i], &photo.image);
      WriteJpeg(std::string(argv[1]) + "/" + names[i] + ".jpg", photo);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "render_burst: %s\n", error.what());
    return 1;
  }
  return 0;
}
