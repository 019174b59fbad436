#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <limits>
#include <new>

#include "VRKPolyCanonicDetectOper.h"
#include "support/form_families.h"
#include "support/shapes.h"

// Memory that ends after so many further allocations, for all threads of this program. The sanitizers bring
// allocation functions of their own, which cannot be replaced for a part of the libraries.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

constexpr long kEndless = std::numeric_limits<long>::max() / 2;
std::atomic<long> allocationsLeft = kEndless;

}  // namespace

// Not inline: else the compiler takes a call of the one and the body of the other for a pair that does not
// match.
[[gnu::noinline]] void* operator new(std::size_t size) {
  if (allocationsLeft.fetch_sub(1) <= 0) throw std::bad_alloc();
  if (void* memory = std::malloc(size > 0 ? size : 1)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}

namespace {

TEST(SegmentationMemory, EndsWithoutPatchesWhereverItRunsOut) {
  const auto mesh = support::MakeMesh(support::WithNoise(support::TurnedPart(), 0.01, 1));
  VRKPolyCanonicDetectOper segmentation;
  support::SwitchOnFamilies(segmentation);
  VRKPolyIntegerSetPartition patches;
  const auto run = [&](long nbAllocations) {
    allocationsLeft = nbAllocations;
    const HRESULT status = segmentation.Run(*mesh, mesh->GetTriangleIterator(), patches, nullptr, true);
    const long left = allocationsLeft.exchange(kEndless);
    return std::pair(status, nbAllocations - left);
  };
  const auto [status, nbNeeded] = run(kEndless);
  const int nbPatches = patches.GetSubSets().Size();
  ASSERT_EQ(status, S_OK);
  ASSERT_GT(nbPatches, 0);
  constexpr int kTrials = 12;
  for (int i = 0; i < kTrials; ++i) {
    EXPECT_EQ(run(nbNeeded * i / kTrials).first, E_FAIL) << i;
    EXPECT_EQ(patches.GetSubSets().Size(), 0) << i;
  }
  EXPECT_EQ(run(kEndless).first, S_OK);
  EXPECT_EQ(patches.GetSubSets().Size(), nbPatches);
}

}  // namespace

#endif
