#include "nn/core/half.h"

#if defined(__aarch64__)
#include <asm/hwcap.h>
#include <sys/auxv.h>

bool cpu_computes_halves() {
  static const bool has = getauxval(AT_HWCAP) & HWCAP_ASIMDHP;
  return has;
}
#endif
