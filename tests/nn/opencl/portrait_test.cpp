// The largest network of the library, on both kinds of GPU memory.
#include <cmath>
#include <cstring>
#include <fstream>

#include "face/model_runner.h"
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

// Scores of a striped picture, twice, as the engine gets them.
std::vector<float> RunnerScores() {
  constexpr int kPixels = 320 * 320;
  std::vector<uint8_t> picture(3 * kPixels);
  for (size_t i = 0; i < picture.size(); ++i) picture[i] = static_cast<uint8_t>(i / 960 * 7 + i);
  std::vector<float> scores(2 * kPixels);
  ModelRunner* runner = nullptr;
  EXPECT_EQ(ModelRunner_Create(kPortraitModel, &runner), 0);
  EXPECT_EQ(ModelRunner_GetOutput(runner, picture.data(), scores.data()), 0);
  EXPECT_EQ(ModelRunner_GetOutput(runner, picture.data(), scores.data()), 0);
  ModelRunner_Destroy(&runner);
  return scores;
}

TEST(PortraitRunner, UsesTheProcessorWhereTheGpuFails) {
  Driver() = {};
  const std::vector<float> expected = RunnerScores();
  const struct {
    const char *name, *missing, *failing;
    int call;
  } cases[] = {{"no platform", "clGetPlatformIDs", nullptr, 1},
               {"a program that doesn't build", nullptr, "clBuildProgram", 3},
               {"no memory", nullptr, "clCreateBuffer", 20},
               {"a failing first run", nullptr, "clEnqueueNDRangeKernel", 30}};
  for (const auto& c : cases) {
    PoseAs(PosedGpu::kBuffers);
    Driver().missing = c.missing;
    Driver().failing = c.failing;
    Driver().failingCall = c.call;
    EXPECT_EQ(RunnerScores(), expected) << c.name;
    EXPECT_EQ(Driver().objects, 0) << c.name;
  }
  PoseAs(PosedGpu::kBuffers);
  const std::vector<float> actual = RunnerScores();
  EXPECT_GT(Driver().launches, 100);
  EXPECT_EQ(Driver().objects, 0);
  EXPECT_NE(actual, expected);
  for (size_t i = 0; i < actual.size(); ++i) ASSERT_NEAR(actual[i], expected[i], 1e-3f);
  Driver() = {};
}

}  // namespace
