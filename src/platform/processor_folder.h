// Where the processors' online files lie.
#pragma once

#include <string>

#ifdef __ANDROID__
inline std::string ProcessorFolder() { return "/sys/devices/system/cpu"; }
#else
// Empty unless a test set one: a developer's machine is never changed.
std::string ProcessorFolder();
#endif
