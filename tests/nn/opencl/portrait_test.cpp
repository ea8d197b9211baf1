// The largest network of the library, on both kinds of GPU memory.
#include <cmath>
#include <cstring>
#include <fstream>

#include "gpu_fixture.h"
#include "model_reader.h"
#include "support/loaded_net.h"

namespace {

std::vector<float> ReadReference(const std::string& name) {
  std::ifstream file(std::string(MODELS_FOLDER) + "/reference/" + name, std::ios::binary);
  const std::string bytes((std::istreambuf_iterator<char>(file)), {});
  std::vector<float> values(bytes.size() / sizeof(float));
  std::memcpy(values.data(), bytes.data(), values.size() * sizeof(float));
  return values;
}

std::vector<float> RunPortrait(uint32_t dtype) {
  LoadedNet net(read_model(MODELS_FOLDER, "portrait", kelp_device_opencl, dtype));
  EXPECT_EQ(net.status(), kelp_ok);
  if (net.status()) return {};
  QelN_set_input_type(net.get(), 0, kelp_f32);
  QelN_set_output_type(net.get(), 0, kelp_f32);
  return net.Run({ReadReference("portrait0_in.f32")})[0];
}

using Portrait = GpuTest;

TEST_P(Portrait, GivesItsReferenceOutput) {
  const std::vector<float> expected = ReadReference("portrait0_out.f32");
  const std::vector<float> actual = RunPortrait(kelp_f32);
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t i = 0; i < actual.size(); ++i) {
    ASSERT_NEAR(actual[i], expected[i], 1e-3f) << "at " << i;
  }
}

TEST_P(Portrait, KeepsItsClassesInHalfPrecision) {
  const std::vector<float> expected = ReadReference("portrait0_out.f32");
  const std::vector<float> actual = RunPortrait(kelp_f16);
  ASSERT_EQ(actual.size(), expected.size());
  const size_t pixels = actual.size() / 2;
  float largest = 0, difference = 0;
  size_t changed = 0;
  for (size_t i = 0; i < actual.size(); ++i) {
    largest = std::max(largest, std::fabs(expected[i]));
    difference = std::max(difference, std::fabs(expected[i] - actual[i]));
  }
  for (size_t i = 0; i < pixels; ++i) {
    changed += (expected[i] > expected[pixels + i]) != (actual[i] > actual[pixels + i]);
  }
  EXPECT_LE(difference, 0.02f * largest);
  EXPECT_LT(changed * 1000, pixels);
}

INSTANTIATE_ON_GPUS(Portrait);

}  // namespace
