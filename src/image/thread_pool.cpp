#include "image/thread_pool.h"

#include <algorithm>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <new>

#include "platform/memory.h"
#include "platform/system.h"
#include "platform/workers.h"

namespace {

constexpr int kMaxThreads = 16;
constexpr int kMaxTasks = 32;

struct PoolTask {
  void (*fn)(void*);
  void* arg;
  int id;
};

}  // namespace

struct TaskPool {
  std::mutex lock;  // guards all that follows up to `threads`
  std::condition_variable posted;
  std::condition_variable finished;
  PoolTask queue[kMaxTasks];  // a ring
  int queueHead = 0;
  int queued = 0;
  int finishedIds[kMaxTasks];  // in no order, until they are waited for
  int finishedCount = 0;
  int nextId = 0;
  bool shutdown = false;

  ThreadTask worker;  // what all threads run
  pthread_t threads[kMaxThreads];
  int threadCount = 0;

  bool wasOnline[kMaxThreads];  // the processors' states before ForceCoresOnline
  int forcedCores = 0;          // how many of them to restore
};

struct TaskExecutor {
  TaskPool* pool;
};

namespace {

void PoolWorker(void* context, int) {
  auto* pool = static_cast<TaskPool*>(context);
  std::unique_lock guard(pool->lock);
  for (;;) {
    pool->posted.wait(guard, [=] { return pool->shutdown || pool->queued > 0; });
    if (pool->shutdown) return;
    const PoolTask task = pool->queue[pool->queueHead];
    pool->queueHead = (pool->queueHead + 1) % kMaxTasks;
    --pool->queued;

    guard.unlock();
    task.fn(task.arg);
    guard.lock();

    if (pool->finishedCount < kMaxTasks) {
      pool->finishedIds[pool->finishedCount++] = task.id;
      pool->finished.notify_all();
    } else {
      std::puts("Task lost");
    }
  }
}

// Switches on the processors that are offline. Does nothing where the system
// doesn't tell the state of each.
void ForceCoresOnline(TaskPool* pool) {
  const int count = std::min(ConfiguredProcessors(), kMaxThreads);
  for (int i = 0; i < count; ++i) {
    if (!ReadProcessorOnline(i, &pool->wasOnline[i])) return;
  }
  if (std::all_of(pool->wasOnline, pool->wasOnline + count, [](bool online) { return online; })) {
    return;
  }
  pool->forcedCores = count;
  for (int i = 0; i < count; ++i) {
    if (!pool->wasOnline[i] && !SetProcessorOnline(i, true)) return;
  }
}

void RestoreCores(TaskPool* pool) {
  for (int i = 0; i < pool->forcedCores; ++i) {
    if (!SetProcessorOnline(i, pool->wasOnline[i])) break;
  }
  pool->forcedCores = 0;
}

struct SgemmBandTask {
  const float* A;
  const float* B;
  float* D;
  int rows;
  int K;
  int N;
};

void SgemmBandTaskRun(void* argument) {
  const auto* band = static_cast<const SgemmBandTask*>(argument);
  static_cast<void>(SgemmBand(band->D, band->A, band->B, band->rows, band->K, band->N));
}

}  // namespace

TaskPool* Pool_Create(uint32_t nThreads) {
  void* block = MMemAlloc(nullptr, sizeof(TaskPool));
  if (!block) return nullptr;
  auto* pool = new (block) TaskPool;
  pool->worker = {PoolWorker, pool, 0};
  const int wanted = nThreads == 0 ? OnlineProcessors()
                                   : static_cast<int>(std::min<uint32_t>(nThreads, kMaxThreads));
  const int count = std::clamp(std::min(wanted, ConfiguredProcessors()), 1, kMaxThreads);
  while (pool->threadCount < count) {
    if (!StartThread(&pool->worker, &pool->threads[pool->threadCount])) {
      Pool_Destroy(pool);
      return nullptr;
    }
    ++pool->threadCount;
  }
  return pool;
}

int Pool_Post(TaskPool* pool, void (*fn)(void*), void* arg) {
  if (!pool) return -1;
  std::lock_guard guard(pool->lock);
  if (pool->queued == kMaxTasks) return -4;
  const int id = pool->nextId;
  pool->nextId = id == INT32_MAX - 1 ? 0 : id + 1;
  pool->queue[(pool->queueHead + pool->queued++) % kMaxTasks] = {fn, arg, id};
  pool->posted.notify_one();
  return id;
}

int Pool_Wait(TaskPool* pool, int id) {
  if (!pool) return -1;
  std::unique_lock guard(pool->lock);
  for (;;) {
    int* end = pool->finishedIds + pool->finishedCount;
    int* found = std::find(pool->finishedIds, end, id);
    if (found != end) {
      *found = end[-1];
      --pool->finishedCount;
      return 0;
    }
    pool->finished.wait(guard);
  }
}

int Pool_Destroy(TaskPool* pool) {
  if (!pool) return -1;
  {
    std::lock_guard guard(pool->lock);
    if (pool->shutdown) return -3;
    pool->shutdown = true;
    pool->posted.notify_all();
  }
  for (int i = 0; i < pool->threadCount; ++i) pthread_join(pool->threads[i], nullptr);
  pool->~TaskPool();
  MMemFree(nullptr, pool);
  return 0;
}

uint32_t Pool_ThreadCount(const TaskPool* pool) { return pool->threadCount; }

TaskExecutor* Exec_Create(TaskPool* pool) {
  TaskPool* used = pool ? pool : Pool_Create(0);
  if (!used) return nullptr;
  auto* executor = static_cast<TaskExecutor*>(MMemAlloc(nullptr, sizeof(TaskExecutor)));
  if (!executor) {
    if (!pool) Pool_Destroy(used);
    return nullptr;
  }
  ForceCoresOnline(used);
  return new (executor) TaskExecutor{used};
}

int Exec_Sgemm(TaskExecutor* executor, const float* A, const float* B, float* D, int M, int K,
               int N) {
  if (!A || !B || !D) return -1;
  const int count = executor->pool->threadCount;
  SgemmBandTask bands[kMaxThreads];
  int ids[kMaxThreads];
  for (int i = 0; i < count; ++i) {
    const int64_t top = int64_t{M} * i / count;
    const int64_t bottom = int64_t{M} * (i + 1) / count;
    bands[i] = {A + top * K, B, D + top * N, static_cast<int>(bottom - top), K, N};
    ids[i] = Pool_Post(executor->pool, SgemmBandTaskRun, &bands[i]);
    if (ids[i] < 0) SgemmBandTaskRun(&bands[i]);  // others have filled the queue
  }
  for (int i = 0; i < count; ++i) {
    if (ids[i] >= 0) Pool_Wait(executor->pool, ids[i]);
  }
  return 0;
}

int Exec_Destroy(TaskPool* pool, TaskExecutor* executor) {
  if (!executor) return -1;
  RestoreCores(executor->pool);
  const bool refused = !pool && Pool_Destroy(executor->pool) != 0;
  MMemFree(nullptr, executor);
  return refused ? -6 : 0;
}

int SgemmBand(float* D, const float* A, const float* B, int rows, int K, int N) {
  if (!A || !B || !D) return -1;
  for (int i = 0; i < rows; ++i) {
    float* __restrict out = D + int64_t{i} * N;
    std::fill_n(out, N, 0.0f);
    for (int k = 0; k < K; ++k) {
      const float factor = A[int64_t{i} * K + k];
      const float* __restrict in = B + int64_t{k} * N;
      for (int j = 0; j < N; ++j) out[j] = std::fma(in[j], factor, out[j]);
    }
  }
  return 0;
}
