// Result codes inside the library: their texts, and passing them up.
//
// A function returns 0, one of the QHDR_ERR_ codes, or what OpenCL answered, which is below 0.
// Modules with codes of their own translate them before they return.
#pragma once

#include "qel_hdr.h"

// What a code means, for logs; never null.
const char* ResultText(int code);

// Logs what was refused, and returns the code:
//   return Refuse(QHDR_ERR_ISO, "ISO %d", iso);
int Refuse(int code, const char* what, ...) __attribute__((format(printf, 2, 3)));

// Leaves the calling function with the code of a step that failed.
#define QHDR_TRY(step)                                \
  do {                                                \
    if (const int qhdrCode = (step)) return qhdrCode; \
  } while (false)
