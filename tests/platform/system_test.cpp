#include "platform/system.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/log.h"
#include "platform/log_testing.h"
#include "platform/system_testing.h"

namespace {

TEST(System, PropertiesAreEmptyUnlessSet) {
  char value[kPropertyValueMax] = "old";
  EXPECT_EQ(__system_property_get("ro.hardware", value), 0);
  EXPECT_STREQ(value, "");
  SetPropertyForTest("ro.hardware", "test phone");
  EXPECT_EQ(__system_property_get("ro.hardware", value), 10);
  EXPECT_STREQ(value, "test phone");
  SetPropertyForTest("ro.hardware", nullptr);
}

TEST(System, ProcessorsAreSwitchedOnlyInATestsFolder) {
  bool online = false;
  EXPECT_FALSE(ReadProcessorOnline(1, &online));
  EXPECT_FALSE(SetProcessorOnline(1, true));

  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "processors";
  std::filesystem::create_directories(folder / "cpu1");
  std::ofstream(folder / "cpu1/online") << "0\n";
  SetProcessorFolderForTest(folder.c_str());
  EXPECT_TRUE(ReadProcessorOnline(1, &online));
  EXPECT_FALSE(online);
  EXPECT_TRUE(SetProcessorOnline(1, true));
  EXPECT_TRUE(ReadProcessorOnline(1, &online));
  EXPECT_TRUE(online);
  EXPECT_FALSE(ReadProcessorOnline(2, &online));
  SetProcessorFolderForTest(nullptr);
}

TEST(Log, CanBeCaptured) {
  LogCapture capture;
  __android_log_print(kLogError, "CL_DEBUG_LOG", "code %d", -30);
  EXPECT_EQ(capture.Text(), "CL_DEBUG_LOG: code -30\n");
}

}  // namespace
