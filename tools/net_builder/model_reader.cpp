#include "model_reader.h"

#include <fstream>
#include <map>
#include <nlohmann/json.hpp>
#include <stdexcept>

namespace {

using json = nlohmann::json;
using tensor = net_builder::tensor;

// Networks keep their scratch in the workspace from this revision on.
constexpr uint32_t revision = 300;

std::vector<float> read_floats(const std::string& path) {
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  if (!file) throw std::runtime_error(path + " can't be read");
  std::vector<float> values(static_cast<size_t>(file.tellg()) / sizeof(float));
  file.seekg(0);
  file.read(reinterpret_cast<char*>(values.data()),
            static_cast<std::streamsize>(values.size() * sizeof(float)));
  return values;
}

kelp_dims shape_of(const json& shape) {
  return {shape.at(0), shape.at(1), shape.at(2), shape.at(3), 1};
}

class reader {
 public:
  reader(const json& description, std::vector<float> weights, uint32_t device, uint32_t dtype)
      : description_(description),
        weights_(std::move(weights)),
        dtype_(dtype),
        net_(revision, device) {}

  model read() {
    const json& input = description_.at("input");
    shapes_[input.at("name")] = shape_of(input.at("shape"));
    tensors_[input.at("name")] = net_.input(shape_of(input.at("shape")), dtype_);
    for (const json& layer : description_.at("layers")) {
      std::vector<tensor> inputs;
      for (const json& name : layer.at("inputs")) inputs.push_back(tensors_.at(name));
      tensors_[layer.at("name")] = add(layer, inputs);
      shapes_[layer.at("name")] = shape_of(layer.at("output_shape"));
    }
    for (const json& name : description_.at("outputs")) net_.output(tensors_.at(name));
    return net_.build();
  }

 private:
  const kelp_dims& input_shape(const json& layer) const {
    return shapes_.at(layer.at("inputs").at(0));
  }

  net_builder::constant values(const json& place, kelp_dims dims, uint32_t layout) const {
    const size_t offset = place.at("offset"), count = place.at("count");
    if (offset + count > weights_.size()) throw std::runtime_error("weights lie outside the file");
    return net_builder::floats(weights_.data() + offset, count, dims, layout);
  }

  static int32_t activation(const json& layer) {
    static const std::map<std::string, int32_t> codes = {{"none", 0}, {"relu", 1}, {"relu6", 2}};
    return codes.at(layer.at("activation"));
  }

  static void set_pair(const json& values, int32_t* h, int32_t* w) {
    *h = values[0];
    *w = values[1];
  }
  static void set_window(kelp_window_params* window, const json& layer, int32_t channels) {
    window->group = layer.at("group");
    window->num_output = channels;
    set_pair(layer.at("kernel"), &window->kernel_h, &window->kernel_w);
    set_pair(layer.at("stride"), &window->stride_h, &window->stride_w);
    set_pair(layer.at("dilation"), &window->dilation_h, &window->dilation_w);
    const json& pads = layer.at("pads");
    window->pad_top = pads[0];
    window->pad_left = pads[1];
    window->pad_bottom = pads[2];
    window->pad_right = pads[3];
    window->bias_term = 1;
  }

  tensor add(const json& layer, const std::vector<tensor>& inputs) {
    const std::string kind = layer.at("kind");
    const kelp_dims in = input_shape(layer), out = shape_of(layer.at("output_shape"));
    const auto weighted = [&](kelp_dims weights) {
      return std::vector<net_builder::constant>{
          values(layer.at("weights"), weights, kelp_weights),
          values(layer.at("bias"), {out.c, 1, 1, 1, 1}, kelp_bias)};
    };
    if (kind == "convolution" || kind == "deconvolution") {
      const bool spreads = kind == "deconvolution";
      const int group = layer.at("group");
      return net_.add(
          spreads ? kind_deconvolution : kind_convolution, inputs,
          [&](layer_words words) {
            if (spreads) {
              auto& p = words.params<kelp_deconv_params>();
              set_window(&p.window, layer, out.c);
              p.activation = static_cast<uint32_t>(activation(layer));
            } else {
              auto& p = words.params<kelp_conv_params>();
              set_window(&p.window, layer, out.c);
              p.fused_activation = activation(layer);
            }
          },
          weighted({out.c, in.c / group, layer.at("kernel")[0], layer.at("kernel")[1], 1}));
    }
    if (kind == "inner_product") {
      return net_.add(
          kind_innerproduct, inputs,
          [&](layer_words words) {
            auto& p = words.params<kelp_innerproduct_params>();
            p.num_output = p.output_c = out.c;
            p.bias_term = 1;
            p.activation = activation(layer);
          },
          weighted({out.c, in.c * in.h * in.w, 1, 1, 1}));
    }
    if (kind == "sum") {
      return net_.add(kind_eltwise, inputs, [&](layer_words words) {
        words.params<kelp_eltwise_params>().activation = activation(layer);
      });
    }
    if (kind == "upsample") {
      return net_.add(kind_upsample, inputs, [&](layer_words words) {
        words.params<kelp_upsample_params>().factor = layer.at("scale");
      });
    }
    if (kind == "global_average_pooling") {
      return net_.add(kind_pooling, inputs, [&](layer_words words) {
        words.params<kelp_pooling_params>().global_pooling = 1;
        words.params<kelp_pooling_params>().method = 1;
      });
    }
    if (kind == "softmax") {
      return net_.add(kind_softmax, inputs);
    }
    if (kind == "concatenation") {
      return net_.add(kind_concat, inputs, [&](layer_words words) {
        words.params<kelp_concat_params>().axis = layer.at("axis");
      });
    }
    if (kind == "resize_bilinear") {
      return net_.add(kind_resize_bilinear, inputs, [&](layer_words words) {
        auto& p = words.params<kelp_resize_bilinear_params>();
        p.align_corners = layer.at("align_corners").get<bool>();
        p.out_h = out.h;
        p.out_w = out.w;
      });
    }
    throw std::runtime_error("unknown layer kind " + kind);
  }

  const json& description_;
  std::vector<float> weights_;
  uint32_t dtype_;
  net_builder net_;
  std::map<std::string, tensor> tensors_;
  std::map<std::string, kelp_dims> shapes_;
};

}  // namespace

model read_model(const std::string& folder, const std::string& name, uint32_t device,
                 uint32_t dtype) {
  std::ifstream file(folder + "/" + name + ".json");
  if (!file) throw std::runtime_error(folder + "/" + name + ".json can't be read");
  const json description = json::parse(file);
  return reader(description, read_floats(folder + "/" + name + ".f32"), device, dtype).read();
}
