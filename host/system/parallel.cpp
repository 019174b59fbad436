#include "system/parallel.h"

#ifdef __SANITIZE_THREAD__
#include <atomic>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>
#else
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#endif

namespace {

#ifdef __SANITIZE_THREAD__
// oneTBB is not built for the sanitizer, which then misses its hand-overs: plain threads take its place.
void RunOnThreads(int first, int end, void (*part)(void* body, int first, int end), void* body) {
  std::atomic<int> next{first};
  std::mutex mutex;
  std::exception_ptr error;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread)
      threads.emplace_back([&] {
        try {
          for (int i = next++; i < end; i = next++) part(body, i, i + 1);
        } catch (...) {
          next = end;
          const std::lock_guard lock(mutex);
          if (!error) error = std::current_exception();
        }
      });
  }
  if (error) std::rethrow_exception(error);
}
#else
// Isolated twice. An error in a body of an outer loop would else end this one early, which then returns as if
// it had done all. And a thread that waits for the rest of this loop would else begin further bodies of the
// outer one meanwhile, which pile up on its stack.
void RunOnThreads(int first, int end, void (*part)(void* body, int first, int end), void* body) {
  tbb::task_group_context context(tbb::task_group_context::isolated);
  tbb::this_task_arena::isolate([&] {
    tbb::parallel_for(
        tbb::blocked_range<int>(first, end),
        [&](const tbb::blocked_range<int>& range) { part(body, range.begin(), range.end()); }, context);
  });
}
#endif

}  // namespace

void VRKParallelParts(int first, int end, void (*part)(void* body, int first, int end), void* body) {
  if (end <= first) return;
  if (end - first == 1)
    part(body, first, end);
  else
    RunOnThreads(first, end, part, body);
}
