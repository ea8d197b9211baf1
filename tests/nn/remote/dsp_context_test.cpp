#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "nn/core/qeln.h"
#include "nn/remote/dsp_net.h"
#include "phone.h"

namespace {

constexpr uint32_t kFirstRecord = 256, kSecondRecord = 384, kFirstData = 512, kSecondData = 768;

// A block with one entry; the DSP's and the caller's have the same places.
struct alignas(128) Block {
  uint8_t bytes[1280] = {};

  template <typename T>
  void Set(uint32_t offset, T value) {
    std::memcpy(bytes + offset, &value, sizeof value);
  }
  template <typename T>
  T Get(uint32_t offset) const {
    T value;
    std::memcpy(&value, bytes + offset, sizeof value);
    return value;
  }

  explicit Block(int elements) {
    Set(44, 3);
    Set(64, 1);
    Set(68, 128);
    Set(128, 160);  // the only entry
    Set(160, elements);
    Set(168, kFirstRecord);
    Set(172, kSecondRecord);
    // Data start at the next multiple of 128.
    Set(kFirstRecord + 8, kFirstData - 100);
    Set(kSecondRecord + 8, kSecondData - 1);
  }
};

class DspContextTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(kelp_rpc_load_library(), 0);
    net_.ops = &QelN_RPC_HVX;
    ThePhone().onDspCall = [this](uint64_t, uint32_t scalars, remote_buffer* arguments) {
      methods_.push_back(scalars >> 24);
      if (scalars == 0xa020200) std::memcpy(arguments[3].data, updated_.bytes, arguments[3].bytes);
      return 0;
    };
    // 40 elements: a whole group and a part.
    for (int k = 0; k < 40; ++k) updated_.Set(kFirstData + 2 * k, static_cast<uint16_t>(384 + k));
    for (int k = 0; k < 64; ++k) updated_.Set(kSecondData + 4 * k, 1.0f + static_cast<float>(k));
    Describe(kelp_u8, 2, 1, 0.5f);
  }
  void TearDown() override {
    ThePhone().onDspCall = nullptr;
    kelp_rpc_close_session();
    kelp_rpc_unload_library();
  }

  void Describe(uint32_t dtype, float scale1, int zeroPoint, float scale2) {
    updated_.Set(kFirstRecord + 48, dtype);
    updated_.Set(kFirstRecord + 64, scale1);
    updated_.Set(kFirstRecord + 68, zeroPoint);
    updated_.Set(kSecondRecord + 64, scale2);
  }
  void Ask(uint32_t dtype1, uint32_t dtype2) {
    wanted_.Set(kFirstRecord + 16, dtype1);
    wanted_.Set(kSecondRecord + 16, dtype2);
  }
  uint32_t Exchange(uint32_t registeredBytes = sizeof(Block::bytes)) {
    auto* handle = reinterpret_cast<kelp_net*>(&net_);
    EXPECT_EQ(QelN_context_setup(handle, registered_.bytes, registeredBytes), kelp_ok);
    return QelN_reserved26(handle, wanted_.bytes, 0);
  }

  kelp_rpc_net net_ = {};
  Block registered_{0}, updated_{40}, wanted_{40};
  std::vector<uint32_t> methods_;
};

TEST_F(DspContextTest, ConvertsToFloats) {
  Ask(kelp_f32, kelp_f32);
  ASSERT_EQ(Exchange(), kelp_ok);
  EXPECT_EQ(wanted_.Get<float>(kFirstData), 1.0f);                       // (384 / 256 - 1) * 2
  EXPECT_EQ(wanted_.Get<float>(kFirstData + 4 * 39), 1.3046875f);        // 423
  EXPECT_EQ(wanted_.Get<float>(kSecondData + 4 * 2), 1 / (0.5f * 2));    // stored second
  EXPECT_EQ(wanted_.Get<float>(kSecondData + 4 * 33), 1 / (0.5f * 49));  // at index 48
  EXPECT_EQ(wanted_.Get<float>(kSecondData + 4 * 40), 0);

  // In double precision the product isn't rounded before its time.
  Describe(kelp_u8, 0.1f, 1, 1);
  ASSERT_EQ(Exchange(), kelp_ok);
  EXPECT_EQ(wanted_.Get<float>(kFirstData + 4),
            static_cast<float>((385.0 / 256 - 1) * double{0.1f}));
}

TEST_F(DspContextTest, ConvertsToHalves) {
  Describe(kelp_u16, 70000, 383, 0.5f);
  Ask(kelp_f16, kelp_f16);
  ASSERT_EQ(Exchange(), kelp_ok);
  EXPECT_EQ(wanted_.Get<uint16_t>(kFirstData), 0x7C00);           // 70000 is too large
  EXPECT_EQ(wanted_.Get<uint16_t>(kSecondData + 2 * 2), 0x3C00);  // 1
}

TEST_F(DspContextTest, RefusesWhatDoesNotFit) {
  auto* handle = reinterpret_cast<kelp_net*>(&net_);
  EXPECT_EQ(QelN_reserved26(handle, wanted_.bytes, 0), kelp_unsupported);  // not set up
  EXPECT_TRUE(methods_.empty());

  const Block fitting = wanted_;
  const struct {
    const char* name;
    uint32_t place, value;  // in the DSP's block if below 2000, else in the caller's
    uint32_t expected;
  } cases[] = {
      {"kind", 2044, 2, kelp_unsupported},
      {"entry counts", 64, 2, kelp_unsupported},
      {"element counts", 160, 41, kelp_bad_argument},
      {"types", 2000 + kFirstRecord + 16, kelp_f16, kelp_unsupported},
      {"stored type", kFirstRecord + 48, kelp_f32, kelp_unsupported},
      {"entries outside", 68, 1277, kelp_bad_argument},
      {"entry outside", 128, 1265, kelp_bad_argument},
      {"record outside", 168, 1209, kelp_bad_argument},
      {"far record", 172, 0xFFFFFFF0, kelp_bad_argument},
      {"first data outside", kFirstRecord + 8, 1217 + 1, kelp_bad_argument},
      // 40 elements take 64 places.
      {"second data outside", kSecondRecord + 8, 1025, kelp_bad_argument},
  };
  for (const auto& c : cases) {
    wanted_ = fitting;
    Ask(kelp_f32, kelp_f32);
    const Block before = updated_;
    (c.place < 2000 ? updated_ : wanted_).Set(c.place % 2000, c.value);
    methods_.clear();
    EXPECT_EQ(Exchange(), c.expected) << c.name;
    EXPECT_EQ(methods_, (std::vector<uint32_t>{9, 10})) << c.name;
    EXPECT_EQ(wanted_.Get<float>(kFirstData), 0) << c.name;
    updated_ = before;
  }
  wanted_ = fitting;
  Ask(kelp_f32, kelp_f32);
  EXPECT_EQ(Exchange(kSecondData + 256), kelp_ok);
  EXPECT_EQ(Exchange(kSecondData + 255), kelp_bad_argument);
}

}  // namespace
