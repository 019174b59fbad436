#pragma once

#include <memory>
#include <type_traits>

#include "export.h"

// Hands consecutive parts of [first, end) to `part` on several threads; `body` is passed on to it. It stands
// in the host library, which stays loaded: a worker thread may still be on its way out of the loop when the
// caller goes on and unloads the library whose code the loop ran.
VRK_EXPORT void VRKParallelParts(int first, int end, void (*part)(void* body, int first, int end),
                                 void* body);

// Calls body(i) for first ≤ i < end, in any order and on several threads. The first error of a body stops the
// rest and comes out here with its own type. Bodies write to slots of their own, so that the result does not
// depend on the number of threads.
template <class Body>
void VRKParallelFor(int first, int end, Body&& body) {
  using Callable = std::remove_reference_t<Body>;
  const auto part = [](void* callable, int partFirst, int partEnd) {
    for (int i = partFirst; i < partEnd; ++i) (*static_cast<Callable*>(callable))(i);
  };
  VRKParallelParts(first, end, part, const_cast<void*>(static_cast<const void*>(std::addressof(body))));
}
