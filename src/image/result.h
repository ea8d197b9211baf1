// Passing result codes up inside the library.
#pragma once

#include "qel_hdr.h"

// Leaves the calling function with the code of a step that failed.
#define QHDR_TRY(step)                                \
  do {                                                \
    if (const int qhdrCode = (step)) return qhdrCode; \
  } while (false)
