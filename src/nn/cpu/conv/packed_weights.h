// Where a weight lies in each arrangement.
#pragma once

#include "nn/cpu/conv/planes.h"

class weight_reader {
 public:
  // `halves`: 16-bit weights are packed in eights before fours.
  weight_reader(weight_order order, bool halves, int outputs, int inputs, int taps)
      : order_(order), halves_(halves), outputs_(outputs), inputs_(inputs), taps_(taps) {}

  // Of an output channel; `place` counts input channels and the taps of each.
  int64_t operator()(int channel, int place) const {
    if (order_ == weight_order::plain) return int64_t{channel} * inputs_ * taps_ + place;
    return order_ == weight_order::packed_1x1 ? place_1x1(channel, place)
                                              : place_3x3(channel, place);
  }

 private:
  // Whole groups hold an even number of input channels, the channels left over don't.
  int64_t place_1x1(int channel, int input) const {
    const int group = halves_ ? 8 : 4, even = (inputs_ + 1) & ~1;
    const int grouped = outputs_ / group * group;
    if (channel >= grouped) {
      return int64_t{grouped} * even + int64_t{channel - grouped} * inputs_ + input;
    }
    const int lane = channel % group;
    return int64_t{channel - lane} * even + int64_t{input} * group + lane;
  }

  int64_t place_3x3(int channel, int place) const {
    const int group = group_of(channel);
    const int lane = group == 8 ? channel % 8 : group == 4 ? channel % 4 : 0;
    return int64_t{channel - lane} * inputs_ * taps_ + int64_t{place} * group + lane;
  }
  int group_of(int channel) const {
    if (halves_ && channel < outputs_ / 8 * 8) return 8;
    // One or two channels left over lie alone, unless halves with stride 2 hold them.
    const bool fills = halves_ && order_ == weight_order::packed_3x3_s2;
    const int whole = outputs_ % 4 == 3 || fills ? outputs_ : outputs_ / 4 * 4;
    return channel < whole ? 4 : 1;
  }

  weight_order order_;
  bool halves_;
  int outputs_, inputs_, taps_;
};
