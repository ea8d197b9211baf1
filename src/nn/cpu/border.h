// What stands outside a tensor's edges.
#pragma once

#include <algorithm>

enum class border { constant, replicate, reflect, symmetric };

// Whether a border of `pad` elements can be made from `extent` ones.
constexpr bool border_fits(border kind, int pad, int extent) {
  return kind == border::reflect ? pad < extent : kind == border::symmetric ? pad <= extent : true;
}

// The element that stands at a place within or beside an extent; -1 for the constant.
constexpr int border_place(border kind, int place, int extent) {
  if (place >= 0 && place < extent) return place;
  switch (kind) {
    case border::replicate:
      return std::clamp(place, 0, extent - 1);
    case border::reflect:  // without repeating the edge
      return place < 0 ? -place : 2 * extent - 2 - place;
    case border::symmetric:
      return place < 0 ? -place - 1 : 2 * extent - 1 - place;
    case border::constant:
      break;
  }
  return -1;
}
