// The pixel formats: which planes each has and how they are laid out. No other
// file decides this by format code.
#pragma once

#include <cstdint>

// One plane of a format. A line holds width / xShare columns of unitBytes each,
// and the plane has height / yShare lines.
struct PlaneInfo {
  int unitBytes;
  int xShare;
  int yShare;
};

struct FormatInfo {
  uint32_t firstCode;  // the codes from first to last share this row
  uint32_t lastCode;
  int planes;
  int sampleBytes;
  bool canCreate;
  bool canCopy;
  PlaneInfo plane[3];
};

// The format's row, or null for an unknown code.
const FormatInfo* FindFormat(uint32_t code);

// Bytes of one line, without padding.
inline int LineBytes(const PlaneInfo& plane, int width) {
  return width / plane.xShare * plane.unitBytes;
}

// The pitch that the library gives its own images.
inline int PaddedPitch(int lineBytes) { return (lineBytes + 3) & ~3; }

// The two formats that hold 10-bit frames.
inline bool IsTenBitFrame(uint32_t code) { return code == 0xF01 || code == 0xF02; }

// The format in which the library works on a frame: 10-bit samples in the low bits.
inline uint32_t LowBitFormat(uint32_t code) { return code == 0xF01 ? 0xF02 : code; }
