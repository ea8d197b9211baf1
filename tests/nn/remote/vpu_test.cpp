#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <map>

#include "host_net.h"
#include "net_builder.h"
#include "nn/remote/shared_memory.h"
#include "nn/remote/vpu_requests.h"
#include "phone.h"

namespace {

using Floats = std::vector<float>;

// Shared memory as the VPU sees it: mapped once more from its descriptor.
class Mapping {
 public:
  explicit Mapping(const kelp_vpu_buffer_desc& buffer)
      : bytes(buffer.bytes[0]),
        data(static_cast<uint8_t*>(mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED,
                                        static_cast<int>(buffer.share_fd), 0))) {}
  ~Mapping() { munmap(data, bytes); }
  Mapping(const Mapping&) = delete;
  Mapping& operator=(const Mapping&) = delete;

  const size_t bytes;
  uint8_t* const data;
};

// The VPU: runs the network that a request names, on the processor.
class FakeVpu {
 public:
  std::vector<VpuCall> calls;
  uint32_t rank = 0;  // in answers about outputs, in place of the true one

  bool operator()(const VpuCall& call) {
    calls.push_back(call);
    std::map<uint32_t, Mapping> ports;
    for (const kelp_vpu_buffer_desc& buffer : call.buffers) ports.try_emplace(buffer.port, buffer);
    if (call.algorithm == "vpu_lib_kelp_getinfo") return Answer(ports);
    HostNet net(ports.at(0).data, ports.at(0).bytes, ports.at(1).data, ports.at(1).bytes,
                ports.at(2).bytes);
    if (net.status()) return false;
    if (call.algorithm == "vpu_lib_kelp_load") return true;
    for (const auto& [port, buffer] : ports) {
      if (port >= 14) {
        QelN_set_output_data(net.get(), port - 14, buffer.data);
      } else if (port >= 6) {
        QelN_set_input_data(net.get(), port - 6, buffer.data);
      }
    }
    const uint32_t status = QelN_forward(net.get(), nullptr);
    std::memcpy(ports.at(5).data + 488, &status, sizeof status);
    return true;
  }

 private:
  bool Answer(const std::map<uint32_t, Mapping>& ports) {
    auto* query = reinterpret_cast<kelp_vpu_query*>(ports.at(1).data);
    if (query->command[0] == 20) {
      const uint32_t version[] = {1, 2, 3, 4};
      std::copy_n(version, 4, query->answer);
      return true;
    }
    const uint32_t dims[] = {1, 2, 3, 4, 5, 6, 7};
    std::copy_n(dims, 7, query->answer);
    query->answer_word = rank;
    return query->command[0] == 28 && query->command[1] == 1 && ports.count(0);
  }
};

class SharedBlock {
 public:
  explicit SharedBlock(size_t bytes) : address_(dsp_alloc(static_cast<uint32_t>(bytes))) {}
  SharedBlock(const void* from, size_t bytes) : SharedBlock(bytes) {
    std::memcpy(data(), from, bytes);
  }
  ~SharedBlock() { dsp_free(address_); }
  SharedBlock(const SharedBlock&) = delete;
  SharedBlock& operator=(const SharedBlock&) = delete;

  uint64_t address() const { return address_; }
  void* data() const { return reinterpret_cast<void*>(address_); }

 private:
  uint64_t address_;
};

// A network on the VPU, with all its memory shared.
class VpuNet {
 public:
  explicit VpuNet(const model& m)
      : weights_(m.weights.data(), m.weights_bytes()),
        workspace_(QelN_query_model(m.graph.data(), kelp_query_work_size)) {
    status = QelN_load_model(&net, m.graph.data(), m.graph_bytes(), weights_.data(),
                             m.weights_bytes(), workspace_.data(), 0, nullptr);
  }
  ~VpuNet() {
    if (net) QelN_release(net);
  }

  kelp_net* net = nullptr;
  uint32_t status;

 private:
  SharedBlock weights_, workspace_;
};

class VpuTest : public testing::Test {
 protected:
  void SetUp() override {
    live_ = ThePhone().live;
    ThePhone().onVpuRun = std::ref(vpu_);
  }
  void TearDown() override {
    ThePhone().onVpuRun = nullptr;
    ThePhone().failing.clear();
    EXPECT_EQ(ThePhone().live, live_);
  }

  FakeVpu vpu_;
  int live_;
};

// Two inputs of 2 x 3 floats; their sum and, `copies` times, the second one.
model Sums(int copies) {
  net_builder builder(40, kelp_device_vpu);
  const auto a = builder.input({1, 1, 2, 3, 1}), b = builder.input({1, 1, 2, 3, 1});
  builder.output(builder.add(kind_eltwise, {a, b}));
  for (int i = 0; i < copies; ++i) builder.output(b);
  return builder.build();
}

TEST_F(VpuTest, RunsANetworkLikeTheProcessor) {
  const Floats a = {1, -2, 3, 0.1f, 5, 6}, b = {7, 8, 0.2f, 10, 1e-9f, 3};
  const model m = Sums(1);
  HostNet local(m.graph.data(), m.graph_bytes(), m.weights.data(), m.weights_bytes(),
                QelN_query_model(m.graph.data(), kelp_query_work_size));
  Floats expected[2] = {Floats(6), Floats(6)};
  VpuNet remote(m);
  ASSERT_EQ(remote.status, kelp_ok);
  const SharedBlock inputs[] = {{a.data(), 24}, {b.data(), 24}};
  const SharedBlock outputs[] = {SharedBlock(24), SharedBlock(24)};
  for (uint32_t i = 0; i < 2; ++i) {
    QelN_set_input_data(local.get(), i, (i ? b : a).data());
    QelN_set_output_data(local.get(), i, expected[i].data());
    QelN_set_input_data(remote.net, i, inputs[i].data());
    QelN_set_output_data(remote.net, i, outputs[i].data());
  }
  ThePhone().caches.clear();
  ASSERT_EQ(QelN_forward(local.get(), nullptr), kelp_ok);
  ASSERT_EQ(QelN_forward(remote.net, nullptr), kelp_ok);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(std::memcmp(outputs[i].data(), expected[i].data(), 24), 0);

  const VpuCall& call = vpu_.calls.back();
  std::vector<uint32_t> ports;
  for (const auto& buffer : call.buffers) ports.push_back(buffer.port);
  EXPECT_EQ(ports, (std::vector<uint32_t>{0, 1, 2, 5, 6, 7, 14, 15}));
  ASSERT_EQ(call.property.size(), 512u);
  kelp_vpu_buffer_entry image;
  std::memcpy(&image, call.property.data(), sizeof image);
  EXPECT_EQ(image.share_fd, 0u);
  EXPECT_EQ(image.address, ThePhone().caches[0].address);
  EXPECT_EQ(image.bytes, m.graph_bytes());
  EXPECT_TRUE(std::all_of(call.property.begin() + 24, call.property.end(),
                          [](uint8_t byte) { return byte == 0; }));

  // As the platform reads them.
  const auto words = [](const auto& record) {
    const auto* first = reinterpret_cast<const uint32_t*>(&record);
    return std::vector<uint32_t>(first, first + sizeof record / 4);
  };
  const uint32_t share_fd = dsp_mem_fd(inputs[0].address());
  EXPECT_EQ(words(call.buffers[4]),
            (std::vector<uint32_t>{1, share_fd, 0, 24, 24, 0, 0, 0, 0, 0, 0, 0, 0, 0, 24, 1, 6}));
  EXPECT_EQ(words(call.settings), (std::vector<uint32_t>{0x64FF, 0, 0, 0, 0xFF, 0xFFFFFFFF, 0, 0}));
  EXPECT_EQ(vpu_.calls.front().property.size(), 96u);

  // Cleaned before: image, weights, workspace, request, inputs. Invalidated after: image,
  // outputs, request.
  std::vector<uint32_t> types;
  for (const CacheCall& cache : ThePhone().caches) types.push_back(cache.type);
  EXPECT_EQ(types, (std::vector<uint32_t>{2, 2, 2, 2, 2, 2, 1, 1, 1, 1}));
  EXPECT_EQ(ThePhone().caches[4].address, inputs[0].address());
  EXPECT_EQ(ThePhone().caches[7].address, outputs[0].address());
  EXPECT_EQ(ThePhone().caches[7].length, 24u);
}

TEST_F(VpuTest, SendsNoMoreThanEightOutputs) {
  VpuNet eight(Sums(7)), nine(Sums(8));
  ASSERT_EQ(nine.status, kelp_ok);
  vpu_.calls.clear();
  EXPECT_EQ(QelN_forward(nine.net, nullptr), kelp_vpu_not_done);
  EXPECT_TRUE(vpu_.calls.empty());
  static_cast<void>(QelN_forward(eight.net, nullptr));
  EXPECT_EQ(vpu_.calls.size(), 1u);
}

TEST_F(VpuTest, AsksForShapes) {
  VpuNet net(Sums(0));
  vpu_.calls.clear();
  int32_t dims[10];
  const struct {
    uint32_t rank, capacity, expected;
  } cases[] = {{4, 1, 0}, {0, 6, 0}, {4, 4, 4}, {4, 6, 4}, {9, 10, 7}};
  for (const auto& c : cases) {
    vpu_.rank = c.rank;
    std::fill_n(dims, 10, -1);
    EXPECT_EQ(QelN_get_output_dims(net.net, 0, dims, c.capacity), c.expected);
    for (uint32_t i = 0; i < 10; ++i) {
      const bool closes = c.expected > 0 && i == c.expected && i < c.capacity;
      EXPECT_EQ(dims[i], i < c.expected ? static_cast<int>(i) + 1 : closes ? 0 : -1);
    }
  }
  EXPECT_EQ(QelN_get_output_dims(net.net, 256, dims, 10), 0u);  // the VPU knows indexes of 8 bits
  EXPECT_EQ(vpu_.calls.size(), 4u);  // none without an output or room for an answer
  uint32_t version[4];
  EXPECT_EQ(QelN_device_version(kelp_device_vpu, version), kelp_ok);
  EXPECT_EQ(version[3], 4u);
}

// Changed on the host, seen by the next run.
TEST_F(VpuTest, TakesOverTheCallersShapesAndTypes) {
  VpuNet remote(Sums(0));
  const int32_t smaller[] = {1, 1, 2, 2};
  int32_t dims[5];
  for (uint32_t i = 0; i < 2; ++i) QelN_set_input_dims(remote.net, i, smaller);
  EXPECT_EQ(QelN_get_input_dims(remote.net, 0, dims, 5), 4u);
  EXPECT_EQ(dims[3], 2);
  EXPECT_EQ(QelN_get_input_dims(remote.net, 2, dims, 5), 0u);
  EXPECT_EQ(QelN_get_input_type(remote.net, 1), kelp_f32);
  EXPECT_EQ(QelN_get_output_type(remote.net, 1), UINT32_MAX);
  EXPECT_EQ(QelN_get_output_scale(remote.net, 0), 1.0f);
  const Floats ones(4, 1.0f);
  const SharedBlock input(ones.data(), 16), output(24);
  std::memset(output.data(), 0, 24);
  for (uint32_t i = 0; i < 2; ++i) QelN_set_input_data(remote.net, i, input.data());
  QelN_set_output_data(remote.net, 0, output.data());
  ASSERT_EQ(QelN_forward(remote.net, nullptr), kelp_ok);
  const auto* values = static_cast<const float*>(output.data());
  EXPECT_EQ(Floats(values, values + 6), (Floats{2, 2, 2, 2, 0, 0}));
}

TEST_F(VpuTest, ReportsWhateverFails) {
  const SharedBlock block(24);
  for (const char* function : {"createInstance", "FindAlgorithm", "AcquireRequest", "SetProperty",
                               "SetSettings", "RunRequest", "WaitForRequest", "ion_alloc_mm",
                               "ion_share", "ion_mmap", "ion_import", "ion_custom_ioctl"}) {
    SCOPED_TRACE(function);
    const std::string name = function;
    VpuNet remote(Sums(0));
    ASSERT_EQ(remote.status, kelp_ok);
    for (uint32_t i = 0; i < 2; ++i) QelN_set_input_data(remote.net, i, block.data());
    QelN_set_output_data(remote.net, 0, block.data());
    ThePhone().failing = name;
    const bool harmless =
        name == "createInstance" || name == "ion_import" || name == "ion_custom_ioctl";
    // Where the wait fails the VPU has written results, which don't count.
    EXPECT_EQ(QelN_forward(remote.net, nullptr), harmless ? 0 : kelp_vpu_not_done);
    int32_t dims[5];
    vpu_.rank = 4;
    EXPECT_EQ(QelN_get_output_dims(remote.net, 0, dims, 5), harmless ? 4u : 0u);
    ThePhone().failing.clear();
  }
}

// A load that fails leaves a handle to release.
TEST_F(VpuTest, KeepsAHandleWhenTheVpuRefuses) {
  const model m = Sums(0);
  for (const char* function : {"createInstance", "FindAlgorithm", "AcquireRequest", "SetProperty",
                               "SetSettings", "RunRequest", "WaitForRequest"}) {
    ThePhone().failing = function;
    const VpuNet net(m);
    EXPECT_EQ(net.status, kelp_vpu_not_done) << function;
    EXPECT_NE(net.net, nullptr) << function;
    ThePhone().failing.clear();
  }
  kelp_net* net = nullptr;
  EXPECT_EQ(QelN_load_model(&net, m.graph.data(), m.graph_bytes(), m.weights.data(),
                            m.weights_bytes(), nullptr, 0, nullptr),
            kelp_bad_argument);
  EXPECT_EQ(net, nullptr);
}

// Each word of the image changed, one at a time: nothing outside it is read or written
// (the sanitizers watch).
TEST_F(VpuTest, SurvivesDamagedImages) {
  ThePhone().onVpuRun = nullptr;
  const model m = Sums(1);
  const int32_t dims[] = {1, 1, 2, 2, 1};
  const float value = 1;
  int refused = 0;
  for (size_t word = 0; word < m.graph.size() * 2; ++word) {
    for (const uint32_t change : {0u, 0x7FFFFFF8u, 0xFFFFFFFCu}) {
      model damaged = m;
      reinterpret_cast<uint32_t*>(damaged.graph.data())[word] = change;
      if (word == 22) continue;  // the workspace's size
      VpuNet remote(damaged);
      EXPECT_EQ(remote.net == nullptr, remote.status != kelp_ok) << word;
      refused += remote.status == kelp_bad_argument;
      if (!remote.net) continue;
      for (uint32_t i = 0; i < 3; ++i) {
        QelN_set_input_dims(remote.net, i, dims);
        QelN_set_output_dims(remote.net, i, dims);
        QelN_get_output_scale(remote.net, i);
        QelN_set_param(remote.net, i, &value, kelp_f32);
      }
    }
  }
  EXPECT_GT(refused, 20);
}

}  // namespace
