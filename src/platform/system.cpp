/*
 * Asks Linux about processors and memory, and changes a few of their settings. Processor counts
 * and affinity come from system calls, while a processor's online state is read and written as one
 * digit in a file below ProcessorFolder. An empty folder name yields an empty path, on which both
 * file functions give up before opening anything.
 */
#include "platform/system.h"

#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <string>

#include "platform/processor_folder.h"

namespace {

std::string OnlineFile(int processor) {
  const std::string folder = ProcessorFolder();
  return folder.empty() ? folder : folder + "/cpu" + std::to_string(processor) + "/online";
}

}  // namespace

int ConfiguredProcessors() { return static_cast<int>(sysconf(_SC_NPROCESSORS_CONF)); }
int OnlineProcessors() { return static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)); }

int UsableProcessors() {
  cpu_set_t processors;
  const bool known = sched_getaffinity(0, sizeof processors, &processors) == 0;
  return known ? CPU_COUNT(&processors) : OnlineProcessors();
}

void PinThreadToProcessorsFrom([[maybe_unused]] int first) {
#ifdef __ANDROID__
  cpu_set_t processors;
  CPU_ZERO(&processors);
  for (int i = first; i < ConfiguredProcessors(); ++i) CPU_SET(i, &processors);
  // If no processor is left from `first` on, the set is empty, the call fails and the thread stays
  // where it was.
  sched_setaffinity(0, sizeof processors, &processors);
#endif
}

void PreferLargePages(void* block, int64_t bytes) {
  constexpr uintptr_t kLargePage = 2 << 20;
  const uintptr_t start = reinterpret_cast<uintptr_t>(block);
  // Just whole 2 MiB pages inside the block count: 4 MiB from address 3 MiB on give the range from
  // 4 to 6 MiB.
  const uintptr_t first = (start + kLargePage - 1) & ~(kLargePage - 1);
  const uintptr_t end = (start + static_cast<uintptr_t>(bytes)) & ~(kLargePage - 1);
  if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

int64_t SharedBufferBytes(int descriptor) { return lseek(descriptor, 0, SEEK_END); }

bool ReadProcessorOnline(int processor, bool* online) {
  const std::string path = OnlineFile(processor);
  FILE* file = path.empty() ? nullptr : std::fopen(path.c_str(), "r");
  if (!file) return false;
  const int digit = std::fgetc(file);
  std::fclose(file);
  *online = digit == '1';
  return digit == '0' || digit == '1';
}

bool SetProcessorOnline(int processor, bool online) {
  const std::string path = OnlineFile(processor);
  FILE* file = path.empty() ? nullptr : std::fopen(path.c_str(), "w");
  if (!file) return false;
  const bool written = std::fputs(online ? "1" : "0", file) >= 0;
  // The digit is buffered and reaches the system on closing, so a refusal can show up here.
  return std::fclose(file) == 0 && written;
}
