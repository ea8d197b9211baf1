// The text of kernels/*.cl, embedded by the build.
#pragma once

#include <cstdint>

extern const uint8_t* const kHdrKernelProgram;
extern const uint32_t kHdrKernelProgramSize;
