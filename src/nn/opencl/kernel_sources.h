// The files of kernels/*.cl, embedded by the build.
#pragma once

struct embedded_file {
  const char *name, *text;  // without its folder and ending
};

extern const embedded_file kNnKernels[];  // an entry without a name ends it
