#pragma once

#ifdef __SANITIZE_THREAD__
#include <atomic>
#include <exception>
#include <mutex>
#include <thread>
#include <vector>
#else
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#endif

// Calls body(i) for first ≤ i < end, in any order and on several threads. The first error of a body stops the
// rest and comes out here with its own type. Bodies write to slots of their own, so that the result does not
// depend on the number of threads.
template <class Body>
void VRKParallelFor(int first, int end, Body&& body) {
  if (end <= first) return;
  if (end - first == 1) {
    body(first);
    return;
  }
#ifdef __SANITIZE_THREAD__
  // oneTBB is not built for the sanitizer, which then misses its hand-overs: plain threads take its place.
  std::atomic<int> next{first};
  std::mutex mutex;
  std::exception_ptr error;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread)
      threads.emplace_back([&] {
        try {
          for (int i = next++; i < end; i = next++) body(i);
        } catch (...) {
          next = end;
          const std::lock_guard lock(mutex);
          if (!error) error = std::current_exception();
        }
      });
  }
  if (error) std::rethrow_exception(error);
#else
  tbb::parallel_for(tbb::blocked_range<int>(first, end), [&](const tbb::blocked_range<int>& range) {
    for (int i = range.begin(); i != range.end(); ++i) body(i);
  });
#endif
}
