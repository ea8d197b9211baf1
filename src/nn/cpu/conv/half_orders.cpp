/*
 * Chooses the order in which the taps of a half-float window are summed, for each stretch of
 * pixels in a row. find_half_order looks up a window once and returns null when its taps simply go
 * in turn; otherwise its result is handed to find_half_spans with a channel and a row, which
 * answers with ends of pixel spans and a program for each. The programs are constant tables whose
 * sizes cut a list of tap numbers into runs. Results point to static data, so callers have nothing
 * to free. The order for packed weights is a mere marker, recognised by its address.
 */
#include "nn/cpu/conv/half_orders.h"

namespace {

// clang-format off
constexpr half_program in_turn = {{}, {}};  // without sizes the total takes all taps
constexpr half_program in_turn_twice = {{}, {}, half_rounding::twice};
// A leading size of 0 leaves the first run empty, so the nine taps form a run of their own.
constexpr half_program apart_twice = {{0, 9}, {0, 1, 2, 3, 4, 5, 6, 7, 8}, half_rounding::twice};

// Taps are numbered row by row, so in a 3x3 window 0, 3 and 6 form the left column. The sizes have
// to add up to the length of the list, with each tap listed once: here 5 + 4 = 9, the even numbers
// and then the odd ones.
constexpr half_program even_odd3 = {{5, 4}, {0, 2, 4, 6, 8, 1, 3, 5, 7}};
constexpr half_program nearly_even3 = {{5, 4}, {0, 2, 3, 5, 7, 1, 4, 6, 8}};
constexpr half_program columns3 = {{3, 3, 3}, {0, 3, 6, 1, 4, 7, 2, 5, 8}};
constexpr half_program outer_columns3 = {{3, 3, 3}, {0, 3, 6, 2, 5, 8, 1, 4, 7}};
// The first run is empty; the middle column follows, then the left and the right one.
constexpr half_program crossed3 = {{0, 3, 3, 3}, {1, 4, 7, 0, 3, 6, 2, 5, 8},
                              half_rounding::once, half_merging::crossed};
constexpr half_program crossed3_from_last = {{0, 3, 3, 3}, {7, 1, 4, 6, 0, 3, 8, 2, 5},
                                        half_rounding::once, half_merging::crossed};
constexpr half_program last_row3 = {{9}, {6, 7, 8, 0, 1, 2, 3, 4, 5}};
constexpr half_program single3 = {{5, 4}, {0, 3, 1, 6, 8, 2, 5, 4, 7}};
// Covers 18 values, twice the nine taps of a 3x3 window: in both runs the second half repeats the
// first with 9 added. It also carries single3, a program for nine.
constexpr half_program pair3 = {{10, 8}, {0, 1, 2, 6, 8, 9, 10, 11, 15, 17, 3, 4, 5, 7, 12, 13, 14, 16},
                           half_rounding::once, half_merging::in_turn, &single3};
constexpr half_program packed3_four = {{9}, {0, 2, 1, 3, 4, 5, 6, 7, 8}};
constexpr half_program packed3_eight = {{9}, {0, 2, 5, 6, 8, 7, 1, 3, 4}};

// Goes column by column, starting with the last one: 3, 0, 1, 2. columns4_four starts with column
// 2 instead: 2, 3, 0, 1.
constexpr half_program columns4 = {{0, 4, 4, 4, 4},
                              {3, 7, 11, 15, 0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14}};
constexpr half_program columns4_four = {{0, 4, 4, 4, 4},
                                   {2, 6, 10, 14, 3, 7, 11, 15, 0, 4, 8, 12, 1, 5, 9, 13}};

constexpr half_program floats5x1 = {{0, 5}, {0, 1, 2, 3, 4}, half_rounding::at_end};
// Starts at tap 6 and comes back to 2 and 0 at the end of the first run; lower5 takes its even
// taps from 0 upwards and puts tap 24 into the second run.
constexpr half_program upper5 = {{12, 13}, {6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 2, 0,
                                       5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 1, 3, 4}};
constexpr half_program lower5 = {{12, 13}, {0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22,
                                       1, 3, 5, 7, 9, 11, 13, 15, 17, 19, 21, 23, 24}};
// One run, but rows 3 and 4 come before rows 0 to 2.
constexpr half_program last_rows5 = {{25}, {15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 0, 1, 2,
                                       3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}};
// Splits by column, not by tap number: columns 0, 2, 4 and 6 of the seven rows give 28 taps, the
// other three columns 21.
constexpr half_program even_odd_columns7 = {
    {28, 21}, {0, 2, 4, 6, 7, 9, 11, 13, 14, 16, 18, 20, 21, 23, 25, 27, 28, 30, 32, 34, 35, 37, 39,
               41, 42, 44, 46, 48, 1, 3, 5, 8, 10, 12, 15, 17, 19, 22, 24, 26, 29, 31, 33, 36, 38,
               40, 43, 45, 47}};
// clang-format on

// What follows a row's blocks of eight pixels.
enum class rest {
  fours,       // blocks of four, the last partly filled
  fours_late,  // the same, but five pixels still make a block of eight
  one_four,    // a block of four when it can be filled, then single pixels
  ones,        // single pixels
};

// The programs for each kind of block.
struct row_programs {
  // A pointer may stay null when the row's division leaves no pixels to that kind of block, as
  // with `four` under rest::ones.
  const half_program *eight = nullptr, *four = nullptr, *one = nullptr;
};

}  // namespace

struct half_order {
  window_shape window;
  bool depthwise;
  rest behind;
  row_programs row;
  row_programs lower = {};  // of the second row of each pair; a last row alone goes in turn
  const half_order* group = nullptr;  // for output channels that fill a group of four
};

namespace {

// clang-format off
constexpr half_order dilated_group =
    {{3, 3, 1, 8}, false, rest::one_four, {&in_turn, &in_turn, &in_turn_twice}};
// Found by window and kind together, so 3x3 with stride 1 has a depthwise and a dense entry. Rows
// go in pairs exactly when the second set of programs has one for eight pixels.
constexpr half_order orders[] = {
    {{3, 3, 1, 1}, true, rest::ones, {&in_turn, {}, &crossed3},
     {&last_row3, {}, &crossed3_from_last}},
    {{3, 3, 1, 2}, true, rest::fours, {&columns3, &outer_columns3}},
    {{3, 3, 3, 1}, true, rest::one_four, {&nearly_even3, &in_turn, &crossed3}},
    {{5, 5, 1, 1}, true, rest::fours, {&upper5, &in_turn}, {&lower5, &in_turn}},
    {{5, 5, 2, 1}, true, rest::fours, {&in_turn, &in_turn}, {&last_rows5, &last_rows5}},
    {{7, 7, 1, 1}, true, rest::fours, {&even_odd_columns7, &even_odd_columns7}},
    {{3, 3, 1, 1}, false, rest::fours_late, {&even_odd3, &in_turn}},
    {{3, 3, 2, 1}, false, rest::fours_late, {&even_odd3, &in_turn}},
    {{3, 3, 1, 2}, false, rest::fours, {&pair3, &pair3}},
    {{3, 3, 1, 4}, false, rest::one_four, {&even_odd3, &even_odd3, &apart_twice}},
    {{3, 3, 1, 8}, false, rest::ones, {&even_odd3, {}, &in_turn_twice}, {}, &dilated_group},
    {{3, 3, 1, 16}, false, rest::ones, {&even_odd3, {}, &apart_twice}},
    {{4, 4, 4, 1}, false, rest::fours, {&columns4, &columns4_four}},
    {{5, 1, 1, 1}, false, rest::ones, {&in_turn, {}, &floats5x1}},
    {{5, 5, 1, 1}, false, rest::fours, {&upper5, &in_turn}, {&lower5, &in_turn}},
    {{5, 5, 2, 1}, false, rest::fours, {&in_turn, &in_turn}, {&last_rows5, &last_rows5}},
};
// clang-format on

// These take their taps in turn everywhere.
constexpr window_shape plain_depthwise[] = {{2, 2, 1, 1}};
// Looked up before the table above, so a window listed in both would count as plain.
constexpr window_shape plain_dense[] = {{1, 1, 1, 1}, {1, 1, 2, 1}, {1, 3, 1, 1}, {1, 5, 1, 1},
                                        {2, 2, 1, 1}, {2, 2, 2, 1}, {4, 4, 2, 1}, {5, 5, 3, 1},
                                        {7, 1, 1, 1}, {7, 7, 1, 1}, {7, 7, 2, 1}, {7, 7, 3, 1},
                                        {9, 9, 1, 1}};

// All others do so too, but round twice.
constexpr half_order uncommon = {{}, false, rest::ones, {&in_turn_twice, {}, &in_turn_twice}};

half_spans find_spans(const half_order& chosen, int channel, int channels, int y, int rows,
                      int width) {
  // With 10 output channels, 0 to 7 fill groups of four, while 8 and 9 are left over.
  const bool grouped = channel < channels / 4 * 4;
  const half_order& order = grouped && chosen.group ? *chosen.group : chosen;
  const bool paired = order.lower.eight;
  // With 5 rows, 0 to 3 make two pairs and row 4 is alone.
  if (paired && y + 1 == rows && y % 2 == 0) return {{{width, &in_turn}}};
  const row_programs& row = paired && y % 2 ? order.lower : order.row;
  // Rounding up for fours_late may pass the end of the row: a width of 13 gives 16, so eights
  // cover everything, while 12 gives 8 and leaves a block of four.
  const int eights = (width + (order.behind == rest::fours_late ? 3 : 0)) / 8 * 8;
  const int fours = order.behind == rest::ones       ? eights
                    : order.behind == rest::one_four ? width / 4 * 4
                                                     : width;
  // These are ends, not lengths, and a span that ends no later than the one before it is empty. A
  // width of 14 under one_four gives 8, 12 and 14: a block of eight, one of four and two single
  // pixels.
  return {{{eights, row.eight}, {fours, row.four}, {width, row.one}}};
}

// The fast operator goes by blocks of twelve pixels, and only one or two channels that
// fill no group differ: behind the last whole block.
half_spans find_packed_spans(int channel, int channels, int y, int rows, int width) {
  // With 10 channels, 8 and 9 take the special path; with 11, the three left over go in turn like
  // the rest.
  const int left = channels % 4;
  if (left == 3 || channel < channels - left) return {{{width, &in_turn}}};
  // More than four pixels behind the last twelve make a block of eight: a width of 30 gives 24 and
  // 32, one of 28 gives 24 and 24 and leaves four pixels to the last span.
  const int twelves = width / 12 * 12, eights = width - twelves > 4 ? twelves + 8 : twelves;
  // Rows count in threes: of 10 rows, only row 9 falls outside and uses packed3_eight.
  const bool in_three = y < rows / 3 * 3;
  return {{{twelves, &in_turn},
           {eights, in_three ? &in_turn : &packed3_eight},
           {width, &packed3_four}}};
}

}  // namespace

// Its contents are not used; find_half_spans compares the address, so a copy would not be
// recognised.
const half_order packed_half_order = {};

const half_order* find_half_order(const window_shape& window, bool depthwise) {
  if (depthwise ? window.is_in(plain_depthwise) : window.is_in(plain_dense)) return nullptr;
  for (const half_order& order : orders) {
    if (order.window == window && order.depthwise == depthwise) return &order;
  }
  // Serves depthwise and dense windows alike, as its own window and kind are not compared.
  return &uncommon;
}

half_spans find_half_spans(const half_order& order, int channel, int channels, int y, int rows,
                           int width) {
  return &order == &packed_half_order ? find_packed_spans(channel, channels, y, rows, width)
                                      : find_spans(order, channel, channels, y, rows, width);
}
