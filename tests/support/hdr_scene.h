// A rendered scene with more contrast than one exposure can hold: a dim, colourful
// room with a bright window, textured everywhere. Frames of it can be exposed,
// shaken, turned and made noisy, and something can move through it.
#pragma once

#include <cstdint>
#include <vector>

#include "image/image.h"

// How one frame sees the scene.
struct SceneView {
  double ev = 0;      // at 0 the window is clipped, the room is well exposed
  double shiftX = 0;  // the frame's centre shows this place, relative to the scene's
  double shiftY = 0;
  double degrees = 0;      // the camera's roll
  double noise = 0;        // standard deviation in 8-bit levels
  uint32_t noiseSeed = 1;  // give every frame of a burst its own
  bool object = false;     // a textured figure, a third of the picture's height
  double objectX = 0;      // its centre in scene pixels
  double objectY = 0;
};

struct ScenePoint {
  double x, y;
};

class HdrScene {
 public:
  HdrScene(int width, int height);

  int width() const { return width_; }
  int height() const { return height_; }

  // Writes the frame's planes: NV12, NV21, or 10-bit in either layout. The image
  // may have any size; its centre is the camera's axis.
  void Render(const SceneView& view, Image* frame) const;

  // The place in the view's frame that shows the scene's pixel (x, y).
  ScenePoint ToFrame(const SceneView& view, double x, double y) const;

  // The part of the scene that EV 0 clips and darker frames show.
  Rect Window() const;

 private:
  struct Texel {
    uint16_t b, g, r;
  };
  Texel TexelAt(int x, int y) const;

  int width_, height_, margin_, stride_;
  std::vector<Texel> texels_;
};
