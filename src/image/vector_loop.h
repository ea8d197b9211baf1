// A mark for loops that work in place.
#pragma once

// In front of a loop: no step needs what an earlier step of the same loop wrote,
// even where the pointers overlap. Without this promise the compiler falls back to
// one sample at a time when source and destination are the same.
#ifdef __clang__
#define QHDR_VECTOR_LOOP _Pragma("clang loop vectorize(assume_safety)")
#else
#define QHDR_VECTOR_LOOP _Pragma("GCC ivdep")
#endif
