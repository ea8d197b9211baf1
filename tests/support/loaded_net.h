// Loads a model that a test has built, and runs it with float buffers.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "net_builder.h"
#include "nn/core/qeln.h"

class LoadedNet {
 public:
  explicit LoadedNet(model m) : model_(std::move(m)), workspace_(WorkSize() / 16 + 2) {
    status_ =
        QelN_load_model(&net_, model_.graph.data(), model_.graph_bytes(), model_.weights.data(),
                        model_.weights_bytes(), workspace_.data(), WorkSize(), nullptr);
  }
  ~LoadedNet() {
    if (net_) QelN_release(net_);
  }
  LoadedNet(const LoadedNet&) = delete;
  LoadedNet& operator=(const LoadedNet&) = delete;

  uint32_t status() const { return status_; }
  kelp_net* get() const { return net_; }

  // Runs once; results get their size from the network.
  std::vector<std::vector<float>> Run(const std::vector<std::vector<float>>& inputs) {
    for (size_t i = 0; i < inputs.size(); ++i) {
      QelN_set_input_data(net_, static_cast<uint32_t>(i), inputs[i].data());
    }
    std::vector<std::vector<float>> results(QelN_get_output_count(net_));
    for (uint32_t i = 0; i < results.size(); ++i) {
      int32_t dims[6] = {1, 1, 1, 1, 1, 1};
      const uint32_t rank = QelN_get_output_dims(net_, i, dims, 6);
      size_t count = 1;
      for (uint32_t k = 0; k < rank; ++k) count *= dims[k];
      results[i].assign(count, -12345.0f);
      QelN_set_output_data(net_, i, results[i].data());
    }
    status_ = QelN_forward(net_, nullptr);
    EXPECT_EQ(status_, kelp_ok);
    return results;
  }

 private:
  struct alignas(16) Block {
    char bytes[16];
  };
  uint32_t WorkSize() const { return QelN_query_model(model_.graph.data(), kelp_query_work_size); }

  model model_;
  std::vector<Block> workspace_;
  kelp_net* net_ = nullptr;
  uint32_t status_ = 0;
};
