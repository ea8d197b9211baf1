#include <fstream>
#include <nlohmann/json.hpp>

#include "model_reader.h"
#include "support/loaded_net.h"

namespace {

std::vector<float> ReadFloats(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string bytes((std::istreambuf_iterator<char>(file)), {});
  std::vector<float> values(bytes.size() / sizeof(float));
  std::memcpy(values.data(), bytes.data(), values.size() * sizeof(float));
  return values;
}

// The trained networks give the results that they gave where they were trained.
TEST(Models, GiveTheirReferenceOutputs) {
  const std::string folder = MODELS_FOLDER;
  std::ifstream file(folder + "/reference/index.json");
  const auto index = nlohmann::json::parse(file);
  int compared = 0;
  for (const auto& reference : index) {
    const std::string name = reference["network"];
    if (name == "face_mask") continue;  // has no layer list
    SCOPED_TRACE(name);
    LoadedNet net(read_model(folder, name));
    ASSERT_EQ(net.status(), kelp_ok);
    const auto results =
        net.Run({ReadFloats(folder + "/reference/" + std::string(reference["input"]["file"]))});
    ASSERT_EQ(results.size(), reference["outputs"].size());
    for (size_t i = 0; i < results.size(); ++i) {
      const auto& output = reference["outputs"][i];
      const auto all = ReadFloats(folder + "/reference/" + std::string(output["file"]));
      const size_t offset = output["offset"];
      float largest = 0, difference = 0;
      for (size_t k = 0; k < results[i].size(); ++k) {
        largest = std::max(largest, std::fabs(all[offset + k]));
        difference = std::max(difference, std::fabs(all[offset + k] - results[i][k]));
      }
      EXPECT_LE(difference, 1e-3f * largest) << output["name"];
      ++compared;
    }
  }
  EXPECT_EQ(compared, 15);
}

}  // namespace
