// Convolutions of 3 x 3 windows by transformed tiles: 4 x 4 outputs cost 36 products
// instead of 144.
#include "nn/opencl/ops/operators.h"
#include "nn/opencl/ops/window.h"
#include "nn/opencl/runtime.h"

namespace {

// Outputs along each side of a tile. With a window of 3, such a tile reads 4 + 3 - 1 = 6 pixels a
// side, and its neighbours overlap it by 2.
constexpr int32_t tile = 4;
// 6 x 6, the pixels that a tile reads; the transform keeps their number.
constexpr int32_t values = 36;  // of a transformed tile

// Rounds up, so a last tile that is only partly filled counts too: an extent of 10 takes 3 tiles,
// and missing then gives 2.
int32_t tiles(int32_t extent) { return (extent + tile - 1) / tile; }

// Pixels that complete the last tile.
int32_t missing(int32_t extent) { return tiles(extent) * tile - extent; }

// What the flat and the deep form share: four steps, of which the first transforms the weights in
// create and the other three, after an optional padding, run on the input. A derived create calls
// find_kernels, allocate_weights, sets the arguments of transform_weights, and ends with
// finish_weights, in this order, as each needs what the one before it made.
struct winograd_base : ocl_winograd_record {
  auto kernels() {
    return std::array{&transform_weights, &padding.kernel, &transform_tiles, &multiply,
                      &transform_back};
  }

  auto own_tensors() { return std::array{&weights}; }

  uint32_t find_kernels(ocl_call& call, const char* padding_kernels, int32_t border,
                        const char* steps) {
    // Without padding the handle stays unset, and prepare reads the input itself.
    if (padding.used) {
      const ocl_kernel_name name = padding_kernel_name(padding_kernels, border);
      if (const uint32_t status = call.find_kernel(&padding.kernel, name)) return status;
    }
    // The place in this array is the number put into the kernel's name, so the order must stay
    // that of the steps 0 to 3. The padding kernel is no step and has its own name.
    kernel_handle* const handles[] = {&transform_weights, &transform_tiles, &multiply,
                                      &transform_back};
    for (int step = 0; step < 4; ++step) {
      if (const uint32_t status = call.find_kernel(handles[step], ocl_kernel_name(steps, step))) {
        return status;
      }
    }
    return kelp_ok;
  }

  // Makes room for the transformed weights: a plane for each of a tile's values.
  uint32_t allocate_weights(ocl_call& call, int32_t width) {
    const int32_t outputs = call.output().dims.c;
    kelp_tensor tensor = call.constant();
    // A constant that already has memory of its own may be stored there in another type than its
    // tensor tells, so the memory's type goes first.
    const uint32_t dtype = memory_of(tensor) ? memory_of(tensor)->dtype() : tensor.dtype;
    tensor.layout = call.input().layout;
    // Outputs lie along the height and inputs along the width. With 6 inputs and 16 outputs this
    // makes 36 planes of 16 rows, each 6 wide and 8 apart.
    tensor.dims = {1, values, outputs, width, 1};
    tensor.align[0] = round_up4(width);
    tensor.align[1] = round_up4(outputs);
    tensor.align[2] = values;
    weights.set(tensor);
    return weights.take(ocl_memory::create(ocl_form::packed, dtype,
                                           {uint32_t(width), uint32_t(outputs), uint32_t(values)},
                                           {4, 4, 4}));
  }

  // Runs the first step, once for the life of the network.
  uint32_t finish_weights() {
    // finish waits for the device, so kelp_ok means that the weights are there and not just on
    // their way. The kernel goes even after a failure, as no later step launches it.
    const bool done = launch(transform_weights) && ocl_runtime::get().finish();
    destroy_kernel(&transform_weights);
    return done ? kelp_ok : kelp_not_ready;
  }
};

struct winograd : winograd_base {
  struct takes_no_depth;

  uint32_t create(ocl_call& call) {
    if (const uint32_t status =
            find_kernels(call, "padding", call.params<kelp_conv_params>().window.pad_type,
                         "winograd_4x4_3x3_step%d")) {
      return status;
    }
    const kelp_dims &in = call.input().dims, &out = call.output().dims;
    const int32_t inputs_c = in.c, outputs = out.c;
    // Has to come before the transform, which takes the extents from the layer's channels and not
    // from the constant. For 3 x 3 windows, 32 inputs, 64 outputs and one group, the constant must
    // hold 32 * 64 * 9 = 18432 elements.
    if (!weights_suit(call.constant().dims, call.params<kelp_conv_params>().window, in, out)) {
      return kelp_bad_argument;
    }
    if (const uint32_t status = allocate_weights(call, inputs_c)) return status;
    const ocl_pitch from = memory_pitch(call.constant()), to = memory_pitch(weights.get());
    const uint32_t status = ocl_arguments(&transform_weights)
                                .tensor(call.constant())
                                .tensor(weights.get())
                                .shape<8>({inputs_c, from.row, from.plane, to.row, to.plane})
                                .cover(inputs_c, outputs, 1, 1, 1);
    return status ? status : finish_weights();
  }

  // Sets the arguments for the current extents, and binds the tensors between the steps: the
  // source goes to spread, spread and the weights to multiplied, and that to the output. The
  // weights themselves stay as create left them.
  uint32_t prepare(ocl_call& call) {
    const kelp_window_params& w = call.params<kelp_conv_params>().window;
    const kelp_tensor& out = call.output();
    const kelp_dims &in = call.input().dims, &to = out.dims;
    // The weights were transformed for the channels seen in create; an input or output with others
    // can't use them.
    if (!weights_suit(call.constant().dims, w, in, to)) return kelp_bad_argument;
    kelp_tensor source = call.input();
    if (padding.used) {
      // The last tile reads its full 6 pixels even where the output ends inside it, so the pads at
      // the bottom and right grow. An input 10 high with pads of 1 gives 10 outputs in 3 tiles; 2
      // are missing, the bottom pad becomes 3, and the copy is 1 + 10 + 3 = 14 high, just what 3 *
      // 4 + 2 asks for.
      const ocl_pads pads = {w.pad_top, w.pad_left, w.pad_bottom + missing(to.h),
                             w.pad_right + missing(to.w)};
      if (const uint32_t status = prepare_padding(call, &padding.kernel, padding.tensor, pads,
                                                  w.pad_value.number, &source)) {
        return status;
      }
    }
    kelp_tensor spread = inputs.get(), multiplied = products.get();
    // A texel holds four channels of one value of a tile, and takes four elements of the row. An
    // output of 10 x 10 has 9 tiles, and so a row of 36.
    const int32_t row = tile * tiles(to.h) * tiles(to.w);  // a texel for each tile
    // Each of the 36 values has its plane, with a line for every four channels: 6 inputs take 2
    // lines.
    spread.dims = {in.n, values, round_up4(in.c) / 4, row, 1};
    multiplied.dims = {in.n, values, round_up4(to.c) / 4, row, 1};
    if (bind_own_tensor(call.net, input_buffer, &spread) ||
        bind_own_tensor(call.net, product_buffer, &multiplied)) {
      return kelp_bad_argument;
    }
    const ocl_pitch source_pitch = pitch_of(source), spread_pitch = pitch_of(spread),
                    product_pitch = pitch_of(multiplied), out_pitch = pitch_of(out),
                    weight_pitch = memory_pitch(weights.get());
    // The range follows the output and not the source: tiles are counted by the pixels they yield,
    // while a padded source is longer than that.
    if (const uint32_t status = ocl_arguments(&transform_tiles)
                                    .tensor(source)
                                    .tensor(spread)
                                    .shape<8>({source.dims.c, source_pitch.row, source_pitch.plane,
                                               spread_pitch.row, spread_pitch.plane})
                                    .cover(to.w, to.h, 1, source.dims.c, in.n)) {
      return status;
    }
    // In the transformed tiles the convolution is a plain product, summed over the inputs, and
    // each value meets only its own plane of the weights. So the range has the tiles as its width
    // and the values in place of the channels.
    if (const uint32_t status =
            ocl_arguments(&multiply)
                .tensor(spread)
                .tensor(multiplied)
                .tensor(weights.get())
                .shape<8>({spread_pitch.row, spread_pitch.plane, product_pitch.row,
                           product_pitch.plane, weight_pitch.row, weight_pitch.plane,
                           round_up4(in.c) / 4})
                .cover(tiles(to.h) * tiles(to.w), round_up4(to.c) / 4, 1, values, in.n)) {
      return status;
    }
    const kelp_tensor &bias = call.channel_constant(1), &slope = call.channel_constant(2);
    // Bias and activation wait for this step, since they apply to pixels: an activation isn't
    // linear, and would give something else on transformed values.
    return ocl_arguments(&transform_back)
        .tensor(multiplied)
        .tensor(out)
        .tensor(bias)
        .tensor(slope)
        .value(activation.limit)
        .shape<8>({product_pitch.row, product_pitch.plane, to.c, out_pitch.row, out_pitch.plane,
                   memory_pitch(bias).plane, memory_pitch(slope).plane, int32_t(activation.active)})
        .cover(to);
  }
};

// The same steps with a depth. Only height and width are transformed; the depth of the window
// remains a sum, for which the weights of all its taps lie side by side.
struct winograd3d : winograd_base {
  uint32_t create(ocl_call& call) {
    const auto& p = call.params<kelp_conv3d_params>();
    if (const uint32_t status =
            find_kernels(call, "padding3d", p.pad_type, "winograd3d_4x4_3x3_step%d")) {
      return status;
    }
    const kelp_dims& in = call.input().dims;
    // Each tap of the depth takes whole texels of inputs: 6 inputs and a depth of 3 make 8 * 3 =
    // 24.
    const int32_t width = round_up4(in.c) * p.kernel_d;
    if (const uint32_t status = allocate_weights(call, width)) return status;
    const ocl_pitch from = memory_pitch(call.constant()), to = memory_pitch(weights.get());
    const uint32_t status =
        ocl_arguments(&transform_weights)
            .tensor(call.constant())
            .tensor(weights.get())
            .shape<8>({round_up4(in.c), in.d, from.row, from.plane, to.row, to.plane})
            .cover(width, call.output().dims.c, 1, 1, 1);
    return status ? status : finish_weights();
  }

  uint32_t prepare(ocl_call& call) {
    const auto& p = call.params<kelp_conv3d_params>();
    const kelp_tensor& out = call.output();
    const kelp_dims &in = call.input().dims, &to = out.dims;
    kelp_tensor source = call.input();
    if (padding.used) {
      // Only the bottom and right are filled up to whole tiles. The depth isn't cut into tiles, so
      // its pads go on as they are.
      const ocl_pads pads = {p.pad_top, p.pad_left, p.pad_bottom + missing(to.h),
                             p.pad_right + missing(to.w)};
      if (const uint32_t status =
              prepare_padding3d(call, &padding.kernel, padding.tensor, pads, p.pad_front,
                                p.pad_back, p.pad_value.number, &source)) {
        return status;
      }
    }
    kelp_tensor spread = inputs.get(), multiplied = products.get();
    if (bind_own_tensor(call.net, input_buffer, &spread) ||
        bind_own_tensor(call.net, product_buffer, &multiplied)) {
      return kelp_bad_argument;
    }
    const ocl_pitch source_pitch = pitch_of(source), spread_pitch = pitch_of(spread),
                    product_pitch = pitch_of(multiplied), out_pitch = pitch_of(out),
                    weight_pitch = memory_pitch(weights.get());
    if (const uint32_t status =
            ocl_arguments(&transform_tiles)
                .tensor(source)
                .tensor(spread)
                .shape<8>({source.dims.d, round_up4(source.dims.c), source_pitch.row,
                           source_pitch.plane, spread_pitch.row, spread_pitch.plane})
                .cover(to.w, to.h, source.dims.d, source.dims.c, to.n)) {
      return status;
    }
    // The shape's eight places are taken, so the number of input texels follows as a value. The
    // frames of the output are stacked in the height: 6 channels and 5 frames make 2 * 5 = 10
    // lines.
    if (const uint32_t status =
            ocl_arguments(&multiply)
                .tensor(spread)
                .tensor(multiplied)
                .tensor(weights.get())
                .shape<8>({spread_pitch.row, spread_pitch.plane, to.d, to.c, product_pitch.row,
                           product_pitch.plane, weight_pitch.row, weight_pitch.plane})
                .value(round_up4(in.c) / 4)
                .cover(tiles(to.h) * tiles(to.w), round_up4(to.c) / 4 * to.d, 1, values, 1)) {
      return status;
    }
    const kelp_tensor &bias = call.channel_constant(1), &slope = call.channel_constant(2);
    // The depth takes the place that the activation's flag has in the flat form's shape, so here
    // the flag is a value, ahead of the limit.
    return ocl_arguments(&transform_back)
        .tensor(multiplied)
        .tensor(out)
        .tensor(bias)
        .tensor(slope)
        .value(activation.active)
        .value(activation.limit)
        .shape<8>({product_pitch.row, product_pitch.plane, to.d, to.c, out_pitch.row,
                   out_pitch.plane, memory_pitch(bias).plane, memory_pitch(slope).plane})
        .cover(to);
  }
};

}  // namespace

// A const at namespace scope is private to its source unless an earlier declaration says extern,
// so other sources reach these two only through such a declaration.
const kelp_op_type ocl_conv_winograd = operator_type<winograd>();
const kelp_op_type ocl_conv3d_winograd = operator_type<winograd3d>();
