#include "nn/opencl/kernel.h"

#include <algorithm>
#include <memory>

#include "gpu_fixture.h"
#include "nn/opencl/shared_memory.h"

namespace {

// On a device that uses buffers, with a queue that measures or doesn't.
class OclKernel : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    PoseAs(PosedGpu::kBuffers);
    Driver().profiling = GetParam();
    Driver().coarseGrain = true;
    ASSERT_TRUE(ocl_runtime::get().acquire());
    from_.reset(ocl_shared_memory::create(kelp_f32, {8, 3, 4}, {4, 1, 1}));
    to_.reset(ocl_shared_memory::create(kelp_f32, {8, 3, 4}, {4, 1, 1}));
    ASSERT_TRUE(from_ && to_);
  }
  void TearDown() override {
    destroy_kernel(&kernel_);
    from_.reset();
    to_.reset();
    ocl_runtime::get().release();
    EXPECT_EQ(Driver().objects, 0);
    EXPECT_EQ(Driver().memoryFaults, 0);
    Driver() = {};
  }
  template <typename T>
  bool Set(const T& value) {
    return set_argument(&kernel_, sizeof value, &value);
  }
  bool HasGroup() const { return kernel_.local[0] && kernel_.local[1] && kernel_.local[2]; }

  kernel_handle kernel_ = {};
  std::unique_ptr<ocl_shared_memory> from_, to_;
};

TEST_P(OclKernel, IsMeasuredAndTunedOnSharedMemory) {
  EXPECT_EQ(kernel_name(kernel_), nullptr);
  ASSERT_TRUE(create_kernel(&kernel_, "elu", kelp_f32));
  EXPECT_STREQ(kernel_name(kernel_), "elu_buffer");
  auto* in = static_cast<float*>(from_->map());
  for (int i = 0; i < 96; ++i) in[i] = float(i - 20);
  EXPECT_TRUE(from_->unmap());
  const int32_t pitches[] = {8, 24, 8, 24};
  EXPECT_TRUE(set_shared_argument(&kernel_, from_->at(0)));
  EXPECT_TRUE(set_shared_argument(&kernel_, to_->at(0)));
  EXPECT_TRUE(Set(0.0f) && Set(pitches));
  EXPECT_TRUE(set_work_size(&kernel_, 8, 3, 0, 4, 0));
  EXPECT_TRUE(set_work_size(&kernel_, 4, 1, 1, 1, 1)) << "tuning keeps to the first";

  EXPECT_EQ(measure(kernel_).has_value(), GetParam());
  Driver().launches = 0;
  tune(&kernel_);
  // The driver's choice, then groups of up to 2 x 2 x 4 of the 2 x 3 x 4 items.
  EXPECT_EQ(Driver().launches, GetParam() ? 13 : 1);
  EXPECT_EQ(kernel_.tuned, 1u);
  if (!GetParam()) {
    EXPECT_FALSE(HasGroup());
  }

  EXPECT_TRUE(set_work_size(&kernel_, 8, 3, 1, 4, 1));
  EXPECT_TRUE(launch(kernel_));
  const auto* out = static_cast<float*>(to_->map());
  for (int i = 0; i < 96; ++i) ASSERT_EQ(out[i], std::max(i - 20, 0)) << i;
  EXPECT_TRUE(to_->unmap());
}

TEST_P(OclKernel, IsTunedWithItsLocalMemory) {
  ASSERT_TRUE(create_kernel(&kernel_, "global_pooling_ave", kelp_f32));
  EXPECT_TRUE(from_->clear());
  const int32_t shape[] = {8, 3, 1, 4, 8, 24, 8, 24};
  EXPECT_TRUE(set_shared_argument(&kernel_, from_->at(0)));
  EXPECT_TRUE(set_shared_argument(&kernel_, to_->at(0)));
  EXPECT_TRUE(Set(1.0f) && Set(shape));
  EXPECT_TRUE(set_work_size(&kernel_, 4, 4, 1, 1, 1));
  Driver().launches = 0;
  tune(&kernel_, kernel_.next_argument);
  EXPECT_EQ(Driver().launches, 9) << "groups of up to 4 x 4 items";
  EXPECT_EQ(HasGroup(), GetParam());
}

INSTANTIATE_TEST_SUITE_P(, OclKernel, testing::Bool(),
                         [](const auto& info) { return info.param ? "Measuring" : "Plain"; });

}  // namespace
