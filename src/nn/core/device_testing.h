// For tests: a device of their own.
#pragma once

#include "nn/core/device.h"

// Adds a back end to the table in place of the last one added; null takes it away. No
// network of it may be loaded then.
void kelp_set_test_back_end(const kelp_back_end* back_end);
