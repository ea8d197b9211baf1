// What tests ask of the memory layer off Android: leaks and forced failures.
#pragma once

#include <cstdint>

// Blocks handed out by MMemAlloc, in all contexts, that were not freed yet.
int64_t LiveBlockCount();

// Lets the n-th allocation from now on (1 is the next one) return null, once;
// 0 takes that back. Returns whether an earlier request has not struck yet.
bool FailAllocation(int64_t n);
