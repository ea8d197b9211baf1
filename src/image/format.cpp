#include "image/format.h"

namespace {

constexpr PlaneInfo Full(int unitBytes) { return {unitBytes, 1, 1}; }
constexpr PlaneInfo HalfHeight(int unitBytes) { return {unitBytes, 1, 2}; }

constexpr uint32_t kCreate = FormatInfo::kCreate, kCopy = FormatInfo::kCopy,
                   kShare = FormatInfo::kShare, kFrame = FormatInfo::kFrame;

// The first row that holds a code counts. Interleaved chroma at half width has one sample
// a luma column, so its plane counts as full width.
constexpr FormatInfo kFormats[] = {
    // codes, planes, sample bytes, bits, place of U, uses, planes
    {0x201, 0x201, 1, 1, 8, 0, kCreate | kShare, {Full(3)}},
    {0x200, 0x2FF, 1, 1, 8, 0, kCreate, {Full(3)}},
    {0x301, 0x301, 1, 1, 8, 0, kCopy, {Full(3)}},
    {0x302, 0x302, 1, 1, 8, 0, kCopy, {Full(4)}},
    {0x303, 0x303, 1, 1, 8, 0, kCopy, {Full(3)}},
    {0x304, 0x304, 1, 1, 8, 0, kCopy, {Full(4)}},
    {0x401, 0x404, 1, 1, 8, 0, kCreate | kCopy, {Full(3)}},
    {0x501, 0x501, 1, 1, 8, 0, kCreate | kCopy | kShare, {Full(2)}},
    {0x503, 0x503, 1, 1, 8, 0, kCreate | kCopy | kShare, {Full(2)}},
    {0x501, 0x508, 1, 1, 8, 0, kCreate | kCopy, {Full(2)}},
    {0x601, 0x601, 3, 1, 8, 0, kCreate | kCopy | kShare, {Full(1), {1, 2, 2}, {1, 2, 2}}},
    {0x602, 0x602, 3, 1, 8, 0, kCreate | kCopy, {Full(1), HalfHeight(1), HalfHeight(1)}},
    {0x603, 0x603, 3, 1, 8, 0, kCreate | kCopy | kShare, {Full(1), {1, 2, 1}, {1, 2, 1}}},
    {0x604, 0x604, 3, 1, 8, 0, kCreate | kCopy | kShare, {Full(1), Full(1), Full(1)}},
    {0x605, 0x605, 3, 1, 8, 1, kCreate | kCopy, {Full(1), {1, 2, 2}, {1, 2, 2}}},
    {0x606, 0x606, 3, 1, 8, 1, kCreate | kCopy, {Full(1), HalfHeight(1), HalfHeight(1)}},
    {0x607, 0x607, 3, 1, 8, 1, kCreate | kCopy, {Full(1), {1, 2, 1}, {1, 2, 1}}},
    {0x608, 0x608, 3, 1, 8, 1, kCreate | kCopy, {Full(1), Full(1), Full(1)}},
    {0x701, 0x701, 1, 1, 8, 0, kCreate | kCopy | kShare, {Full(1)}},
    {0x801, 0x801, 2, 1, 8, 0, kCreate | kCopy | kShare | kFrame, {Full(1), HalfHeight(1)}},
    {0x802, 0x802, 2, 1, 8, 1, kCreate | kCopy | kShare | kFrame, {Full(1), HalfHeight(1)}},
    {0x803, 0x803, 2, 1, 8, 0, kCreate | kCopy | kShare, {Full(1), Full(1)}},
    {0x804, 0x804, 2, 1, 8, 1, kShare, {Full(1), Full(1)}},
    {0xC13, 0xC13, 1, 2, 10, 0, kCreate | kShare, {Full(2)}},
    {0xC00, 0xCFF, 1, 2, 16, 0, kCreate, {Full(2)}},
    {0xD00, 0xDFF, 1, 2, 16, 0, kCreate | kCopy, {Full(2)}},
    {0xF01, 0xF02, 2, 2, 10, 0, kCreate | kCopy | kShare | kFrame, {Full(2), HalfHeight(2)}},
    {0x1001, 0x1001, 3, 2, 10, 0, kCreate | kShare, {Full(2), Full(2), Full(2)}},
    {0x1000, 0x10FF, 3, 2, 16, 0, kCreate, {Full(2), Full(2), Full(2)}},
    {0x1100, 0x11FF, 1, 2, 10, 0, kCreate, {Full(6)}},
};

bool IsFrame(uint32_t code, int bits) {
  const FormatInfo* format = FindFormat(code);
  return format && format->Allows(FormatInfo::kFrame) && format->bits == bits;
}

}  // namespace

const FormatInfo* FindFormat(uint32_t code) {
  for (const FormatInfo& format : kFormats) {
    if (code >= format.firstCode && code <= format.lastCode) return &format;
  }
  return nullptr;
}

bool IsByteFrame(uint32_t code) { return IsFrame(code, 8); }
bool IsTenBitFrame(uint32_t code) { return IsFrame(code, 10); }
