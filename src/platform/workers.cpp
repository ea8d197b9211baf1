#include "platform/workers.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <utility>

#include "platform/system.h"

namespace {

constexpr int kMaxWorkers = 8;

std::atomic<int> workerCountOverride{0};

// False when the system has no thread to give; the closure is then gone.
bool StartThread(std::function<void()> closure, pthread_t* thread) {
  auto owned = std::make_unique<std::function<void()>>(std::move(closure));
  if (pthread_create(thread, nullptr, ThreadEntry, owned.get()) != 0) return false;
  owned.release();
  return true;
}

}  // namespace

void* ThreadEntry(void* closure) {
  std::unique_ptr<std::function<void()>> owned(static_cast<std::function<void()>*>(closure));
  if (owned) (*owned)();
  return nullptr;
}

int WorkerCount() {
  if (const int count = workerCountOverride) return count;
  static const int processors = OnlineProcessors();
  return std::clamp(processors, 1, kMaxWorkers);
}

void SetWorkerCount(int count) { workerCountOverride = std::clamp(count, 0, kMaxWorkers); }

void RunParticipants(int count, const std::function<void(int)>& participant) {
  pthread_t threads[kMaxWorkers];
  bool started[kMaxWorkers] = {};
  const int others = std::clamp(count - 1, 0, kMaxWorkers);
  for (int i = 0; i < others; ++i) {
    started[i] = StartThread([&participant, i] { participant(i); }, &threads[i]);
  }
  for (int i = others; i < count; ++i) participant(i);
  for (int i = 0; i < others; ++i) {
    if (started[i]) {
      pthread_join(threads[i], nullptr);
    } else {
      participant(i);
    }
  }
}

int ForEachItem(int count, const std::function<int(int)>& item) {
  std::atomic<int> next{0};
  std::atomic<int64_t> firstFailure{INT64_MAX};  // item << 32 | code: the lowest item wins
  RunParticipants(std::min(count, WorkerCount()), [&](int) {
    for (int i = next++; i < count; i = next++) {
      const int code = item(i);
      if (code == 0) continue;
      const int64_t failure = int64_t{i} << 32 | static_cast<uint32_t>(code);
      int64_t seen = firstFailure;
      while (failure < seen && !firstFailure.compare_exchange_weak(seen, failure)) {
      }
    }
  });
  return firstFailure == INT64_MAX ? 0 : static_cast<int>(firstFailure & 0xFFFFFFFF);
}

void SideTask::Start(std::function<int()> task) {
  Join();
  auto shared = std::make_shared<std::function<int()>>(std::move(task));
  running_ = StartThread([this, shared] { result_ = (*shared)(); }, &thread_);
  if (!running_) result_ = (*shared)();
}

int SideTask::Join() {
  if (running_) pthread_join(thread_, nullptr);
  running_ = false;
  return result_;
}
