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
  reader(const json& description, std::vector<float> weights)
      : description_(description), weights_(std::move(weights)), net_(revision) {}

  model read() {
    const json& input = description_.at("input");
    shapes_[input.at("name")] = shape_of(input.at("shape"));
    tensors_[input.at("name")] = net_.input(shape_of(input.at("shape")));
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

  // Convolution and deconvolution keep the same parameters in the same words.
  static void set_window(layer_words words, const json& layer, int32_t channels) {
    words.set(12, {layer.at("group"), channels, layer.at("kernel")[0], layer.at("kernel")[1],
                   layer.at("stride")[0], layer.at("stride")[1], layer.at("dilation")[0],
                   layer.at("dilation")[1], layer.at("pads")[0], layer.at("pads")[1],
                   layer.at("pads")[2], layer.at("pads")[3], 1});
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
            set_window(words, layer, out.c);
            if (spreads) {
              words.set_byte(135, static_cast<uint8_t>(activation(layer)));
            } else {
              words.set(34, activation(layer));
            }
          },
          weighted({out.c, in.c / group, layer.at("kernel")[0], layer.at("kernel")[1], 1}));
    }
    if (kind == "inner_product") {
      return net_.add(
          kind_innerproduct, inputs,
          [&](layer_words words) {
            words.set(10, {out.c, 1, 1, out.c, 1, 1, activation(layer), 0});
          },
          weighted({out.c, in.c * in.h * in.w, 1, 1, 1}));
    }
    if (kind == "sum") {
      return net_.add(kind_eltwise, inputs,
                      [&](layer_words words) { words.set(8, 1).set(20, activation(layer)); });
    }
    if (kind == "upsample") {
      return net_.add(kind_upsample, inputs,
                      [&](layer_words words) { words.set(9, int32_t{layer.at("scale")}); });
    }
    if (kind == "global_average_pooling") {
      return net_.add(kind_pooling, inputs, [&](layer_words words) { words.set(20, {1, 1}); });
    }
    if (kind == "softmax") {
      return net_.add(kind_softmax, inputs, [&](layer_words words) { words.set(8, 1); });
    }
    if (kind == "concatenation") {
      return net_.add(kind_concat, inputs,
                      [&](layer_words words) { words.set(8, int32_t{layer.at("axis")}); });
    }
    if (kind == "resize_bilinear") {
      return net_.add(kind_resize_bilinear, inputs, [&](layer_words words) {
        words.set(8, int32_t{layer.at("align_corners").get<bool>()}).set(10, {out.h, out.w});
      });
    }
    throw std::runtime_error("unknown layer kind " + kind);
  }

  const json& description_;
  std::vector<float> weights_;
  net_builder net_;
  std::map<std::string, tensor> tensors_;
  std::map<std::string, kelp_dims> shapes_;
};

}  // namespace

model read_model(const std::string& folder, const std::string& name) {
  std::ifstream file(folder + "/" + name + ".json");
  if (!file) throw std::runtime_error(folder + "/" + name + ".json can't be read");
  const json description = json::parse(file);
  return reader(description, read_floats(folder + "/" + name + ".f32")).read();
}
