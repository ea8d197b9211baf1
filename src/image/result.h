// Result codes inside the library: passing them up, and naming them.
#pragma once

#include "qel_hdr.h"

// Leaves the calling function with the code of a step that failed.
#define QHDR_TRY(step)                                \
  do {                                                \
    if (const int qhdrCode = (step)) return qhdrCode; \
  } while (false)

// The name of a result code ("QHDR_ERR_IMAGE"), or "unnamed code".
const char* ResultName(int code);
