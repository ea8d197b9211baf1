#include "nn/opencl/kernel_registry.h"

#include <algorithm>
#include <cctype>
#include <list>
#include <map>
#include <string_view>

#include "nn/opencl/kernel_sources.h"

namespace {

// Begins a text of our own; the source's name ends the line.
constexpr std::string_view marker = "//kernel ";

struct kernel_row {
  std::string_view source;  // kernels/*.cl
  std::vector<kernel_block> blocks;
  std::string_view names;
};

// Work sizes of stored networks rely on these blocks.
const kernel_row kernels[] = {
    {"conv",
     {{4, 1, 1, 4, 1}},
     "conv3d_k1x1x1_s2x2x2_d1x1x1 conv_k1x1_s1x1_d1x1 conv_k1x1_s2x2_d1x1 conv_k3x3_s1x1_d16x16 "
     "conv_k3x3_s1x1_d2x2 conv_k3x3_s1x1_d4x4 conv_k3x3_s1x1_d8x8 group_conv_k1x1_s1x1_d1x1 "
     "group_conv_k1x1_s1x4_d1x1"},
    {"conv",
     {{4, 2, 1, 1, 1}},
     "conv3d_k3x3x3_s1x1x1_d1x1x1 conv_k7x7_s2x2_d1x1 conv_k7x7_s3x3_d1x1 "
     "depthwise_conv_k3x3_s1x1_d1x1_p1x1x1x1 depthwise_conv_k3x3_s2x2_d1x1_p0x1x0x1 "
     "depthwise_conv_k5x5_s1x1_d1x1_p2x2x2x2 depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2 "
     "group_conv_k2x2_s1x1_d1x1 group_conv_k3x3_s1x1_d1x1 group_conv_k3x3_s2x2_d1x1 "
     "group_conv_k4x4_s1x1_d1x1 group_conv_k4x4_s2x2_d1x1 group_conv_k5x5_s2x2_d1x1 "
     "group_conv_k7x7_s2x2_d1x1"},
    {"conv",
     {{4, 1, 1, 1, 1}},
     "conv3d_k3x3x3_s1x1x1_d2x2x2 conv3d_k3x3x3_s2x2x2_d1x1x1 conv_k14x14_s14x14_d1x1 "
     "conv_k16x16_s16x16_d1x1 conv_k32x32_s32x32_d1x1 conv_k4x4_s4x1_d1x1 conv_k4x4_s4x4_d1x1 "
     "group_conv_k2x2_s2x2_d1x1 group_conv_k3x3_s1x1_d16x16 group_conv_k3x3_s1x1_d2x2 "
     "group_conv_k3x3_s1x1_d4x4 group_conv_k3x3_s1x1_d8x8 group_conv_k3x3_s3x3_d1x1"},
    {"conv",
     {{4, 1, 1, 2, 1}},
     "conv_k1x3_s1x1_d1x1 conv_k1x5_s1x1_d1x1 conv_k1x7_s1x1_d1x1 conv_k2x2_s2x2_d1x1 "
     "conv_k3x3_s3x3_d1x1 conv_k5x5_s3x3_d1x1"},
    {"conv",
     {{4, 2, 1, 2, 1}},
     "conv_k2x2_s1x1_d1x1 conv_k3x1_s1x1_d1x1 conv_k3x3_s1x1_d1x1 conv_k3x3_s2x2_d1x1 "
     "conv_k4x4_s1x1_d1x1 conv_k5x1_s1x1_d1x1 conv_k5x5_s2x2_d1x1 conv_k7x1_s1x1_d1x1"},
    {"conv", {{4, 2, 1, 2, 1}, {4, 1, 1, 2, 1}}, "conv_k4x4_s2x2_d1x1"},
    {"conv",
     {{4, 4, 1, 1, 1}},
     "conv_k5x5_s1x1_d1x1 conv_k7x7_s1x1_d1x1 conv_k9x9_s1x1_d1x1 group_conv_k5x5_s1x1_d1x1 "
     "group_conv_k7x7_s1x1_d1x1 group_conv_k9x9_s1x1_d1x1"},
    {"conv", {{1, 1, 1, 1, 1}}, "depthwise_full_conv nchw_to_oihw"},
    {"deconv", {{32, 1, 1, 2, 1}}, "deconv_k16x16_s8x8_d1x1 deconv_k8x8_s8x8_d1x1"},
    {"deconv",
     {{8, 2, 1, 2, 1}},
     "deconv_k2x2_s2x2_d1x1 deconv_k3x3_s2x2_d1x1 deconv_k3x3_s2x2_d1x1_p1x1"},
    {"deconv", {{12, 3, 1, 1, 1}}, "deconv_k3x3_s3x3_d1x1 group_deconv_k3x3_s3x3_d1x1"},
    {"deconv",
     {{8, 2, 1, 1, 1}, {8, 4, 1, 1, 1}},
     "deconv_k4x4_s2x2_d1x1 deconv_k4x4_s2x2_d1x1_p1x1x1x1"},
    {"deconv", {{16, 4, 1, 1, 1}}, "deconv_k4x4_s4x4_d1x1 group_deconv_k4x4_s4x4_d1x1"},
    {"deconv", {{16, 1, 1, 2, 1}}, "deconv_k8x8_s4x4_d1x1"},
    {"deconv", {{32, 1, 1, 1, 1}}, "group_deconv_k16x16_s8x8_d1x1"},
    {"deconv",
     {{8, 2, 1, 1, 1}},
     "group_deconv_k1x1_s2x2_d1x1 group_deconv_k2x2_s2x2_d1x1 group_deconv_k3x3_s2x2_d1x1 "
     "group_deconv_k4x4_s2x2_d1x1"},
    {"deconv", {{16, 1, 1, 1, 1}}, "group_deconv_k8x8_s4x4_d1x1"},
    {"winograd", {{4, 1, 1, 1, 1}}, "winograd_4x4_3x3_step0 winograd_4x4_3x3_step2"},
    {"winograd", {{4, 4, 1, 4, 1}}, "winograd_4x4_3x3_step1 winograd_4x4_3x3_step3"},
    {"pad",
     {{4, 1, 1, 1, 1}},
     "padding3d_constant padding3d_reflect padding_constant padding_reflect padding_remove "
     "padding_replicate"},
    {"pair", {{4, 1, 1, 1, 1}}, "compare eltwise equal_select max_select where"},
    {"unary",
     {{4, 1, 1, 1, 1}},
     "clamp elu gelu gelu_tanh gman hardsigmoid hardswish math_function relu scale sigmoid "
     "softplus tanh"},
    {"pool", {{1, 1, 1, 1, 1}}, "global_pooling_ave_axis_w global_pooling_ave global_pooling_max"},
    {"pool",
     {{4, 1, 1, 1, 1}},
     "global_pooling_max_axis_w pooling_ave_k2x2_s2x2 pooling_ave_k3x3_s2x2 "
     "pooling_ave_k3x3_s3x3 pooling_ave_k4x4_s1x1 pooling_ave_k4x8_s4x8 pooling_ave_k5x1_s1x1 "
     "pooling_k1x1_s2x2 pooling_k1x1_s4x4 pooling_max_k13x13_s1x1 pooling_max_k2x2_s2x1 "
     "pooling_max_k2x2_s2x2 pooling_max_k3x3_s2x2 pooling_max_k3x3_s3x3 pooling_max_k5x5_s1x1 "
     "pooling_max_k7x7_s3x3 pooling_max_k9x9_s1x1"},
    {"pool",
     {{4, 2, 1, 1, 1}},
     "pooling_ave_k3x3_s1x1 pooling_ave_k7x7_s1x1 pooling_max_k2x2_s1x1 pooling_max_k3x3_s1x1"},
    {"reduce",
     {{4, 1, 1, 1, 1}},
     "argmax_axis_c argmin_axis_c reduce_max_axis_c reduce_mean_axis_c reduce_min_axis_c "
     "reduce_prod_axis_c softmax_axis_c softmax_axis_h softmax_axis_w"},
    {"reduce", {{1, 1, 1, 1, 1}}, "argmax_axis_dhw argmin_axis_dhw softmax_axis_w_reduce topk"},
    {"norm", {{1, 1, 1, 1, 1}}, "instance_norm_step0 layer_norm_w_step0"},
    {"norm",
     {{4, 1, 1, 1, 1}},
     "instance_norm_step1 layer_norm_w_step1 mad_in max_select_norm_step0 max_select_norm_step1 "
     "normalizenn_axis_c"},
    {"matrix",
     {{4, 1, 1, 1, 1}},
     "inner_product_axis_c lstm_step0 lstm_step1 lstm_step2 matmul_axis_w"},
    {"matrix", {{1, 4, 1, 1, 1}}, "inner_product_axis_chw"},
    {"matrix", {{4, 1, 1, 1, 1}, {4, 1, 1, 4, 1}}, "inner_product_axis_w"},
    {"matrix", {{1, 1, 1, 1, 1}}, "inverse"},
    {"fft", {{1, 1, 1, 1, 1}}, "fft_cols fft_rows ifft_cols ifft_rows"},
    {"join",
     {{4, 1, 1, 1, 1}},
     "concat_axis_w concat_common shuffle_channel_concat slice_axis_w slice_common"},
    {"join", {{4, 2, 1, 1, 1}}, "constexpand_axis_c"},
    {"move",
     {{4, 1, 1, 1, 1}},
     "depth2space_common permute reshape_chw reshape_hwc shuffle_channel space2depth_common "
     "strided_slice tile_axis_c tile_axis_hw tile_common transpose_axis_c unfold"},
    {"move", {{8, 2, 1, 1, 1}}, "depth2space"},
    {"move", {{1, 1, 1, 1, 1}}, "gather scatter_elements"},
    {"move", {{4, 4, 1, 1, 1}}, "rotate transpose_axis_hw"},
    {"move", {{4, 1, 1, 4, 1}}, "space2depth"},
    {"resample",
     {{4, 1, 1, 1, 1}},
     "grid_sample_4d grid_sample_5d resize_bilinear_3d resize_bilinear"},
    {"resample", {{4, 2, 1, 1, 1}}, "resize_nearest"},
    {"resample", {{8, 2, 2, 1, 1}}, "upsample3d_2x2x2"},
    {"resample", {{8, 2, 1, 1, 1}}, "upsample_2x2"},
    {"picture", {{4, 1, 1, 1, 1}}, "cost_volume"},
    {"picture", {{4, 2, 1, 1, 1}}, "nv21_to_rgb rgb_to_nv21"},
    {"picture", {{1, 1, 1, 1, 1}}, "priorbox"},
    {"convert",
     {{4, 1, 1, 1, 1}},
     "dt2uchar dt2ushort float2half half2float input output uchar2dt ushort2dt"},
};

// Settings that stand in a kernel's name, "conv_k3x1_s1x1_d1x1", as macros: KERNEL0 3,
// KERNEL1 1, STRIDE0 1 ... What comes before them tells the kernel's body: BODY_conv.
std::string settings(std::string_view name) {
  static const std::map<char, const char*> words = {
      {'k', "KERNEL"}, {'s', "STRIDE"}, {'d', "DILATION"}, {'p', "PAD"}};
  std::string numbers;
  size_t body = name.size();
  for (size_t at = 0; at + 2 < name.size(); ++at) {
    const auto word = words.find(name[at + 1]);
    if (name[at] != '_' || word == words.end() || !std::isdigit(name[at + 2])) continue;
    body = std::min(body, at);
    size_t end = at + 1;
    for (int axis = 0; end < name.size() && name[end] != '_'; ++axis) {
      const size_t begin = end + 1;
      end = std::min(name.find_first_of("x_", begin), name.size());
      numbers += "#define " + (word->second + std::to_string(axis)) + " ";
      numbers += std::string(name.substr(begin, end - begin)) + "\n";
    }
  }
  return "#define BODY_" + std::string(name.substr(0, body)) + "\n" + numbers;
}

std::map<std::string, kernel_binary>& binaries() {
  static std::map<std::string, kernel_binary> all;
  return all;
}

void register_kernel(const kernel_row& row, std::string_view name) {
  static std::list<std::string> texts;  // entries point into them
  static constexpr struct {
    const char *name, *macros;
    bool images;
  } forms[] = {{"_image", "#define IMAGE\n", true},
               {"_image_half", "#define IMAGE\n#define HALF\n", true},
               {"_buffer", "", false},
               {"_buffer_half", "#define HALF\n", false}};
  const std::string common = std::string(marker).append(row.source).append("\n") + settings(name);
  for (const auto& form : forms) {
    const std::string& text = texts.emplace_back(common + form.macros);
    const std::string key = std::string(name) + form.name + "_arm64";
    const auto add = [&](const char* set) {
      register_kernel_binary(
          key + set, {reinterpret_cast<const uint8_t*>(text.data()), text.size(), row.blocks});
    };
    add("");
    if (!form.images) continue;
    for (const char* set : {"_qc_adreno_640", "_qc_adreno_730", "_qc_adreno_830"}) add(set);
  }
}

bool register_kernels() {
  for (const kernel_row& row : kernels) {
    for (size_t at = 0, end; at < row.names.size(); at = end + 1) {
      end = std::min(row.names.find(' ', at), row.names.size());
      register_kernel(row, row.names.substr(at, end - at));
    }
  }
  return true;
}

std::string block_macros(size_t entry, const kernel_block& block) {
  const auto macro = [](const char* name, const std::string& value) {
    return std::string("#undef ") + name + "\n#define " + name + " " + value + "\n";
  };
  return (entry ? "#define SECOND_ENTRY\n" : "") +
         macro("ENTRY", "encrypted_kernel_name_" + std::to_string(entry)) +
         macro("BLOCK_W", std::to_string(block.w)) + macro("BLOCK_H", std::to_string(block.h)) +
         macro("BLOCK_D", std::to_string(block.d)) + macro("BLOCK_C", std::to_string(block.c));
}

std::string_view find_source(std::string_view name) {
  for (const embedded_file* file = kNnKernels; file->name; ++file) {
    if (file->name == name) return file->text;
  }
  return {};
}

}  // namespace

void register_kernel_binary(const std::string& key, const kernel_binary& binary) {
  binaries().emplace(key, binary);
}

const kernel_binary* find_kernel_binary(const std::string& name, const std::string& key_suffix) {
  static const bool registered = register_kernels();
  for (const std::string& key : {name + key_suffix, name + "_arm64"}) {
    const auto found = binaries().find(key);
    if (registered && found != binaries().end() && found->second.data) return &found->second;
  }
  return nullptr;
}

bool read_kernel_text(const kernel_binary& binary, std::string* text) {
  const std::string_view entry(reinterpret_cast<const char*>(binary.data), binary.size);
  if (!entry.starts_with(marker)) return false;
  const size_t line = entry.find('\n');
  const std::string_view source = find_source(entry.substr(marker.size(), line - marker.size()));
  *text = std::string(entry).append(find_source("common"));
  for (size_t i = 0; i < binary.blocks.size(); ++i) {
    text->append(block_macros(i, binary.blocks[i])).append(source);
  }
  return true;
}
