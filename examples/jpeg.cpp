#include "jpeg.h"

#include <turbojpeg.h>

#include <fstream>
#include <iterator>
#include <memory>
#include <stdexcept>

namespace {

using Handle = std::unique_ptr<void, int (*)(tjhandle)>;

// Planar chroma, as the codec wants it.
struct PlanarChroma {
  explicit PlanarChroma(int width, int height)
      : u(static_cast<size_t>(width / 2) * (height / 2)), v(u.size()) {}
  std::vector<uint8_t> u, v;
};

}  // namespace

Photo::Photo(int width, int height)
    : pixels(static_cast<size_t>(width) * height + static_cast<size_t>(width) * (height / 2)) {
  image.format = QVL_PAF_NV12;
  image.width = width;
  image.height = height;
  image.pitch[0] = image.pitch[1] = width;
  image.plane[0] = pixels.data();
  image.plane[1] = pixels.data() + static_cast<size_t>(width) * height;
}

Photo ReadJpeg(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::vector<char> data((std::istreambuf_iterator<char>(file)), {});
  const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
  const Handle decoder(tjInitDecompress(), tjDestroy);
  int width = 0, height = 0, subsampling = 0, colorspace = 0;
  if (data.empty() || tjDecompressHeader3(decoder.get(), bytes, data.size(), &width, &height,
                                          &subsampling, &colorspace) != 0) {
    throw std::runtime_error(path + " is not a readable JPEG file");
  }
  // Decoding to RGB first takes every subsampling, gray pictures included.
  std::vector<uint8_t> rgb(static_cast<size_t>(width) * height * 3);
  const int evenWidth = width & ~1, evenHeight = height & ~1;
  Photo photo(evenWidth, evenHeight);
  PlanarChroma chroma(evenWidth, evenHeight);
  uint8_t* planes[3] = {photo.image.plane[0], chroma.u.data(), chroma.v.data()};
  int pitches[3] = {evenWidth, evenWidth / 2, evenWidth / 2};
  const Handle encoder(tjInitCompress(), tjDestroy);
  if (tjDecompress2(decoder.get(), bytes, data.size(), rgb.data(), width, width * 3, height,
                    TJPF_RGB, 0) != 0 ||
      tjEncodeYUVPlanes(encoder.get(), rgb.data(), evenWidth, width * 3, evenHeight, TJPF_RGB,
                        planes, pitches, TJSAMP_420, 0) != 0) {
    throw std::runtime_error(path + " can't be decoded");
  }
  for (size_t i = 0; i < chroma.u.size(); ++i) {
    photo.image.plane[1][2 * i] = chroma.u[i];
    photo.image.plane[1][2 * i + 1] = chroma.v[i];
  }
  return photo;
}

void WriteJpeg(const std::string& path, const Photo& photo) {
  const QVL_OFFSCREEN& image = photo.image;
  PlanarChroma chroma(image.width, image.height);
  for (size_t i = 0; i < chroma.u.size(); ++i) {
    chroma.u[i] = image.plane[1][2 * i];
    chroma.v[i] = image.plane[1][2 * i + 1];
  }
  const uint8_t* planes[3] = {image.plane[0], chroma.u.data(), chroma.v.data()};
  const int pitches[3] = {image.width, image.width / 2, image.width / 2};
  const Handle encoder(tjInitCompress(), tjDestroy);
  unsigned char* data = nullptr;
  unsigned long size = 0;
  const int failed = tjCompressFromYUVPlanes(encoder.get(), planes, image.width, pitches,
                                             image.height, TJSAMP_420, &data, &size, 92, 0);
  const std::unique_ptr<unsigned char, void (*)(unsigned char*)> owned(data, tjFree);
  std::ofstream file(path, std::ios::binary);
  if (failed || !file.write(reinterpret_cast<char*>(data), static_cast<std::streamsize>(size))) {
    throw std::runtime_error(path + " can't be written");
  }
}
