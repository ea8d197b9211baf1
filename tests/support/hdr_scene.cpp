/*
 * The constructor paints a scene once into a table of gamma-encoded 16-bit colours with a margin
 * on each side, and softens it. Render then reads that table for each frame: it turns and shifts
 * the place, lays the figure over it, scales by the exposure, adds noise and converts to luma and
 * chroma. ToFrame is the way back from scene to frame and has to stay the inverse of the mapping
 * in Render. All randomness is hashed from coordinates and seeds, so equal arguments give equal
 * pictures.
 */
#include "support/hdr_scene.h"

#include <algorithm>
#include <cmath>

#include "image/format.h"
#include "image/row_bands.h"

namespace {

// Light is kept as its 1/2.2th power, as the camera writes it: exposing is then
// a multiplication. 1.0 is what EV 0 just doesn't clip.
constexpr double kGamma = 1 / 2.2;
// A texel of 16000 becomes exactly white at EV 0. 16 bits hold about four times that, and the sky
// reaches at most 1.9 times.
constexpr float kTexelScale = 16000;

struct Color {
  float b, g, r;
};

Color operator*(const Color& color, float factor) {
  return {color.b * factor, color.g * factor, color.r * factor};
}

// Coordinates turn unsigned before they are multiplied, so negative ones from the margin simply
// wrap. The top 24 bits fit a float exactly, and the result stays below 1.
float Hash(int x, int y, uint32_t seed) {
  uint32_t h = x * 0x9E3779B1u ^ y * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
  h = (h ^ h >> 15) * 0x2C1B3C6Du;
  h = (h ^ h >> 12) * 0x297A2D39u;
  return static_cast<float>(h >> 8) * 0x1p-24f;
}

// Smooth noise between 0 and 1 with features of one unit.
float SmoothNoise(float x, float y, uint32_t seed) {
  // Floor, not a cast, because the margin has negative coordinates: -0.3 belongs to cell -1 with a
  // fraction of 0.7.
  const float left = std::floor(x), top = std::floor(y);
  float fx = x - left, fy = y - top;
  // Bends the fraction to 3f² - 2f³, flat at both ends, so that no creases show between cells:
  // 0.25 becomes 0.156.
  fx *= fx * (3 - 2 * fx);
  fy *= fy * (3 - 2 * fy);
  const int ix = static_cast<int>(left), iy = static_cast<int>(top);
  const float upper = std::lerp(Hash(ix, iy, seed), Hash(ix + 1, iy, seed), fx);
  const float lower = std::lerp(Hash(ix, iy + 1, seed), Hash(ix + 1, iy + 1, seed), fx);
  return std::lerp(upper, lower, fy);
}

// Window and room, as fractions of the picture.
constexpr float kWindowLeft = 0.52f, kWindowRight = 0.9f, kWindowTop = 0.1f, kWindowBottom = 0.55f;

// A sky with clouds above a row of houses; two stops brighter than white.
Color WindowLight(float u, float v, float unit) {
  // The weights add up to 1, so the sky's factor stays between 1.25 and 1.9.
  const float clouds =
      0.6f * SmoothNoise(u * 9, v * 14, 11) + 0.4f * SmoothNoise(u * 31, v * 37, 12);
  // One roof height for each 24th of the width, between 0.40 and 0.47 of the picture's height.
  const float skyline = 0.4f + 0.07f * Hash(static_cast<int>(u * 24), 0, 13);
  if (v < skyline) return Color{1.0f, 0.95f, 0.88f} * (1.25f + 0.65f * clouds);
  // Walls with rows of dark panes.
  const bool pane = std::fmod(u * 96, 1.0f) > 0.45f && std::fmod(v * 72, 1.0f) > 0.5f;
  // u / unit is the column in pixels, so the grain is 3 pixels wide at any scene size. v / unit is
  // the row times the aspect ratio, which makes the grain flatter in wide scenes.
  const float grain = SmoothNoise(u / unit / 3, v / unit / 3, 14);
  return Color{0.75f, 0.9f, 1.0f} * ((pane ? 1.08f : 1.5f) + 0.1f * grain);
}

// A wall with pictures on it above a dark floor with boxes.
Color RoomLight(float u, float v, float unit) {
  const float grain = SmoothNoise(u / unit / 2.5f, v / unit / 2.5f, 21);
  const float coarse = SmoothNoise(u * 40, v * 40, 22);
  // Each cell of this grid holds at most one item, and the cell's numbers seed its size and
  // colours.
  const int column = static_cast<int>(std::floor(u * 14)),
            row = static_cast<int>(std::floor(v * 11));
  const float fx = u * 14 - column, fy = v * 11 - row;
  // Between 0.15 and 0.3 of a cell. With 0.2 the item covers 0.2 to 0.84 across and 0.18 to 0.8
  // down.
  const float inset = 0.15f + 0.15f * Hash(column, row, 23);
  const bool item = fx > inset && fx < 1 - inset * 0.8f && fy > inset * 0.9f && fy < 1 - inset;
  // The wall darkens from 0.55 at the left edge to 0.35 at the right; the floor is evenly dim.
  const float falloff = v < 0.68f ? 0.55f - 0.2f * u : 0.2f;
  Color color = {0.8f, 0.9f, 1.0f};
  if (item) {
    const float hue = Hash(column, row, 24);
    color = {0.35f + 0.9f * hue, 0.5f + 0.6f * Hash(column, row, 25), 1.2f - 0.8f * hue};
    // Unevenly spaced, so that no stripe can be taken for the next one.
    if (std::fmod((1 + fx) * (1 + fx) * 2.5f, 1.0f) < 0.3f) color = color * 0.6f;
  }
  // Texture scales by 0.7 to 1.15 and no colour exceeds 1.25, so inside the picture the room stays
  // below 0.8 and EV 0 doesn't clip it.
  return color * (falloff * (0.7f + 0.25f * coarse + 0.2f * grain));
}

// A figure in a striped shirt; x and y from -1 to 1. False outside it.
bool FigureLight(float x, float y, Color* color) {
  // An ellipse from about -0.99 to -0.45 in y, which overlaps the body's upper end at -0.48 so
  // that no gap opens between them.
  const bool head = x * x * 6 + (y + 0.72f) * (y + 0.72f) * 14 < 1;
  const bool body = y > -0.48f && y < 1 && std::fabs(x) < 0.55f + 0.2f * y;
  // The colour stays unset here, so callers may read it only after true.
  if (!head && !body) return false;
  *color = head ? Color{0.4f, 0.5f, 0.68f} * 0.8f
                : (std::fmod(y * 7 + 10, 1.0f) < 0.5f ? Color{0.55f, 0.2f, 0.15f}
                                                      : Color{0.2f, 0.3f, 0.62f});
  *color = *color * (0.85f + 0.3f * SmoothNoise(x * 30, y * 40, 31));
  return true;
}

// Roughly normal, standard deviation 1.
float Gaussian(int x, int y, uint32_t seed) {
  // Three uniform values have a mean of 1.5 and a standard deviation of 0.5 together; shifting and
  // doubling gives 0 and 1, never beyond 3 either way.
  const float sum = Hash(x, y, seed) + Hash(x, y, seed + 77) + Hash(x, y, seed + 154);
  return (sum - 1.5f) * 2.0f;
}

}  // namespace

// The margin gives shaken or turned frames real texture beyond the picture's edges: 1920 x 1080
// gets 128 texels on each side.
HdrScene::HdrScene(int width, int height)
    : width_(width), height_(height), margin_(std::max(width, height) / 16 + 8) {
  stride_ = width + 2 * margin_;
  texels_.resize(static_cast<size_t>(stride_) * (height + 2 * margin_));
  const float unit = 1.0f / static_cast<float>(width);
  const float aspect = static_cast<float>(width) / static_cast<float>(height);
  ForRowBands(height + 2 * margin_, 16, [&](int top, int bottom) {
    for (int y = top; y < bottom; ++y) {
      for (int x = 0; x < stride_; ++x) {
        const float u = static_cast<float>(x - margin_) * unit;
        // unit * aspect is 1 / height, so v runs from 0 to 1 down the picture as u does across it.
        const float v = static_cast<float>(y - margin_) * unit * aspect;
        const bool window =
            u > kWindowLeft && u < kWindowRight && v > kWindowTop && v < kWindowBottom;
        // A dark bar down the middle of the window, 1.2 % of the picture's width.
        const bool frame = window && std::fabs(u - 0.71f) < 0.006f;
        const Color color = frame    ? Color{0.3f, 0.4f, 0.5f}
                            : window ? WindowLight(u, v, unit)
                                     : RoomLight(u, v, unit);
        const auto store = [](float light) {
          return static_cast<uint16_t>(std::clamp(light * kTexelScale, 0.0f, 65535.0f));
        };
        texels_[static_cast<size_t>(y) * stride_ + x] = {store(color.b), store(color.g),
                                                         store(color.r)};
      }
    }
  });

  // No lens draws an edge that lies between two pixels: weigh 3 x 3 by 1 2 1.
  const std::vector<Texel> sharp = texels_;
  // Reads the untouched copy, since softened neighbours would smear the picture along the scan.
  // The outermost rows and columns lack neighbours and stay as painted, hence two rows fewer and
  // the step of 1.
  ForRowBands(height + 2 * margin_ - 2, 16, [&](int top, int bottom) {
    for (int y = top + 1; y <= bottom; ++y) {
      for (int x = 1; x < stride_ - 1; ++x) {
        const Texel* here = &sharp[static_cast<size_t>(y) * stride_ + x];
        const auto soften = [&](uint16_t Texel::*channel) {
          const auto row = [=](const Texel* t) {
            return t[-1].*channel + 2 * t[0].*channel + t[1].*channel;
          };
          return static_cast<uint16_t>((row(here - stride_) + 2 * row(here) + row(here + stride_)) /
                                       16);
        };
        texels_[static_cast<size_t>(y) * stride_ + x] = {soften(&Texel::b), soften(&Texel::g),
                                                         soften(&Texel::r)};
      }
    }
  });
}

// Takes scene coordinates, negative ones in the margin. Beyond the margin the outermost texel
// repeats.
HdrScene::Texel HdrScene::TexelAt(int x, int y) const {
  x = std::clamp(x + margin_, 0, stride_ - 1);
  y = std::clamp(y + margin_, 0, height_ + 2 * margin_ - 1);
  return texels_[static_cast<size_t>(y) * stride_ + x];
}

// Truncating and adding 1 gives the first whole pixel inside: at a width of 1920 the left edge
// lies at 998.4, so the rectangle starts at 999.
Rect HdrScene::Window() const {
  return {static_cast<int>(kWindowLeft * width_) + 1, static_cast<int>(kWindowTop * height_) + 1,
          static_cast<int>(kWindowRight * width_), static_cast<int>(kWindowBottom * height_)};
}

// Takes off the shift, then turns the other way round. With a shiftX of 5 and no roll, scene
// column 100 appears at 95. The scene's own centre is used for the frame too, so this holds for
// frames of the scene's size.
ScenePoint HdrScene::ToFrame(const SceneView& view, double x, double y) const {
  const double angle = view.degrees * M_PI / 180;
  const double dx = x - (width_ - 1) / 2.0 - view.shiftX,
               dy = y - (height_ - 1) / 2.0 - view.shiftY;
  return {dx * std::cos(angle) + dy * std::sin(angle) + (width_ - 1) / 2.0,
          -dx * std::sin(angle) + dy * std::cos(angle) + (height_ - 1) / 2.0};
}

void HdrScene::Render(const SceneView& view, Image* frame) const {
  const bool tenBit = IsTenBitFrame(frame->format);
  const int shift = frame->format == QVL_PAF_P010_MSB ? 6 : 0;
  const float white = tenBit ? 1023.0f : 255.0f;
  // Stored light is already a power of 1/2.2, so the exposure factor gets the same power: EV -2
  // multiplies by 0.53, not 0.25.
  const float gain = white * static_cast<float>(std::pow(2.0, view.ev * kGamma)) / kTexelScale;
  const float noise = static_cast<float>(view.noise) * white / 255;
  const double angle = view.degrees * M_PI / 180;
  const auto cosine = static_cast<float>(std::cos(angle)),
             sine = static_cast<float>(std::sin(angle));
  const float centerX = static_cast<float>(frame->width - 1) / 2,
              centerY = static_cast<float>(frame->height - 1) / 2;
  const float sceneX = static_cast<float>((width_ - 1) / 2.0 + view.shiftX);
  const float sceneY = static_cast<float>((height_ - 1) / 2.0 + view.shiftY);
  // Half the figure's height, because its own y runs from -1 to 1.
  const float figure = static_cast<float>(height_) / 6;

  const auto sample = [&](int px, int py) {
    const float dx = static_cast<float>(px) - centerX, dy = static_cast<float>(py) - centerY;
    const float x = sceneX + dx * cosine - dy * sine, y = sceneY + dx * sine + dy * cosine;
    Color color;
    const auto figureX = static_cast<float>((x - view.objectX) / figure * 1.6);
    const auto figureY = static_cast<float>((y - view.objectY) / figure);
    // The figure is placed in scene coordinates, so it follows the camera's shake and roll like
    // the background. It isn't in the table, so each view can put it elsewhere.
    if (view.object && FigureLight(figureX, figureY, &color)) {
      color = color * kTexelScale;
    } else {
      const int left = static_cast<int>(std::floor(x)), top = static_cast<int>(std::floor(y));
      const float fx = x - static_cast<float>(left), fy = y - static_cast<float>(top);
      const Texel a = TexelAt(left, top), b = TexelAt(left + 1, top), c = TexelAt(left, top + 1),
                  d = TexelAt(left + 1, top + 1);
      const auto mix = [&](uint16_t Texel::*channel) {
        const float upper = a.*channel + fx * (b.*channel - a.*channel);
        const float lower = c.*channel + fx * (d.*channel - c.*channel);
        return upper + fy * (lower - upper);
      };
      color = {mix(&Texel::b), mix(&Texel::g), mix(&Texel::r)};
    }
    // Hashed from frame pixels, so the noise stays with the sensor when the view moves. All three
    // channels get the same amount, which cancels out of the chroma unless a channel clips.
    const float grain = noise > 0 ? noise * Gaussian(px, py, view.noiseSeed) : 0;
    const auto expose = [&](float light) { return std::clamp(light * gain + grain, 0.0f, white); };
    return Color{expose(color.b), expose(color.g), expose(color.r)};
  };
  const auto store = [&](int plane, int x, int y, float value) {
    // Adding 0.5 rounds to the nearest level; the clamp keeps white from going past the largest
    // code.
    const int level = static_cast<int>(std::clamp(value + 0.5f, 0.0f, white));
    if (tenBit) {
      Row<uint16_t>(*frame, plane, y)[x] = static_cast<uint16_t>(level << shift);
    } else {
      Row<uint8_t>(*frame, plane, y)[x] = static_cast<uint8_t>(level);
    }
  };

  const int firstIsV = frame->format == QVL_PAF_NV21;
  ForRowBands(frame->height, 32, [&](int top, int bottom) {
    // Luma and chroma are written together in blocks of 2 x 2, so a band has to start on an even
    // row.
    for (int y = top; y < bottom; y += 2) {
      for (int x = 0; x < frame->width; x += 2) {
        float u = 0, v = 0;
        for (int j = 0; j < 2 && y + j < frame->height; ++j) {
          for (int i = 0; i < 2 && x + i < frame->width; ++i) {
            const Color color = sample(x + i, y + j);
            const float luma = 0.114f * color.b + 0.587f * color.g + 0.299f * color.r;
            store(0, x + i, y + j, luma);
            // A quarter from each of the four pixels gives the mean. The factors are 0.5 / (1 -
            // 0.114) and 0.5 / (1 - 0.299), so that pure blue or red reaches half the range.
            u += (color.b - luma) * 0.564f / 4;
            v += (color.r - luma) * 0.713f / 4;
          }
        }
        // An odd last column or row gets luma only: its sums lack pixels, and no chroma pair is
        // written for it.
        if (x + 1 >= frame->width || y + 1 >= frame->height) continue;
        const float neutral = (white + 1) / 2;
        store(1, x + firstIsV, y / 2, neutral + u);
        store(1, x + 1 - firstIsV, y / 2, neutral + v);
      }
    }
  });
}
